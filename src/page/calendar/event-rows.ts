/** The two ways in which an event is drawn, and the views that are lists of them. */
import type { EventView } from '../../shared/messages/views.ts';
import { chatNameOf } from '../people.ts';
import { emptyState } from '../ui/empty.ts';
import { fmtTime } from '../ui/format.ts';
import { type Html, html } from '../ui/html.ts';
import { t } from '../ui/texts.ts';
import { dayOf, isSameDay, startOf } from './days.ts';
import { allEventsCache, eventsOnDay } from './events.ts';
import { calColorOf, dayLabel } from './labels.ts';
import { calEventsFrom, calEventsOn, calLeftOut, listStart, view } from './view.ts';

/** What a click and the menu need to know of the event. */
const eventData = ({ chatId, msgId, at }: EventView): Html =>
  html`data-chat="${chatId}" data-msg="${msgId}" data-at="${at}" style="--source: ${calColorOf(chatId)}"`;

/** For the mouse: with the keyboard one reaches its day, and there the event in the side panel. */
export function calChipHtml(event: EventView): Html {
  const time = fmtTime(event.at);
  return html`<button class="cal-chip ellipsis" tabindex="-1" ${eventData(event)} title="${time} · ${event.title}" aria-label="${time} ${event.title}"><b>${time}</b> ${event.title}</button>`;
}

/** Where an event takes place, and whose it is. */
export const eventPlace = ({ place, chatId }: EventView): string =>
  [typeof place === 'string' && place, chatNameOf(chatId)].filter(Boolean).join(' · ');

const calListRowHtml = (event: EventView, takesTab: boolean): Html => html`
  <button class="row cal-row" tabindex="${takesTab ? 0 : -1}" ${eventData(event)}>
    <span class="cal-dot"></span>
    <time>${fmtTime(event.at)}</time>
    <span class="row-text">
      <b class="ellipsis" title="${event.title}">${event.title}</b>
      <span class="meta ellipsis">${eventPlace(event)}</span>
    </span>
  </button>`;

const hiddenText = (n: number) => n > 0 && t('cal.hidden', { n, where: t('cal.sources') });
/** What isn't shown of the chosen day. */
export function leftOutText(): string {
  const { bySearch, hidden } = calLeftOut(eventsOnDay(view.calSelected));
  const texts = [bySearch > 0 && t('cal.notSearched', { n: bySearch }), hiddenText(hidden)];
  return texts.filter(Boolean).join(' · ');
}

const nothing = (why: string | false, text?: string) =>
  emptyState({ icon: 'calendar-days', title: why || t('cal.noResults'), text });

export function calDayBodyHtml(): Html {
  const events = calEventsOn(view.calSelected);
  const rows = events.map((event, i) => calListRowHtml(event, !i));
  return events.length ? html`<div class="cal-list">${rows}</div>` : nothing(leftOutText());
}

const MAX_LISTED = 80;

export function calListBodyHtml(): Html {
  const events = calEventsFrom(listStart(), MAX_LISTED);
  const start = startOf(view.calSelected).getTime();
  if (!events.length) {
    const wanted = allEventsCache.filter(({ at }) => view.calQuery.trim() || at >= start);
    return nothing(
      hiddenText(calLeftOut(wanted).hidden),
      t('cal.onlyEvents', { month: t('cal.mode.month') }),
    );
  }
  const next = events.findIndex(({ at }) => at >= start);
  const first = next < 0 ? events.length - 1 : next;
  const rows = events.map((event, i) => {
    const day = dayOf(event.at);
    const isFirst = !i || !isSameDay(day, dayOf(events[i - 1]!.at));
    return html`${isFirst && html`<h2 class="section-label">${dayLabel(day)}</h2>`}${calListRowHtml(event, i === first)}`;
  });
  return html`<div class="cal-list">${rows}</div>`;
}
