/** Date-and-time fields, and their values: local time as "YYYY-MM-DDTHH:mm". */
import { timeText, two } from '../../shared/clock.ts';
import { html } from './html.ts';
import { dateLocale } from './texts.ts';

/**
 * Without a last year, browsers take six digits for one: whoever types on would be writing the hour into it. And with one
 * they take the page's language too late, unless the field names it.
 */
export const momentField = html`type="datetime-local" lang="${dateLocale}" min="1970-01-02T00:00" max="9999-12-31T23:59"`;
export const dateField = html`type="date" lang="${dateLocale}" min="1970-01-02" max="9999-12-31"`;
/** From 0 to 24 o'clock, as every time of the interface. */
export const timeField = html`type="time" lang="${dateLocale}"`;

const dateOf = (moment: Date) =>
  [moment.getFullYear(), two(moment.getMonth() + 1), two(moment.getDate())].join('-');

export function momentText(ms: number | undefined): string {
  const moment = new Date(ms ?? Number.NaN);
  if (Number.isNaN(moment.getTime())) return '';
  return `${dateOf(moment)}T${timeText(moment)}`;
}

/** Milliseconds, or nothing for an empty field. */
export const momentOf = (text: string): number | undefined => new Date(text).getTime() || undefined;

export const nextFullHour = (now: number): string =>
  momentText(new Date(now).setHours(new Date(now).getHours() + 1, 0, 0, 0));

/** Counts on from the date in the field, and keeps its time. */
export function addDays(text: string, days: number, now: number): string {
  const moment = new Date(momentOf(text) ?? now);
  moment.setDate(moment.getDate() + days);
  return `${dateOf(moment)}T${text.slice(11) || '09:00'}`;
}

export const atTime = (text: string, time: string, now: number): string =>
  `${text.slice(0, 10) || dateOf(new Date(now))}T${time}`;
