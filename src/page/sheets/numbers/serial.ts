import { DAY_MS } from '../../../shared/units.ts';

const DAY_0 = Date.UTC(1899, 11, 30);
const DAYS_TO_1904 = 1462;

/** A time, in milliseconds, as spreadsheets count it: in days. */
export const serialOf = (time: number, date1904: boolean): number =>
  (time - DAY_0) / DAY_MS - (date1904 ? DAYS_TO_1904 : 0);
