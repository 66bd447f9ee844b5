import { searchWell, segments } from '../ui/controls.ts';
import { type Html, html } from '../ui/html.ts';
import { icon, iconButton } from '../ui/icons.ts';
import { t } from '../ui/texts.ts';
import { type Day, weekOf } from './days.ts';
import { areDetailsOpen } from './details.ts';
import { monthLabel, weekdayName } from './labels.ts';
import { shownSources } from './sources.ts';
import { CAL_MODES, listStart, view } from './view.ts';

const shortDate = ({ d, m, y }: Day) => [d, m, y].join('/');

export function calTitle(): string {
  const { calMode, calSelected, calQuery } = view;
  if (calMode === 'day') return `${weekdayName(calSelected)}, ${shortDate(calSelected)}`;
  if (calMode === 'list')
    return calQuery.trim() ? t('cal.allEvents') : t('cal.listFrom', { day: shortDate(listStart()) });
  if (calMode === 'month') return monthLabel(calSelected);
  const week = weekOf(calSelected);
  return `${week[0]!.d}/${week[0]!.m} – ${shortDate(week[6]!)}`;
}

export function toolbarHtml(): Html {
  const isOpen = areDetailsOpen();
  return html`
    <div class="cal-where">
      <button class="button" data-do="today">${t('calendar.today')}</button>
      ${iconButton('chevron-left', t('calendar.previous'), html`data-do="previous" data-steps`, { size: 18 })}
      ${iconButton('chevron-right', t('calendar.next'), html`data-do="next" data-steps`, { size: 18 })}
      <h1 aria-live="polite">${calTitle()}</h1>
      <button class="cal-sources" data-do="sources" aria-haspopup="true" title="${t('cal.sources')}">${icon('layers', 16)}<span>${t('cal.sources')}</span> ${shownSources()}</button>
    </div>
    ${segments('mode', CAL_MODES, view.calMode, mode => t(`cal.mode.${mode}`))}
    ${searchWell('calSearch', t('cal.search'))}
    ${iconButton('panel-right', t(isOpen ? 'cal.details.hide' : 'cal.details.show'), html`data-do="details" aria-expanded="${String(isOpen)}" aria-controls="calSide"`)}
    <button class="button solid" data-do="create" title="${t('event.createLabel')}">${icon('plus', 16)}<span>${t('event.createLabel')}</span></button>
  `;
}
