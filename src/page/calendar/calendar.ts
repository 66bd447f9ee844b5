/** The events of every chat, with what else belongs to a day. */
import { followEvents } from './events.ts';

export function setUpCalendar() {
  followEvents();
}
