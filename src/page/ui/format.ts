/** Times, sizes, durations and lists of names as every screen writes them. */
import { dayText, timeText, two } from '../../shared/clock.ts';
import type { TextKey } from '../../shared/texts.ts';
import { DAY_MS, MIB } from '../../shared/units.ts';
import { currentLocale, t } from './texts.ts';

export const dayMonth = (date: Date): string => `${two(date.getDate())}/${two(date.getMonth() + 1)}`;
const isSameDay = (a: Date, b: Date) => a.toDateString() === b.toDateString();

/** Sunday first, and the same in every language of the interface. */
const WEEKDAYS = ['CN', 'T2', 'T3', 'T4', 'T5', 'T6', 'T7'];

export const fmtTime = (ts: number): string => timeText(new Date(ts));

/** Half a year away, a day and a month alone would be taken for those of a nearer year. */
export const needsYear = (ts: number): boolean => Math.abs(Date.now() - ts) > 183 * DAY_MS;
const shortDate = (ts: number) => (needsYear(ts) ? fmtDate(ts) : dayMonth(new Date(ts)));

/** The clock time today, the weekday within six days before or after now, else the date. */
export function fmtShort(ts: number): string {
  const date = new Date(ts);
  if (isSameDay(date, new Date())) return fmtTime(ts);
  return Math.abs(Date.now() - ts) < 6 * DAY_MS ? WEEKDAYS[date.getDay()]! : shortDate(ts);
}

/** When something is due: the day as short as it can be told, and the clock time. A weekday means the next one. */
export function fmtDateTime(ts: number, between = ' '): string {
  const isOver = ts < new Date().setHours(0, 0, 0, 0);
  const day = isOver ? shortDate(ts) : fmtShort(ts);
  const time = fmtTime(ts);
  return day === time ? time : day + between + time;
}

/** The clock time, with the date when it isn't today's. */
export function fmtReadAt(ts: number): string {
  return isSameDay(new Date(ts), new Date()) ? fmtTime(ts) : `${fmtTime(ts)} ${shortDate(ts)}`;
}

const isJustNow = (ts: number) => Date.now() - ts < 60_000;

/** A text with the time that has passed; some languages say "just now" in another way there. */
export const fmtSince = (ts: number, text: TextKey, justNow: TextKey): string =>
  isJustNow(ts) ? t(justNow) : t(text, { time: relTime(ts) });

export function relTime(ts: number): string {
  const seconds = Math.floor((Date.now() - ts) / 1000);
  if (isJustNow(ts)) return t('time.justNow');
  if (seconds < 3600) return t('time.minutesAgo', { n: Math.floor(seconds / 60) });
  if (seconds < 86_400) return t('time.hoursAgo', { n: Math.floor(seconds / 3600) });
  return t('time.daysAgo', { n: Math.floor(seconds / 86_400) });
}

export const fmtDate = (ts: number): string => dayText(new Date(ts));
export const fmtMonth = (ts: number): string => fmtDate(ts).slice(3);
/** The whole date with the clock time, also where one of them is seen already. */
export const stampOf = (ts: number): string => `${fmtDate(ts)} ${fmtTime(ts)}`;

/** The name of a day between the messages of a chat. */
export function dayLabel(ts: number): string {
  const date = new Date(ts);
  if (isSameDay(date, new Date())) return t('day.today');
  if (isSameDay(date, new Date(Date.now() - DAY_MS))) return t('day.yesterday');
  return fmtDate(ts);
}

const count = new Intl.NumberFormat(currentLocale);
/** A number of things, with its thousands apart. */
export const fmtCount = (n: number): string => count.format(n);

export function fmtBytes(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  if (bytes < MIB) return `${(bytes / 1024).toFixed(1)} KB`;
  if (bytes < 1024 ** 3) return `${(bytes / MIB).toFixed(1)} MB`;
  return `${(bytes / 1024 ** 3).toFixed(2)} GB`;
}

/** m:ss, or h:mm:ss from an hour on. */
export function fmtCallDur(seconds: number): string {
  const hours = Math.floor(seconds / 3600);
  const minutes = Math.floor((seconds % 3600) / 60);
  const rest = two(seconds % 60);
  return hours > 0 ? `${hours}:${two(minutes)}:${rest}` : `${minutes}:${rest}`;
}

/** A device's fingerprint in groups of eight signs, so that two people can compare it by reading aloud. */
export const fmtFingerprint = (fingerprint: string): string => fingerprint.match(/.{1,8}/g)?.join(' ') ?? '';

const NAMED = 3;
/**
 * The first names of what an action is about. What was chosen may be out of sight, and can hardly be taken back once it
 * has gone to somebody else.
 */
export const firstNames = (named: readonly { name: string }[], between = '\n', most = NAMED): string =>
  [...named.slice(0, most).map(({ name }) => name), ...(named.length > most ? ['…'] : [])].join(between);

/** What is chosen stays so while a search or another view leaves it out of sight. `away` tells how much that is. */
export const chosenText = (count: number, away: number): string =>
  [t('select.count', { n: fmtCount(count) }), away && t('select.away', { n: fmtCount(away) })]
    .filter(Boolean)
    .join(' · ');
