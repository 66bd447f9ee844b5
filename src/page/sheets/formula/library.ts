/** Functions of statistics and finance. */
import {
  DB,
  DDB,
  FV,
  IPMT,
  IRR,
  LARGE,
  MEDIAN,
  NPER,
  NPV,
  PERCENTILE,
  PMT,
  PPMT,
  PV,
  QUARTILE,
  RATE,
  SLN,
  SMALL,
  STDEV,
  STDEVP,
  SYD,
  VAR,
  VARP,
} from '@formulajs/formulajs';
import { type Fn, fn } from './arguments.ts';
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
const ofLibrary = (takes: Takes, calculate: (...args: never[]) => unknown) =>
  fn(takes, (...args) => {
    const given = args.slice(0, -1).filter(arg => arg !== undefined) as Value[];
    const result = calculate(...(given.map(numbersIn) as never[]));
    return typeof result === 'number' ? result : refuse();
  });
/** Of a loan or an investment. */
const PAYMENTS = ['number', 'number', 'number', 'number?', 'number?'] as const;

/** Which comes first when all are sorted, from the largest down or from the smallest up. */
function rankOf(value: number, list: Value, isUp = 0): number {
  const all = numbersIn(list) as number[];
  if (!all.includes(value)) return refuse();
  return all.filter(other => (isUp ? other < value : other > value)).length + 1;
}
export const LIBRARY: Record<string, Fn> = {
  LARGE: ofLibrary(['numbers', 'number'], LARGE),
  SMALL: ofLibrary(['numbers', 'number'], SMALL),
  RANK: fn(['number', 'numbers', 'number?'], rankOf),
  MEDIAN: ofLibrary(['numbers'], MEDIAN),
  STDEV: ofLibrary(['numbers'], STDEV.S),
  STDEVP: ofLibrary(['numbers'], STDEVP),
  VAR: ofLibrary(['numbers'], VAR.S),
  VARP: ofLibrary(['numbers'], VARP),
  PERCENTILE: ofLibrary(['numbers', 'number'], PERCENTILE.INC),
  QUARTILE: ofLibrary(['numbers', 'number'], QUARTILE.INC),

  PMT: ofLibrary(PAYMENTS, PMT),
  PV: ofLibrary(PAYMENTS, PV),
  FV: ofLibrary(PAYMENTS, FV),
  NPER: ofLibrary(PAYMENTS, NPER),
  RATE: ofLibrary(PAYMENTS, RATE),
  IPMT: ofLibrary(['number', ...PAYMENTS], IPMT),
  PPMT: ofLibrary(['number', ...PAYMENTS], PPMT),
  NPV: ofLibrary(['number', 'numbers'], NPV),
  IRR: ofLibrary(['numbers'], IRR),
  SLN: ofLibrary(['number', 'number', 'number'], SLN),
  SYD: ofLibrary(['number', 'number', 'number', 'number'], SYD),
  DB: ofLibrary(['number', 'number', 'number', 'number'], DB),
  DDB: ofLibrary(['number', 'number', 'number', 'number'], DDB),
};
