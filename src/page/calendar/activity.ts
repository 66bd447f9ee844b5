/** How much went on between colleagues on the selected day. */
import type { DailyActivity } from '../../shared/messages/views.ts';
import { createReload } from '../../shared/turns.ts';
import { API, quietly } from '../state.ts';
import { calDateKey, type Day, startOf } from './days.ts';
import { calendarChanged, view } from './view.ts';

const NOTHING: DailyActivity = { chats: 0, messages: 0, calls: 0 };
/** The last counts of each day; they are seen until newer ones arrive. */
const calActivityCache = new Map<string, DailyActivity>();

export const calActivityForDay = (day: Day): DailyActivity =>
  calActivityCache.get(calDateKey(day)) ?? NOTHING;

export const calRefreshActivity = createReload(async () => {
  const day = view.calSelected;
  const counts = await quietly(API.getDailyActivity(startOf(day).getTime(), startOf(day, 1).getTime()));
  if (counts) calActivityCache.set(calDateKey(day), counts);
  calendarChanged();
});
