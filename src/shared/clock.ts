/** Days and times of this computer's clock, in digits. */

export const two = (n: number): string => String(n).padStart(2, '0');

/** "31/12/2026" */
export const dayText = (date: Date): string =>
  [two(date.getDate()), two(date.getMonth() + 1), date.getFullYear()].join('/');

/** 2567 is how Thais write 2024; nobody else types a year near it. */
export const commonYear = (year: number): number => (year > 2400 && year < 2700 ? year - 543 : year);

/** What the last two figures of a year stand for, if not `usual`: Thais write 70 for 2570, and so for 2027. */
export function yearOfTwo(figures: number, usual: number, locale: string): number {
  const now = new Date().getFullYear();
  const thai = commonYear(2500 + figures);
  return locale === 'th' && Math.abs(thai - now) < Math.abs(usual - now) ? thai : usual;
}

/** "18:03" */
export const timeText = (date: Date): string => `${two(date.getHours())}:${two(date.getMinutes())}`;

/** Indonesians and Thais write ten past three as "15.10"; elsewhere it's a number, or a day in October. */
export const hasDottedTimes = (locale: string): boolean => ['id', 'th'].includes(locale);
