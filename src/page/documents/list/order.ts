/** Keeps tens of thousands of documents in order, without ever holding up the window. */
import { AT_ONCE, eachInSteps, takeRests } from '../../../shared/rests.ts';
import type { Sort } from '../listing.ts';
import type { Entry } from './entry.ts';

type Compare<T> = (a: T, b: T) => number;

/** The collation of the interface language, with neither accents nor letter case; "2" comes before "10". */
export const collation = (locale: string): Compare<string> =>
  new Intl.Collator(locale, { sensitivity: 'base', numeric: true }).compare;

/** Names rise in both directions where they only part equal dates, sizes or folders. */
export function comparison(
  { sort, direction }: { sort: Sort; direction: 1 | -1 },
  byText: Compare<string>,
): Compare<Entry> {
  const byPlace: Compare<Entry> = (a, b) => a.at - b.at;
  const byName: Compare<Entry> = (a, b) => byText(a.file.name, b.file.name) || byPlace(a, b);
  return {
    name: (a: Entry, b: Entry) => direction * byText(a.file.name, b.file.name) || byPlace(a, b),
    date: (a: Entry, b: Entry) => direction * (a.file.mtimeMs - b.file.mtimeMs) || byName(a, b),
    size: (a: Entry, b: Entry) => direction * (a.file.size - b.file.size) || byName(a, b),
    folder: (a: Entry, b: Entry) =>
      (a.file.dir === b.file.dir ? 0 : direction * byText(a.file.dir, b.file.dir)) || byName(a, b),
  }[sort];
}

/** More than the library lists. */
const PLACES = 2 ** 21;
const MOST = 2 ** 31;

/**
 * Brings documents roughly into the order of their dates or sizes, which leaves little to compare: the browser sorts bare
 * numbers in a moment. Each number tells a date in seconds, or a size, and behind it the place of its document.
 */
export async function roughly(
  entries: readonly Entry[],
  { sort, direction }: { sort: Sort; direction: 1 | -1 },
): Promise<readonly Entry[]> {
  if (sort !== 'date' && sort !== 'size') return entries;
  const numbers = new Float64Array(entries.length);
  let place = 0;
  await eachInSteps(entries, ({ file }) => {
    const value = sort === 'date' ? file.mtimeMs / 1000 : file.size;
    const whole = Math.floor(Math.max(0, Math.min(MOST, value)));
    numbers[place] = direction * whole * PLACES + place++;
  });
  return Array.from(numbers.sort(), number => entries[((number % PLACES) + PLACES) % PLACES]!);
}

const MOMENT_MS = 2;

/**
 * The browser sorts faster than anything written here, but can't be interrupted: it gets as much at a time as it has
 * shown to sort in a moment.
 */
export async function sortInSteps<T>(items: readonly T[], compare: Compare<T>): Promise<T[]> {
  const rest = takeRests();
  let runs: T[][] = [];
  let length = AT_ONCE;
  for (let from = 0; from < items.length; ) {
    const start = performance.now();
    runs.push(items.slice(from, from + length).sort(compare));
    from += length;
    if (performance.now() - start < MOMENT_MS) length *= 2;
    if (rest.isDue()) await rest();
  }
  while (runs.length > 1) {
    const longer: T[][] = [];
    for (let i = 0; i < runs.length; i += 2)
      longer.push(runs[i + 1] ? await merge(runs[i]!, runs[i + 1]!, compare) : runs[i]!);
    runs = longer;
  }
  return runs[0] ?? [];
}

/** Makes one sorted list of two; of equal items those of the first come first. */
export async function merge<T>(first: readonly T[], second: readonly T[], compare: Compare<T>): Promise<T[]> {
  const rest = takeRests();
  if (!first.length || !second.length || compare(first.at(-1)!, second[0]!) <= 0) return first.concat(second);
  const all: T[] = [];
  let [i, k] = [0, 0];
  const isLeft = () => i < first.length && k < second.length;
  function takeSome() {
    for (let count = 0; count < AT_ONCE && isLeft(); count++)
      all.push(compare(first[i]!, second[k]!) <= 0 ? first[i++]! : second[k++]!);
  }
  while (isLeft()) {
    takeSome();
    if (rest.isDue()) await rest();
  }
  while (i < first.length) all.push(first[i++]!);
  while (k < second.length) all.push(second[k++]!);
  return all;
}
