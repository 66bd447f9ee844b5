/** Days of this computer's clock. */
import { two } from '../../shared/clock.ts';
import { keptAt } from '../../shared/maps.ts';

export interface Day {
  y: number;
  /** From 1 to 12. */
  m: number;
  d: number;
}

export const dayOf = (date: Date | number): Day => {
  const local = new Date(date);
  return { y: local.getFullYear(), m: local.getMonth() + 1, d: local.getDate() };
};

/** When a day begins, or one so many days later. */
export const startOf = ({ y, m, d }: Day, later = 0): Date => new Date(y, m - 1, d + later);
export const dayAfter = (day: Day, days: number): Day => dayOf(startOf(day, days));
export const isSameDay = (a: Day, b: Day): boolean => a.d === b.d && a.m === b.m && a.y === b.y;

/** "2026-01-05": under this the plan of a day is stored. */
export const calDateKey = ({ y, m, d }: Day): string => [y, two(m), two(d)].join('-');
export function dayOfKey(key: string): Day {
  const [y, m, d] = key.split('-').map(Number);
  return { y: y!, m: m!, d: d! };
}

/** Monday 0 to Sunday 6. */
export const weekdayOf = (day: Day): number => (startOf(day).getDay() + 6) % 7;
const calWeekStart = (day: Day): Day => dayAfter(day, -weekdayOf(day));
export const weekOf = (day: Day): Day[] =>
  Array.from({ length: 7 }, (_, i) => dayAfter(calWeekStart(day), i));

/** The weeks that show a month: five, or six where it reaches so far. */
export function weeksOfMonth({ y, m }: Pick<Day, 'y' | 'm'>): Day[][] {
  const first = calWeekStart({ y, m, d: 1 });
  const weeks = Array.from({ length: 6 }, (_, week) => weekOf(dayAfter(first, week * 7)));
  return weeks[5]![0]!.m === m ? weeks : weeks.slice(0, 5);
}

/** Things under the keys of their days. Each list is sorted into days once, so it may not be changed afterwards. */
export function sortedIntoDays<T>(timeOf: (item: T) => number | undefined) {
  const known = new WeakMap<readonly T[], Map<string, T[]>>();
  return (list: readonly T[], day: Day): readonly T[] => {
    let days = known.get(list);
    if (!days) {
      days = new Map();
      // Which day a time belongs to is found out once for all that follow on it: the lists come in their order.
      let [from, until, same]: [number, number, T[]] = [0, 0, []];
      for (const item of list) {
        const time = timeOf(item);
        if (!time) continue;
        if (time < from || time >= until) {
          const day = dayOf(time);
          [from, until] = [startOf(day).getTime(), startOf(day, 1).getTime()];
          const key = calDateKey(day);
          same = keptAt(days, key, () => []);
        }
        same.push(item);
      }
      known.set(list, days);
    }
    return days.get(calDateKey(day)) ?? [];
  };
}
