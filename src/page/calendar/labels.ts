/** How days and calendars are called. */
import type { LunarDate } from '../../shared/calendar/lunar.ts';
import { dayText } from '../../shared/clock.ts';
import { hashOf } from '../people.ts';
import { t } from '../ui/texts.ts';
import { type Day, startOf, weekdayOf } from './days.ts';

const CAL_WEEKDAY_KEYS = [
  'calendar.weekdayMon',
  'calendar.weekdayTue',
  'calendar.weekdayWed',
  'calendar.weekdayThu',
  'calendar.weekdayFri',
  'calendar.weekdaySat',
  'calendar.weekdaySun',
] as const;
export const WEEKDAYS: readonly string[] = CAL_WEEKDAY_KEYS.map(key => t(key));
export const weekdayName = (day: Day): string => WEEKDAYS[weekdayOf(day)]!;

type Month = 1 | 2 | 3 | 4 | 5 | 6 | 7 | 8 | 9 | 10 | 11 | 12;
const monthName = (month: number): string => t(`calendar.month.${month as Month}`);

/** "Thứ Ba, 20 Tháng 10 2026" */
export const dateLabel = (day: Day): string =>
  t('calendar.date', { weekday: weekdayName(day), day: day.d, month: monthName(day.m), year: day.y });
export const monthLabel = ({ y, m }: Day): string =>
  t('calendar.monthOfYear', { month: monthName(m), year: y });
/** "Thứ Ba, 05/01/2027" */
export const dayLabel = (day: Day): string => `${weekdayName(day)}, ${dayText(startOf(day))}`;

export const lunarLabel = ({ day, month, leap }: LunarDate): string =>
  t('calendar.lunarLabel', { day, month }) + (leap ? t('calendar.leapSuffix') : '');

const CAL_COLORS = ['#0d9488', '#3b82f6', '#f59e0b', '#8b5cf6', '#ec4899', '#ef4444', '#14b8a6', '#84cc16'];
/** The colour of a chat's events, the same on every computer. */
export const calColorOf = (chatId: string): string => CAL_COLORS[hashOf(chatId) % CAL_COLORS.length]!;
