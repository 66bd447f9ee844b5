/*
 * Tells whether a day lies in a named period around today, by comparing whole day numbers, or the
 * week or month numbers derived from them.
 */
import { dateOf, now } from '../../numbers/serial.ts';

/**
 * Months are counted on across years, so December and the January after it differ by 1.
 */
const monthOf = (day: number) => dateOf(day).getUTCFullYear() * 12 + dateOf(day).getUTCMonth();
/** Weeks begin on Sunday; so does day 1. */
const weekOf = (day: number) => Math.floor((day - 1) / 7);

const PERIODS = new Map<string, (day: number, today: number) => boolean>([
  ['today', (day, today) => day === today],
  ['yesterday', (day, today) => day === today - 1],
  ['tomorrow', (day, today) => day === today + 1],
  ['last7Days', (day, today) => day > today - 7 && day <= today],
  ['lastMonth', (day, today) => monthOf(day) === monthOf(today) - 1],
  ['thisMonth', (day, today) => monthOf(day) === monthOf(today)],
  ['nextMonth', (day, today) => monthOf(day) === monthOf(today) + 1],
  ['lastWeek', (day, today) => weekOf(day) === weekOf(today) - 1],
  ['thisWeek', (day, today) => weekOf(day) === weekOf(today)],
  ['nextWeek', (day, today) => weekOf(day) === weekOf(today) + 1],
]);

/**
 * The time of day is cut off from both; a period that isn't listed matches nothing.
 */
export const periodMatch = (period: string, serial: number, today = now()): boolean =>
  PERIODS.get(period)?.(Math.floor(serial), Math.floor(today)) ?? false;
