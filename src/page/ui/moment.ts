/** Days and times as fields hold them, and as people type them. */
import { commonYear, dayText, hasDottedTimes, timeText, two, yearOfTwo } from '../../shared/clock.ts';
import { monthInFigures } from '../../shared/months.ts';
import { DAY_MS } from '../../shared/units.ts';
import { currentLocale, dateLocale } from './texts.ts';

const weekday = new Intl.DateTimeFormat(dateLocale, { weekday: 'long' });
const WEEKDAYS = [1, 2, 3, 4, 5, 6, 7].map(day => weekday.format(new Date(2023, 0, day)).toLowerCase());

/** "Tuesday, 02/03/2027"; empty for no time. */
export const dateText = (at: number | undefined): string =>
  at ? `${weekday.format(at)}, ${dayText(new Date(at))}` : '';
/** "Tuesday, 02/03/2027 17:00" */
export const momentText = (at: number | undefined): string =>
  at ? `${dateText(at)} ${timeText(new Date(at))}` : '';
/** "2027-03-02" */
export function isoDay(at: number): string {
  const date = new Date(at);
  return [date.getFullYear(), two(date.getMonth() + 1), two(date.getDate())].join('-');
}

export interface Asked {
  kind: 'moment' | 'day' | 'time';
  /** The time that a day alone means, as long as there is no other. */
  usual?: string;
  /** It has happened already; else it is still to come, and today's date alone never means an hour that is over. */
  isOver?: boolean;
  /** An hour alone never means a day that is over, even if that stands there. */
  isAhead?: boolean;
}

/** The day comes before its month in every language. */
const DAYS = [
  /^(?<d>\d\d?)[/.-](?<m>\d\d?)(?:[/.-](?<y>\d{4}|\d\d)?)?$/,
  /^(?<d>\d\d)(?<m>\d\d)(?<y>\d{4}|\d\d)?$/,
  /^(?<y>\d{4})[/.-](?<m>\d\d?)[/.-](?<d>\d\d?)$/,
];
/** Where times are written so, days have a slash. */
const DOTTED_TIME = hasDottedTimes(currentLocale) ? /^([01]?\d|2[0-3])\.[0-5]\d$/ : null;
/** A day without its year that was over a little while ago is meant so; an earlier one comes next year. */
const RECENT_MS = 30 * DAY_MS;

function dayIn(text: string, isOver: boolean | undefined, now: number): Date | undefined {
  const { d, m, y } = DAYS.map(form => form.exec(text)?.groups).find(Boolean) ?? {};
  const inYear = (year: number) => new Date(year, Number(m) - 1, Number(d));
  const typed = Number(y);
  const ofTwo = () => yearOfTwo(typed, 2000 + typed, currentLocale);
  const year = !y ? new Date(now).getFullYear() : y.length > 2 ? commonYear(typed) : ofTwo();
  let date = inYear(year);
  if (!y && isOver && date.getTime() > now) date = inYear(year - 1);
  if (!y && !isOver && date.getTime() < now - RECENT_MS) date = inYear(year + 1);
  const isReal = date.getDate() === Number(d) && date.getMonth() === Number(m) - 1;
  return isReal && date.getFullYear() >= 1970 ? date : undefined;
}

/** Digits alone may be anything, unless a time is all that is asked for. */
function timeIn(text: string, isAlone: boolean): string | undefined {
  if (!isAlone && /^\d*$/.test(text)) return;
  const [, h, m, half] = /^(\d\d?)(?:[:.hg]?(\d\d)(?::\d\d)?|[hg])?h?([ap]m)?$/.exec(text) ?? [];
  const hours = half ? (Number(h) % 12) + (half === 'pm' ? 12 : 0) : Number(h);
  return hours < 24 && Number(m ?? 0) < 60 ? `${two(hours)}:${m ?? '00'}` : undefined;
}

const wordsOf = (text: string): string[] =>
  text
    .replace(/(?<=\d) +(?=[ap]m)/, '')
    .split(/[\s,]+|(?<=\d)t(?=\d)/)
    .filter(Boolean);

/** The day and the time that are named there, or null where something else is. */
function partsOf(said: string, { kind, isOver }: Asked, now: number) {
  const unnamed = WEEKDAYS.reduce((rest, name) => rest.replace(name, ''), said);
  const parts = wordsOf(unnamed);
  const isTime =
    kind === 'time' || (kind === 'moment' && parts.length === 1 && !!DOTTED_TIME?.test(parts[0]!));
  let day: Date | undefined;
  let time: string | undefined;
  for (const part of parts) {
    const date = !day && !isTime ? dayIn(part, isOver, now) : undefined;
    const clock = date || time || kind === 'day' ? undefined : timeIn(part, kind === 'time');
    if (!date && !clock) return null;
    day ??= date;
    time ??= clock;
  }
  return day || (time && unnamed === said) ? { day, time } : null; // which Tuesday?
}

/** "15/1 at 9:30" */
const BEFORE_TIME = /(?<!\p{L})(?:at|lúc|pukul|jam|às|เวลา) *(?=\d)/gu;
const plain = (text: string) =>
  monthInFigures(text.normalize().trim().toLowerCase().replace(BEFORE_TIME, ''), currentLocale).trim();

export const namesDay = (text: string, asked: Asked): boolean =>
  !!partsOf(plain(text), asked, Date.now())?.day;

/** The hour in a text whose day nobody can tell. */
export const hourIn = (text: string): string | undefined =>
  wordsOf(plain(text))
    .filter(word => !dayIn(word, false, Date.now()))
    .map(word => timeIn(word, false))
    .find(Boolean);

/** When somebody means who types this in place of `held`: undefined for nothing, null where nobody can tell. */
export function readMoment(
  text: string,
  asked: Asked,
  held = '',
  now = Date.now(),
): number | null | undefined {
  const { kind, usual = '09:00', isOver } = asked;
  const said = plain(text);
  if (!said) return;
  const parts = partsOf(said, asked, now);
  if (!parts) return null;
  const { day, time } = parts;
  const name = WEEKDAYS.find(one => said.includes(one));
  // Whoever corrects only the figures of what stood there leaves its weekday as it was.
  const isLeftover = [said, plain(held)].every(one => one.startsWith(`${name},`));
  if (day && name && name !== WEEKDAYS[day.getDay()] && !isLeftover) return null;
  const before = held ? readMoment(held, { kind }, '', now) : null;
  const at = atTime(day?.getTime() ?? before, time ?? (before ? timeText(new Date(before)) : usual), now);
  if (!isOver && day && !time && at < now && day.toDateString() === new Date(now).toDateString())
    return Math.min(nextFullHour(new Date(now)), atTime(at, '23:59'));
  return day || before || isOver || at >= now ? at : addDays(at, 1);
}

/** What such a field holds, as `readMoment` answers it. */
export const momentOf = (text: string): number | null | undefined => readMoment(text, { kind: 'moment' });

export const nextFullHour = (now = new Date()): number => new Date(now).setHours(now.getHours() + 1, 0, 0, 0);

/** The same time some days later, or at nine o'clock where there is none. */
export function addDays(at: number | null | undefined, days: number, now = Date.now()): number {
  const date = new Date(at ?? new Date(now).setHours(9, 0, 0, 0));
  return date.setDate(date.getDate() + days);
}

/** "13:30" of the same day, or of today. */
export function atTime(at: number | null | undefined, time: string, now = Date.now()): number {
  const [hours, minutes] = time.split(':').map(Number);
  return new Date(at ?? now).setHours(hours!, minutes, 0, 0);
}
