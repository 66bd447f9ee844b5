/** What an old Word file says about the look of its text, as far as the text depends on it. */
import { firstWhere } from '../../../../shared/sorted.ts';
import { type Layout, type Modifiers, SINCE_97 } from './layout.ts';

const PAGE = 512;

/** Stands from one place up to another in the file's main stream. */
export interface Run {
  from: number;
  to: number;
}
export interface ListPlace {
  /** Missing where it is as the paragraph's style has it; no list is 0. */
  list?: number;
  level?: number;
}
export interface ParagraphRun extends Run, ListPlace {
  style: number;
  isInTable: boolean;
  isRowEnd: boolean;
  /** Of a table within a cell. */
  isInnerRowEnd: boolean;
}
export interface CharacterRun extends Run {
  isDeleted: boolean;
  /** These are missing where the character is as its style has it. */
  style?: number;
  font?: number;
  /** A sign of another font that stands in place of the character. */
  symbol?: { font: number; code: number };
}

/** The file's main stream, the one that holds its tables, and one for pictures and what was too long for the others. */
export interface Streams {
  main: Buffer;
  tables: Buffer;
  data?: () => Buffer | null;
  layout: Layout;
}

/** A table that the header names. What it claims beyond the stream's end isn't there. */
export function tableAt({ main, tables }: Streams, place: number): Buffer {
  const from = main.readUInt32LE(place);
  return tables.subarray(from, from + main.readUInt32LE(place + 4));
}

export function paragraphRuns(streams: Streams): ParagraphRun[] {
  let data: Buffer | undefined;
  let left = 0;
  const longOnes = (place: number): Buffer => {
    if (!data) {
      data = streams.data?.() ?? NONE;
      left = data.length; // for all rows together: a hostile file lets each begin at another byte
    }
    if (place + 2 > data.length || left <= 0) return NONE;
    const found = data.subarray(place + 2, place + 2 + data.readUInt16LE(place));
    left -= found.length;
    return found;
  };
  return inOrder(
    runsOfPages(streams, streams.layout.paragraphs, streams.layout.paragraphEntry, (page, at) => {
      // Half the length stands in front; newer files have a zero before it, or count one byte too many.
      const isNew = streams.layout === SINCE_97;
      const isLong = isNew && page[at] === 0;
      const start = isLong ? at + 2 : at + 1;
      const length = page[start - 1]! * 2 - (isNew && !isLong ? 1 : 0);
      return paragraphProperties(page.subarray(start, start + length), streams.layout.modifiers, longOnes);
    }),
  );
}

export const characterRuns = (streams: Streams): CharacterRun[] =>
  inOrder(
    runsOfPages(streams, streams.layout.characters, 1, (page, at) =>
      characterProperties(page.subarray(at + 1, at + 1 + page[at]!), streams.layout.modifiers),
    ),
  );

/**
 * Goes through the pages that a table of the header lists. Each has the places where its runs begin and end, for each an
 * entry that begins with where its properties stand, and in its last byte the number of runs.
 */
function runsOfPages<T extends object>(
  streams: Streams,
  table: number,
  entrySize: number,
  read: (page: Buffer, at: number) => T,
): (T & Run)[] {
  const { main, layout } = streams;
  const list = tableAt(streams, table);
  const count = Math.floor((list.length - 4) / (4 + layout.pageNumber));
  const found: (T & Run)[] = [];
  const seen = new Set<number>(); // a hostile file lists one page a million times
  for (let index = 0; index < count; index++) {
    const number = list.readUIntLE((count + 1) * 4 + index * layout.pageNumber, layout.pageNumber);
    const page = main.subarray(number * PAGE, (number + 1) * PAGE);
    if (page.length < PAGE || seen.has(number)) continue;
    seen.add(number);
    const runs = page[PAGE - 1]!;
    for (let run = 0; run < runs && (run + 2) * 4 < PAGE; run++) {
      const from = page.readUInt32LE(run * 4);
      const to = page.readUInt32LE(run * 4 + 4);
      const at = page[(runs + 1) * 4 + run * entrySize]! * 2;
      if (from < to) found.push({ from, to, ...(at ? read(page, at) : read(NONE, 0)) });
    }
  }
  return found;
}
/** Properties of no length. */
const NONE = Buffer.alloc(2);

/** So that a place can be looked up. Where damaged runs overlap, the earlier one holds. */
function inOrder<R extends Run>(runs: R[]): R[] {
  runs.sort((a, b) => a.from - b.from);
  let end = 0;
  return runs.filter(run => {
    run.from = Math.max(run.from, end);
    if (run.from >= run.to) return false;
    end = run.to;
    return true;
  });
}

/** The runs that overlap a stretch of the file, in their order. */
export function* runsWithin<R extends Run>(runs: R[], from: number, to: number): Generator<R> {
  const first = firstWhere(runs.length, index => runs[index]!.to > from);
  for (let index = first; index < runs.length && runs[index]!.from < to; index++) yield runs[index]!;
}

/** Each modifier's number, with the place of its operand. */
function* modifiersOf(properties: Buffer, modifiers: Modifiers): Generator<[modifier: number, at: number]> {
  const { width, tableDefinitions } = modifiers;
  for (let at = 0; at + width < properties.length; ) {
    const modifier = properties.readUIntLE(at, width);
    at += width;
    yield [modifier, at];
    const length = modifiers.length(modifier);
    if (length !== undefined) at += length;
    else if (!tableDefinitions.includes(modifier)) at += properties[at]! + 1;
    else at += at + 2 > properties.length ? 1 : properties.readUInt16LE(at) + 1;
  }
}

export function paragraphProperties(
  properties: Buffer,
  modifiers: Modifiers,
  longOnes: (place: number) => Buffer = () => NONE,
): Omit<ParagraphRun, keyof Run> {
  const found: Omit<ParagraphRun, keyof Run> = {
    style: 0,
    isInTable: false,
    isRowEnd: false,
    isInnerRowEnd: false,
  };
  if (properties.length < 2) return found;
  found.style = properties.readUInt16LE(0);
  const apply = (changes: Buffer, isLong = false) => {
    for (const [modifier, at] of modifiersOf(changes, modifiers)) {
      const isOn = changes[at] === 1;
      if (modifier === modifiers.isInTable) found.isInTable ||= isOn;
      else if (modifier === modifiers.isRowEnd) found.isRowEnd ||= isOn;
      else if (modifier === modifiers.isInnerRowEnd) found.isInnerRowEnd ||= isOn;
      else if (modifier === modifiers.list && at + 2 <= changes.length) found.list = changes.readUInt16LE(at);
      else if (modifier === modifiers.listLevel) found.level = changes[at];
      else if (modifier === modifiers.tableDepth && at + 4 <= changes.length)
        found.isInTable ||= changes.readInt32LE(at) > 0;
      else if (modifiers.elsewhere?.includes(modifier) && !isLong && at + 4 <= changes.length)
        apply(longOnes(changes.readUInt32LE(at)), true);
    }
  };
  apply(properties.subarray(2));
  return found;
}

export function characterProperties(properties: Buffer, modifiers: Modifiers): Omit<CharacterRun, keyof Run> {
  const found: Omit<CharacterRun, keyof Run> = { isDeleted: false };
  for (const [modifier, at] of modifiersOf(properties, modifiers)) {
    const number = at + 2 <= properties.length ? properties.readUInt16LE(at) : undefined;
    if (modifier === modifiers.isDeleted) found.isDeleted = properties[at] === 1;
    else if (modifier === modifiers.characterStyle) found.style = number;
    else if (modifiers.fonts.includes(modifier)) found.font = number;
    else if (modifier === modifiers.symbol && at + 4 <= properties.length)
      found.symbol = { font: number!, code: properties.readUInt16LE(at + 2) };
  }
  return found;
}
