/** Spans of time in milliseconds, and amounts of data in bytes. */

export const SECOND_MS = 1_000;
export const MINUTE_MS = 60 * SECOND_MS;
export const HOUR_MS = 60 * MINUTE_MS;
/** Twice a year a day of the calendar is longer or shorter, where clocks change. */
export const DAY_MS = 24 * HOUR_MS;

export const MIB = 2 ** 20;
