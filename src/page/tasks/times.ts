/** When tasks are due, in words, and the times that can be chosen with one press. */

import { DAY_MS, HOUR_MS, MINUTE_MS } from '../../shared/units.ts';
import { fmtTime, needsYear } from '../ui/format.ts';
import { dateLocale, t } from '../ui/texts.ts';

const HOUR_MINUTES = 60;
const DAY_MINUTES = 24 * HOUR_MINUTES;

/** When that day begins, or one so many days later; a day isn't always 24 hours long. */
export const midnight = (ts: number, later = 0): number => new Date(ts).setHours(24 * later, 0, 0, 0);
/** As people count them: tomorrow evening is in one day, however early it is now. */
const daysBetween = (a: number, b: number) =>
  Math.max(1, Math.abs(Math.round((midnight(a) - midnight(b)) / DAY_MS)));

/** How long it is until a deadline, or since. */
export function taskRelTime(deadline: number, now = Date.now()): string {
  const minutes = Math.max(1, Math.round(Math.abs(deadline - now) / MINUTE_MS));
  const span =
    minutes < HOUR_MINUTES
      ? t('taskhub.unitMin', { n: minutes })
      : minutes < DAY_MINUTES
        ? t('taskhub.unitHour', { n: Math.round(minutes / HOUR_MINUTES) })
        : t('taskhub.unitDay', { n: daysBetween(deadline, now) });
  return t(deadline < now ? 'taskhub.lateBy' : 'taskhub.dueIn', { t: span });
}

/** Years are counted as in every other date of the interface. */
const dateFormat = (year?: 'numeric') =>
  new Intl.DateTimeFormat(dateLocale, {
    weekday: 'short',
    day: '2-digit',
    month: '2-digit',
    year,
    calendar: 'gregory',
  });
const date = dateFormat();
const dateWithYear = dateFormat('numeric');
export const taskDayText = (ts: number): string => (needsYear(ts) ? dateWithYear : date).format(ts);
export const taskDateText = (ts: number): string => `${taskDayText(ts)} · ${fmtTime(ts)}`;

export type QuickDue = 'today' | 'tomorrow' | 'week';
export const QUICK_DUES: readonly { kind: QuickDue; text: string }[] = [
  { kind: 'today', text: t('taskhub.quickToday') },
  { kind: 'tomorrow', text: t('taskhub.quickTomorrow') },
  { kind: 'week', text: t('taskhub.quickWeek') },
];

/** This evening, or in an hour when that is near, but today; tomorrow morning; the same weekday of the next week. */
export function taskDueQuick(kind: QuickDue, now = Date.now()): number {
  const at = (days: number, hour: number) => {
    const time = new Date(now);
    time.setDate(time.getDate() + days);
    return time.setHours(hour, 0, 0, 0);
  };
  if (kind !== 'today') return at(kind === 'tomorrow' ? 1 : 7, 9);
  const evening = at(0, 18);
  return evening < now + 30 * MINUTE_MS ? Math.min(now + HOUR_MS, at(1, 0) - 1) : evening;
}
