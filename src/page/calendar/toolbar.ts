import { type Html, html } from '../ui/html.ts';
import { icon, iconButton } from '../ui/icons.ts';
import { t } from '../ui/texts.ts';
import { weekOf } from './days.ts';
import { dayLabel, monthLabel, shortDate } from './labels.ts';
import { CAL_MODES, view } from './view.ts';

export function calTitle(): string {
  const { calMode, calSelected } = view;
  if (calMode === 'day') return dayLabel(calSelected);
  if (calMode !== 'week') return monthLabel(calSelected);
  const week = weekOf(calSelected);
  return `${week[0]!.d}/${week[0]!.m} – ${shortDate(week[6]!)}`;
}

export function toolbarHtml(): Html {
  const search = t('cal.search');
  const isOpen = view.calDetailsOpen;
  return html`
    <div class="cal-where">
      <button class="button" data-do="today">${t('calendar.today')}</button>
      ${iconButton('chevron-left', t('calendar.previous'), html`data-do="previous"`, { size: 18 })}
      ${iconButton('chevron-right', t('calendar.next'), html`data-do="next"`, { size: 18 })}
      <h1 aria-live="polite">${calTitle()}</h1>
      <button class="cal-sources" data-do="sources" aria-haspopup="true" title="${t('cal.sources')}">${icon('layers', 16)}<span>${t('cal.sources')}</span></button>
    </div>
    <div class="segments">${CAL_MODES.map(
      mode =>
        html`<button data-mode="${mode}" aria-pressed="${String(mode === view.calMode)}">${t(`cal.mode.${mode}`)}</button>`,
    )}</div>
    <label class="search-well">
      ${icon('search', 16)}
      <input id="calSearch" type="search" value="${view.calQuery}" placeholder="${search}" aria-label="${search}" spellcheck="false" autocomplete="off">
    </label>
    ${iconButton('panel-right', t(isOpen ? 'cal.details.hide' : 'cal.details.show'), html`data-do="details" aria-expanded="${String(isOpen)}" aria-controls="calSide"`)}
    <button class="button solid" data-do="create" title="${t('event.createLabel')}">${icon('plus', 16)}<span>${t('event.createLabel')}</span></button>
  `;
}
