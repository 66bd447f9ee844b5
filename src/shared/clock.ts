/** Days and times of this computer's clock, in digits. */

export const two = (n: number): string => String(n).padStart(2, '0');

/** "31/12/2026" */
export const dayText = (date: Date): string =>
  [two(date.getDate()), two(date.getMonth() + 1), date.getFullYear()].join('/');

/** 2567 is how Thais write 2024; nobody else types a year near it. */
export const commonYear = (year: number): number => (year > 2400 && year < 2700 ? year - 543 : year);

/** "18:03" */
export const timeText = (date: Date): string => `${two(date.getHours())}:${two(date.getMinutes())}`;
