/** The functions that ledgers use beside those of conditions. Only results in cells have them. */
import { fromLanguage, hasDecimalCommas } from '../../../shared/office/number-signs.ts';
import { isDateFmt } from '../numbers/codes.ts';
import { formatNumber } from '../numbers/format.ts';
import { asKept, rounded } from '../numbers/rounded.ts';
import { Total } from '../numbers/total.ts';
import { isFiltered } from '../reader/attached.ts';
import type { Sheet } from '../types.ts';
import { apply, asRange, type Fn, type Functions, fn, many, repeating } from './arguments.ts';
import { countWhere, valuesWhere } from './criteria.ts';
import { DAYS, isNoTime } from './days.ts';
import type { Context, Value } from './evaluate.ts';
import { isNearlyEven, isNearWhole, isSureDay, isUnclear, refuse } from './exact.ts';
import { average, BASICS, FUNCTIONS, fold, hasBlank, whereAlike } from './functions.ts';
import { LIBRARY } from './library.ts';
import { LOOKUPS } from './lookups.ts';
import { RangeValue } from './sheet-values.ts';
import { CellError, type Scalar, toNumber, UNSURE } from './values.ts';

/** What another function makes of the values at whose places all criteria hold. */
const where = (name: string) =>
  repeating(['cells', 'cells', 'any'], 2, ([from, ...pairs], context) =>
    FUNCTIONS.get(name)!.calculate(valuesWhere(from as RangeValue, pairs, context), context),
  );

const isHidden = ({ rowMeta, fmtPr }: Sheet, r: number) => rowMeta.get(r)?.hidden ?? fmtPr.zeroHeight;

/** By the number that stands for them in a SUBTOTAL; with 100 more, hidden rows don't count. */
const TOTALS = ['', 'AVERAGE', 'COUNT', 'COUNTA', 'MAX', 'MIN', '', '', '', 'SUM'];
/** Cells that are such totals themselves don't count. */
function subtotal([kind, ...areas]: unknown[], context: Context): Scalar {
  const code = kind as number;
  const counted: Scalar[] = [];
  const [{ place: first }] = areas as [RangeValue];
  for (const area of areas as RangeValue[])
    area.each((value, index) => {
      const { sheet, r, c } = area.place;
      const row = r + Math.floor(index / area.width);
      if (value === null || !sheet || context.isTotal?.(sheet, row, c + (index % area.width))) return;
      // What somebody has hidden counts, unless that was a filter of which the file says nothing.
      if (isHidden(sheet.sheet, row)) {
        if (code >= 100 || isFiltered(sheet.sheet, row)) return;
        if (!context.isProven) refuse();
      }
      counted.push(value);
    });
  const total = FUNCTIONS.get(TOTALS[code % 100]!) ?? refuse();
  return apply(total, [new RangeValue([counted], counted.length, { ...first, r: 0 })], context);
}

/** Texts count as 0. */
function sumOfProducts(lists: Value[]): number {
  const [first, ...others] = lists.map(asRange);
  if (!others.every(other => other.isAlike(first!))) return refuse();
  const product = (pick: (range: RangeValue) => Scalar) => {
    const factors = [first!, ...others].map(pick);
    const isSure = factors.some(value => value !== UNSURE && !(typeof value === 'number' && value));
    if (isSure) return 0;
    return factors.includes(UNSURE) ? refuse() : (factors as number[]).reduce((all, value) => all * value, 1);
  };
  const total = new Total();
  total.add(first!.countBehind * product(range => range.behind));
  first!.each((_, index) => total.add(product(range => range.at(index))));
  return total.sum;
}

/** Words that other languages write otherwise. */
const IS_LOCAL = /mmm|ddd|am\/pm/i;
const IS_TIME = /^(?:h+|\[h+\]):mm$/i;
/** A code with the signs that all have in files: whoever writes #.##0,00 means #,##0.00. Of 0,0 only the language tells. */
function storedCode(code: string, { isProven, codeLanguage = {} }: Context): string {
  const [, sign, digits, next] = /([.,])([#0?]+)([.,])?/.exec(code) ?? [];
  if (!sign) return code;
  if (/^(?:000|#)$/.test(digits!) && !next && !isProven) return refuse(); // thousands, or decimals
  const isGroup = !!next || /^##/.test(digits!) || (sign === ',' && !hasDecimalCommas(codeLanguage));
  return isGroup === (sign === ',') ? code : fromLanguage(code, { decimal: ',' });
}
function shownAs(value: Scalar, code: string, context: Context): Scalar {
  const { isProven, language = {} } = context;
  if (!code || /general|@/i.test(code) || (!isProven && IS_LOCAL.test(code))) return refuse();
  // A text that says a number or a day is shown as one.
  if (typeof value === 'string') return isUnclear(value) ? refuse() : value;
  const number = toNumber(value);
  if (!isDateFmt(code))
    return formatNumber(number, storedCode(code, context), { date1904: false, ...language });
  const isSure = IS_TIME.test(code) ? !isNoTime(number) : isSureDay(number);
  return !isSure ? refuse() : formatNumber(number, code, { date1904: false });
}

const toDigits = (round: (value: number) => number) =>
  fn(
    ['number', 'number?'],
    (value, digits = 0) => rounded(value, Math.trunc(digits), round),
    (value, digits = 0) => isNearWhole(value * 10 ** Math.trunc(digits)),
  );
const toMultiple = (round: (value: number) => number) =>
  fn(
    ['number', 'number'],
    (value, step) => asKept(round(asKept(value / step)) * step),
    // They also differ in the direction for less than 0, and in the middle between two multiples.
    (value, step) =>
      value < 0 ||
      step <= 0 ||
      isNearWhole(value / step) ||
      (!Number.isInteger(step) && asKept(value / step) % 1 === 0.5),
  );
export const LEDGER: Functions = new Map(
  Object.entries<Fn>({
    SUMIFS: where('SUM'),
    AVERAGEIFS: where('AVERAGE'),
    MAXIFS: where('MAX'),
    MINIFS: where('MIN'),
    COUNTIFS: repeating(['cells', 'any'], 2, countWhere),
    AVERAGEIF: whereAlike(average),
    SUBTOTAL: repeating(['number', 'cells'], 1, subtotal),
    SUMPRODUCT: many('each', sumOfProducts),
    PRODUCT: many('numbers', args => fold(args, undefined, (a, b) => a * b), hasBlank),

    TRUE: fn([], () => true),
    FALSE: fn([], () => false),
    IFNA: fn(['any', 'later'], (item, other) =>
      item instanceof CellError && item.text === '#N/A' ? other() : item,
    ),
    IFS: repeating(['yes', 'later'], 2, args => {
      const chosen = args.findIndex((arg, i) => i % 2 === 0 && arg);
      return chosen < 0 ? new CellError('#N/A') : (args[chosen + 1] as () => Scalar)();
    }),
    CHOOSE: repeating(['number', 'later'], 1, ([place, ...values]) => {
      const chosen = values[Math.trunc(place as number) - 1] as (() => Scalar) | undefined;
      return chosen ? chosen() : refuse();
    }),

    ROUNDUP: toDigits(Math.ceil),
    ROUNDDOWN: toDigits(Math.floor),
    TRUNC: toDigits(Math.floor),
    CEILING: toMultiple(Math.ceil),
    FLOOR: toMultiple(Math.floor),
    MROUND: toMultiple(Math.round),
    QUOTIENT: fn(['number', 'number'], (value, by) => Math.trunc(value / by), isNearlyEven),
    POWER: fn(['number', 'number'], (value, by) => value ** by),
    SQRT: fn(['number'], Math.sqrt),
    SIGN: fn(['number'], Math.sign),
    PI: fn([], () => Math.PI),
    EXP: fn(['number'], Math.exp),
    LN: fn(['number'], Math.log),
    LOG10: fn(['number'], Math.log10),
    SIN: fn(['number'], Math.sin),
    COS: fn(['number'], Math.cos),
    TAN: fn(['number'], Math.tan),
    RADIANS: fn(['number'], degrees => (degrees / 180) * Math.PI),
    DEGREES: fn(['number'], radians => (radians / Math.PI) * 180),

    CONCATENATE: many('text', parts => parts.join('')),
    CONCAT: many('text', parts => parts.join('')),
    SUBSTITUTE: fn(
      ['text', 'text', 'text'],
      (text, old, now) => text.replaceAll(old, () => now),
      (_, old) => !old,
    ),
    REPLACE: fn(
      ['text', 'number', 'number', 'text'],
      (text, from, length, now) => text.slice(0, from - 1) + now + text.slice(from - 1 + length),
      (_, from, length) => !(Number.isInteger(from) && from >= 1 && Number.isInteger(length) && length >= 0),
    ),
    PROPER: fn(['text'], text =>
      text.toLowerCase().replace(/(?<!\p{L})\p{L}/gu, letter => letter.toUpperCase()),
    ),
    REPT: fn(
      ['text', 'number'],
      (text, times) => text.repeat(Math.trunc(times)),
      (_, times) => !(times >= 0 && times < 1000),
    ),
    TEXT: fn(['value', 'text'], shownAs),

    // At the end, so that a function that already stands in one of them doesn't compile above.
    ...BASICS,
    ...LOOKUPS,
    ...DAYS,
    ...LIBRARY,
  }),
);
