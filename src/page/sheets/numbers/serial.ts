import { DAY_MS } from '../../../shared/units.ts';

const DAY_0 = Date.UTC(1899, 11, 30);
const DAYS_TO_1904 = 1462;
const firstDay = (date1904: boolean) => DAY_0 + (date1904 ? DAYS_TO_1904 * DAY_MS : 0);

/** A time, in milliseconds, as spreadsheets count it: in days. */
export const serialOf = (time: number, date1904 = false): number => (time - firstDay(date1904)) / DAY_MS;
/** What it says in UTC is what the cell says. */
export const dateOf = (serial: number, date1904 = false): Date =>
  new Date(firstDay(date1904) + serial * DAY_MS);
/** Null for a date that doesn't exist. */
export function dateSerial(y: number, m: number, d: number, date1904 = false): number | null {
  const date = new Date(Date.UTC(y, m - 1, d));
  if (y < 1900 || y > 9999 || date.getUTCMonth() !== m - 1 || date.getUTCDate() !== d) return null;
  return serialOf(date.getTime(), date1904);
}
/** The moment now, on the clock that the user sees. */
export function now(date1904 = false): number {
  const date = new Date();
  return serialOf(date.getTime() - date.getTimezoneOffset() * 60_000, date1904);
}
