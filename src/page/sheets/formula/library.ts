/** Functions of statistics and finance. */
import * as library from '@formulajs/formulajs';
import { fn } from './arguments.ts';
import type { Value } from './evaluate.ts';
import { refuse } from './exact.ts';
import { RangeValue } from './sheet-values.ts';

type Takes = Parameters<typeof fn>[0];

function numbersIn(value: Value) {
  if (!(value instanceof RangeValue)) return value ?? refuse();
  const numbers = [...value].filter(item => typeof item === 'number');
  return numbers.length ? numbers : refuse();
}
/** Here the library gets numbers alone: what it makes of anything else isn't what spreadsheets do. */
const ofLibrary = (
  takes: Takes,
  calculate: (...args: never[]) => unknown,
  differs: (...args: any[]) => boolean = () => false,
) =>
  fn(
    takes,
    (...args) => {
      const given = args.slice(0, -1).filter(arg => arg !== undefined) as Value[];
      const result = calculate(...(given.map(numbersIn) as never[]));
      return typeof result === 'number' ? result : refuse();
    },
    differs,
  );
const isNoPlace = (_: Value, place: number) => !Number.isInteger(place);

/** Of a loan or an investment. */
const PAYMENTS = ['number', 'number', 'number', 'number?', 'number?'] as const;
const isNoPeriod = (period: number, count: number) =>
  !(Number.isInteger(period) && Number.isInteger(count) && period >= 1 && period <= count);
const isNoPayment = (_rate: number, period: number, count: number) => isNoPeriod(period, count);
const isNoYear = (_cost: number, _rest: number, years: number, year: number) => isNoPeriod(year, years);

/** Which comes first when all are sorted, from the largest down or from the smallest up. */
function rankOf(value: number, list: Value, isUp = 0): number {
  const all = numbersIn(list) as number[];
  if (!all.includes(value)) return refuse();
  return all.filter(other => (isUp ? other < value : other > value)).length + 1;
}
const STATISTICS = {
  LARGE: ofLibrary(['numbers', 'number'], library.LARGE, isNoPlace),
  SMALL: ofLibrary(['numbers', 'number'], library.SMALL, isNoPlace),
  RANK: fn(['number', 'numbers', 'number?'], rankOf),
  MEDIAN: ofLibrary(['numbers'], library.MEDIAN),
  STDEV: ofLibrary(['numbers'], library.STDEV.S),
  STDEVP: ofLibrary(['numbers'], library.STDEVP),
  VAR: ofLibrary(['numbers'], library.VAR.S),
  VARP: ofLibrary(['numbers'], library.VARP),
  PERCENTILE: ofLibrary(['numbers', 'number'], library.PERCENTILE.INC, (_, share) => share < 0 || share > 1),
  QUARTILE: ofLibrary(
    ['numbers', 'number'],
    library.QUARTILE.INC,
    (_, part) => ![0, 1, 2, 3, 4].includes(part),
  ),
};
export const LIBRARY = {
  ...STATISTICS,
  // Their newer names.
  'RANK.EQ': STATISTICS.RANK,
  'STDEV.S': STATISTICS.STDEV,
  'STDEV.P': STATISTICS.STDEVP,
  'VAR.S': STATISTICS.VAR,
  'VAR.P': STATISTICS.VARP,
  'PERCENTILE.INC': STATISTICS.PERCENTILE,
  'QUARTILE.INC': STATISTICS.QUARTILE,

  PMT: ofLibrary(PAYMENTS, library.PMT),
  PV: ofLibrary(PAYMENTS, library.PV),
  FV: ofLibrary(PAYMENTS, library.FV),
  NPER: ofLibrary(PAYMENTS, library.NPER),
  RATE: ofLibrary(PAYMENTS, library.RATE),
  IPMT: ofLibrary(['number', ...PAYMENTS], library.IPMT, isNoPayment),
  PPMT: ofLibrary(['number', ...PAYMENTS], library.PPMT, isNoPayment),
  NPV: ofLibrary(['number', 'numbers'], library.NPV),
  IRR: ofLibrary(['numbers'], library.IRR),
  SLN: ofLibrary(['number', 'number', 'number'], library.SLN),
  SYD: ofLibrary(['number', 'number', 'number', 'number'], library.SYD, isNoYear),
  DB: ofLibrary(['number', 'number', 'number', 'number'], library.DB, isNoYear),
  DDB: ofLibrary(['number', 'number', 'number', 'number'], library.DDB, isNoYear),
};
