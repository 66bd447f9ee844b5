/** Days and times of this computer's clock, in digits. */

export const two = (n: number): string => String(n).padStart(2, '0');

/** "31/12/2026" */
export const dayText = (date: Date): string =>
  [two(date.getDate()), two(date.getMonth() + 1), date.getFullYear()].join('/');

/** "18:03" */
export const timeText = (date: Date): string => `${two(date.getHours())}:${two(date.getMinutes())}`;
