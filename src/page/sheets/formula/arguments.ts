/** What functions take, and how their arguments are read. */
import type { Language } from '../../../shared/office/number-signs.ts';
import { asKept } from '../numbers/rounded.ts';
import type { Context, Value } from './evaluate.ts';
import { fitting, hasExponent, isNumeric, isSureDay, refuse, withText } from './exact.ts';
import type { Ast } from './parse.ts';
import { RangeValue } from './sheet-values.ts';
import { CellError, isYes, type Scalar, toNumber, toText, UNSURE } from './values.ts';

/** The kinds of arguments, and as what a function gets them. */
export interface Kinds {
  number: number;
  /** A number that all programs take for the same day. */
  day: number;
  text: string;
  yes: boolean;
  /** One value of any kind. */
  value: Scalar;
  /** The same, where errors are values like any other. */
  any: Scalar;
  /** Calculated only when the function asks for it. */
  later: () => Scalar;
  /** Ranges and single values, of which numbers count. */
  numbers: Value;
  /** Of which yes and no count. */
  answers: Value;
  /** As they are, errors too. */
  list: Value;
  /** A range, and nothing else. */
  cells: RangeValue;
  /** Also what operators and functions make of each value of ranges. */
  each: Value;
  /** The same, and nothing else than a range. Errors are values like any other. */
  values: RangeValue;
}
export type Kind = keyof Kinds;
type Taken = Kind | `${Kind}?`;
type Given<T> = T extends Kind
  ? Kinds[T]
  : T extends `${infer K extends Kind}?`
    ? Kinds[K] | undefined
    : never;
type Arguments<T extends readonly Taken[]> = { [I in keyof T]: Given<T[I]> };

export interface Fn {
  takes: readonly Kind[];
  /** How many of them, from the end, may follow once more, and how often. */
  repeats: number;
  least: number;
  calculate(args: unknown[], context: Context): Scalar;
  /** Whether other programs may find something else. Conditions don't ask. */
  differs?(args: unknown[]): boolean;
  /** Whether it reads other cells than its arguments name. */
  readsMore?(args: readonly (Ast | null)[]): boolean;
}
export type Functions = ReadonlyMap<string, Fn>;

/** A function with so many arguments; those that may be missing are marked by "?". */
export function fn<const T extends readonly Taken[]>(
  takes: T,
  calculate: (...args: [...Arguments<T>, Context]) => Scalar,
  differs?: (...args: Arguments<T>) => boolean,
): Fn {
  const optional = takes.findIndex(kind => kind.endsWith('?'));
  return {
    takes: takes.map(kind => kind.replace('?', '') as Kind),
    repeats: 0,
    least: optional < 0 ? takes.length : optional,
    calculate(args, context) {
      const all = takes.map((_, i) => args[i]) as unknown as Arguments<T>;
      return calculate(...all, context);
    },
    differs: differs && (args => differs(...(args as unknown as Arguments<T>))),
  };
}

/** A function whose last arguments may follow again and again. */
export const repeating = (
  takes: readonly Kind[],
  repeats: number,
  calculate: Fn['calculate'],
  differs?: Fn['differs'],
): Fn => ({ takes, repeats, least: takes.length, calculate, differs });

/** A function that takes any number of arguments of one kind. */
export const many = <K extends Kind>(
  kind: K,
  calculate: (args: Kinds[K][], context: Context) => Scalar,
  differs?: (args: Kinds[K][]) => boolean,
): Fn => ({
  ...repeating([kind], 1, calculate as Fn['calculate'], differs as Fn['differs']),
  least: 0,
});

export const kindAt = ({ takes, repeats }: Fn, index: number): Kind | undefined =>
  takes[
    index < takes.length || !repeats ? index : takes.length - repeats + ((index - takes.length) % repeats)
  ];
export const takesSoMany = ({ takes, repeats, least }: Fn, count: number): boolean =>
  count >= least && (count <= takes.length || (repeats > 0 && (count - takes.length) % repeats === 0));

export const unwrap = (value: Value): Scalar => (value instanceof RangeValue ? value.at(0) : value);

type Read = { [K in Kind]: (value: Value, language?: Language) => unknown };
/** A function that calculates the argument. */
const asItIs = (value: unknown) => value;
export const asRange = (value: Value): RangeValue =>
  value instanceof RangeValue ? value : new RangeValue([[value]], 1);

/** Conditions make the best of any value. */
const loosely: Read = {
  number: value => toNumber(unwrap(value)),
  day: value => toNumber(unwrap(value)),
  text: value => toText(unwrap(value)),
  yes: value => isYes(unwrap(value)),
  value: unwrap,
  any: unwrap,
  later: asItIs,
  numbers: asItIs,
  answers: asItIs,
  list: asItIs,
  cells: asRange,
  each: asItIs,
  values: asRange,
};

const onlyRange = (value: Value) => (value instanceof RangeValue ? value : refuse());
const single = (value: Value): Scalar => (value instanceof RangeValue ? refuse() : value);
/** An error is the result of whatever reads it. */
function sound(value: Scalar): Exclude<Scalar, CellError> {
  if (value instanceof CellError) throw value;
  return value;
}
function numberIn(value: Value, language?: Language): number {
  const item = sound(single(value));
  if (typeof item === 'string' && !isNumeric(item, language)) throw withText(item);
  // Yes is 1 in some programs, and nothing or a word in others.
  return typeof item === 'boolean' ? refuse() : asKept(toNumber(item, language));
}
/** Each value of a range has to pass; a single one must be of the kind itself. */
function checked(
  value: Value,
  isFine: (value: Scalar, range?: RangeValue) => boolean,
  allowed?: CellError,
): Value {
  const range = value instanceof RangeValue ? value : undefined;
  const check = (item: Scalar) => item === allowed || isFine(sound(item), range) || refuse();
  if (range) range.each(check);
  else check(value as Scalar);
  return value;
}

const hasUnsure = (range: RangeValue) => range.behind === UNSURE || [...range].includes(UNSURE);

/** Results that stand in cells are read as all programs read them, or not at all. */
const exactly: Read = {
  number: numberIn,
  day(value, language) {
    if (single(value) === null) throw UNSURE;
    const day = numberIn(value, language);
    return isSureDay(day) ? day : refuse();
  },
  text(value, language) {
    const item = sound(single(value));
    const text = typeof item === 'boolean' || hasExponent(item) ? refuse() : toText(item, language);
    return /[\u{10000}-\u{10ffff}]/u.test(text) ? refuse() : text; // such a sign counts once or twice
  },
  yes(value) {
    const item = sound(single(value));
    return typeof item === 'string' ? refuse() : isYes(item);
  },
  value: value => sound(single(value)),
  any: value => (single(value) === UNSURE ? refuse() : value),
  later: asItIs,
  // To a text that says a number, and to yes and no, some programs ask where they stand.
  numbers: value =>
    checked(value, (item, range) =>
      typeof item === 'boolean'
        ? !item && !!range && !range.place.sheet
        : !!range || typeof item !== 'string',
    ),
  answers: value => checked(value, (item, range) => typeof item !== 'string' && (!!range || item !== null)),
  list: value => (value instanceof RangeValue && !value.place.sheet && hasUnsure(value) ? refuse() : value),
  cells: onlyRange,
  each: value => checked(value, item => item !== true, UNSURE),
  values: onlyRange,
};

/** What a function gives for these values. */
export function apply(fn: Fn, values: readonly unknown[], context: Context): Scalar {
  const read = context.isExact ? exactly : loosely;
  try {
    const args = values.map((value, i) => read[kindAt(fn, i)!](value as Value, context.language));
    return context.isExact && fn.differs?.(args) ? refuse() : fitting(fn.calculate(args, context), context);
  } catch (error) {
    if (error instanceof CellError) return error;
    throw error;
  }
}
