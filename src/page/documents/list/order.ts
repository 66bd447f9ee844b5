/** Keeps tens of thousands of documents in order, without ever holding up the window. */
import type { FmFile } from '../../../shared/bridge/library.ts';
import { performance, yieldNow } from '../../../shared/web.ts';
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
  const keys: Record<Sort, Compare<FmFile>> = {
    name: (a, b) => byText(a.name, b.name),
    date: (a, b) => a.mtimeMs - b.mtimeMs,
    size: (a, b) => a.size - b.size,
    folder: (a, b) => (a.dir === b.dir ? 0 : byText(a.dir, b.dir)),
  };
  const byKey = keys[sort];
  return (a, b) =>
    direction * byKey(a.file, b.file) ||
    (sort === 'name' ? 0 : byText(a.file.name, b.file.name)) ||
    a.at - b.at;
}

const WORK_MS = 8;
/** So few documents are dealt with in a moment; after as many it's time to look at the clock. */
export const AT_ONCE = 512;

/** Lets the window go on whenever lengthy work has taken its share: `if (rest.isDue()) await rest()`. */
export function takeRests() {
  let since = performance.now();
  const rest = async () => {
    await yieldNow();
    since = performance.now();
  };
  return Object.assign(rest, { isDue: () => performance.now() - since > WORK_MS });
}
type Rest = ReturnType<typeof takeRests>;

export async function sortInSteps<T>(items: readonly T[], compare: Compare<T>): Promise<T[]> {
  const rest = takeRests();
  let runs: T[][] = [];
  for (let from = 0; from < items.length; from += AT_ONCE) {
    runs.push(items.slice(from, from + AT_ONCE).sort(compare));
    if (rest.isDue()) await rest();
  }
  while (runs.length > 1) {
    const longer: T[][] = [];
    for (let i = 0; i < runs.length; i += 2)
      longer.push(runs[i + 1] ? await merge(runs[i]!, runs[i + 1]!, compare, rest) : runs[i]!);
    runs = longer;
  }
  return runs[0] ?? [];
}

/** Makes one sorted list of two; of equal items those of the first come first. */
export async function merge<T>(
  first: readonly T[],
  second: readonly T[],
  compare: Compare<T>,
  rest: Rest = takeRests(),
): Promise<T[]> {
  const all: T[] = [];
  let [i, k] = [0, 0];
  while (i < first.length && k < second.length) {
    all.push(compare(first[i]!, second[k]!) <= 0 ? first[i++]! : second[k++]!);
    if (all.length % AT_ONCE === 0 && rest.isDue()) await rest();
  }
  while (i < first.length) all.push(first[i++]!);
  while (k < second.length) all.push(second[k++]!);
  return all;
}
