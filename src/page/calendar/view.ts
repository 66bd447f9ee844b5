/** What the calendar shows, also after the next start. */
import { fields, list, plainText } from '../../shared/fields.ts';
import { fold } from '../../shared/fold.ts';
import { wordPatterns } from '../../shared/messages/search.ts';
import type { EventView } from '../../shared/messages/views.ts';
import { chatNameOf } from '../people.ts';
import { signal } from '../ui/signal.ts';
import { recallValue, remember } from '../ui/storage.ts';
import { type Day, dayOf, startOf } from './days.ts';
import { allEventsCache, eventsOnDay } from './events.ts';

const STORED = 'talvero-calendar-view-state-v1';

export const CAL_MODES = ['month', 'week', 'day', 'list'] as const;
export type CalMode = (typeof CAL_MODES)[number];

export const view = read();

/** The view has changed, or what only the calendar knows of. */
export const calendarChanged = signal();

function read() {
  const stored = fields(recallValue(STORED));
  return {
    calMode: CAL_MODES.find(mode => mode === stored.mode) ?? 'month',
    /** Goes with the screen: tomorrow, whatever it leaves out would seem to be gone. */
    calQuery: '',
    /** What comes back after a search, which has shown the list. */
    calModeBefore: null as CalMode | null,
    /** For something new, too. */
    calSelected: dayOf(Date.now()),
    /** The day on which that was chosen. */
    calChosenOn: dayOf(Date.now()),
    /** Chats whose events aren't shown. */
    calHidden: new Set(list(stored.hidden).map(String)),
    calDetailsOpen: stored.detailsOpen !== false,
    /** Where the list begins; at the selected day, unless that was chosen in the list itself. */
    calListFrom: null as Day | null,
  };
}

export const listStart = (): Day => view.calListFrom ?? view.calSelected;

export function changeView(change: Partial<typeof view>) {
  if (change.calSelected || change.calMode) view.calListFrom = null;
  if (change.calSelected) view.calChosenOn = dayOf(Date.now());
  Object.assign(view, change);
  const { calMode, calModeBefore, calDetailsOpen: detailsOpen } = view;
  const mode = calModeBefore ?? calMode;
  remember(STORED, JSON.stringify({ mode, hidden: [...view.calHidden], detailsOpen }));
  calendarChanged();
}

/** In the list, which has the events of all days: a month that shows some would seem to show them all. */
export function search(calQuery: string) {
  const { calMode } = view;
  const isElsewhere = calQuery.trim() && calMode !== 'list';
  changeView({ calQuery, ...(isElsewhere && { calMode: 'list', calModeBefore: calMode }) });
}

export function endSearch() {
  const { calModeBefore: calMode } = view;
  changeView({ calQuery: '', calModeBefore: null, ...(calMode && { calMode }) });
}

function searched(): (event: EventView) => boolean {
  const words = wordPatterns(fold(view.calQuery));
  return ({ title, place, chatId }) => {
    const text = words.length ? fold(`${plainText(title)} ${plainText(place)} ${chatNameOf(chatId)}`) : '';
    return words.every(word => word.test(text));
  };
}

/** What is neither hidden with its chat nor left out by the search. */
function visible(): (event: EventView) => boolean {
  const isFound = searched();
  return event => !view.calHidden.has(event.chatId) && isFound(event);
}

/** How many events aren't shown, and why: whoever forgets the reason believes that they are free. */
export function calLeftOut(events: readonly EventView[]) {
  const found = events.filter(searched());
  return {
    bySearch: events.length - found.length,
    hidden: found.filter(({ chatId }) => view.calHidden.has(chatId)).length,
  };
}

export const calEventsOn = (day: Day): EventView[] => eventsOnDay(day).filter(visible());

/** The next visible events from the beginning of a day on; of those that are searched for, the nearest before it, too. */
export function calEventsFrom(day: Day, limit: number): EventView[] {
  const isVisible = visible();
  const start = startOf(day).getTime();
  if (view.calQuery.trim()) {
    const found = allEventsCache.filter(isVisible);
    const before = found.filter(({ at }) => at < start).length;
    const first = Math.min(before - limit / 2, found.length - limit);
    return found.slice(Math.max(0, first)).slice(0, limit);
  }
  const found: EventView[] = [];
  for (const event of allEventsCache) {
    if (found.length === limit) break;
    if (event.at >= start && isVisible(event)) found.push(event);
  }
  return found;
}
