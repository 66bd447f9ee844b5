/** The events of every chat, as the calendar, the Today page and others show them. */
import type { EventView } from '../../shared/messages/views.ts';
import { createReload } from '../../shared/turns.ts';
import { cardText } from '../chat/cards/parts.ts';
import { listen } from '../shell/events.ts';
import { API, messageChanged, quietly, state, stateChanged } from '../state.ts';
import { type Day, sortedIntoDays } from './days.ts';

/** Earliest first. Each reading of the events makes another list. */
export let allEventsCache: readonly EventView[] = [];

export const refreshEvents = createReload(async () => {
  const events = await quietly(API.getEvents());
  if (events) allEventsCache = events.filter(hasDay).map(short);
  stateChanged();
});

/** A colleague's computer may name a time that no calendar has. */
const hasDay = ({ at }: EventView) => !Number.isNaN(new Date(at).getTime());

const short = (event: EventView): EventView => ({
  ...event,
  title: cardText(event.title),
  place: cardText(event.place),
});

/** What colleagues do waits while the pointer aims at an event. */
export function followEvents(isAimedAt: () => boolean) {
  messageChanged.on(change => {
    const { kind } = change;
    if (!kind) return void refreshEvents(); // it isn't loaded, and nobody knows whether it was one
    if (kind !== 'event' && kind !== 'event-rsvp') return;
    // Only the calendar shows the answers of colleagues.
    const isSeen = kind === 'event' || state.railMode === 'calendar';
    if (change.out || (isSeen && !isAimedAt())) void refreshEvents();
  });
  listen(API.onGroupUpdated, refreshEvents); // who has left a group isn't expected any more
  void refreshEvents();
}

const onDay = sortedIntoDays<EventView>(({ at }) => at);
/** The events of a day in their order, of whatever calendar. */
export const eventsOnDay = (day: Day): readonly EventView[] => onDay(allEventsCache, day);
