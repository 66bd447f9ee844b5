/** The lists of an old Word file, whose numbers stand nowhere in its text. */
import {
  type ListDefinitions,
  type ListLevel,
  PLAIN_FIGURES,
} from '../../../../shared/office/list-numbers.ts';
import { translationOf } from './fonts.ts';
import { characterProperties, type Streams } from './properties.ts';

const LIST_BYTES = 28;
const LEVEL_BYTES = 28;
const LEVELS = 9;
const USED_LIST_BYTES = 16;
/** A hostile file could have a long text counted a hundred thousand times. */
const MOST_TEXT = 100;
/** Word's second bullet is the letter o, which looks like this in its own font. */
const RING = '◦';

export interface Fonts {
  names: string[];
  /** Of most text, and of the numbers that have none of their own. */
  usual: number;
}

/** By Word's own numbers; what is missing is counted in figures. */
const FORMATS: Record<number, string> = {
  0: 'decimal',
  1: 'upperRoman',
  2: 'lowerRoman',
  3: 'upperLetter',
  4: 'lowerLetter',
  5: 'ordinal',
  10: 'ideographDigital',
  11: 'japaneseCounting',
  14: 'decimalFullWidth',
  18: 'decimalEnclosedCircle',
  19: 'decimalFullWidth',
  22: 'decimalZero',
  23: 'bullet',
  33: 'taiwaneseCounting',
  35: 'taiwaneseCountingThousand',
  37: 'chineseCounting',
  39: 'chineseCountingThousand',
  44: 'koreanDigital2',
  45: 'hebrew1',
  46: 'arabicAlpha',
  47: 'hebrew2',
  48: 'arabicAbjad',
  51: 'hindiNumbers',
  53: 'thaiLetters',
  54: 'thaiNumbers',
  58: 'russianLower',
  59: 'russianUpper',
  255: 'none',
};

/** As `ListCounter` takes them. The text refers to a list by its place among the used ones, from 1 on. */
export function readLists(streams: Streams, fonts: Fonts): ListDefinitions {
  const { lists, usedLists } = streams.layout;
  if (!lists || !usedLists) return { abstractNumberings: [], numberings: [] };
  return {
    abstractNumberings: readDefinitions(tableFrom(streams, lists), streams, fonts),
    numberings: readUsedLists(tableFrom(streams, usedLists), streams, fonts),
  };
}

/** The levels stand behind the table, beyond its own length. */
const tableFrom = ({ main, tables }: Streams, place: number): Buffer =>
  main.readUInt32LE(place + 4) ? tables.subarray(main.readUInt32LE(place)) : Buffer.alloc(4);

function readDefinitions(table: Buffer, streams: Streams, fonts: Fonts) {
  const count = table.readUInt16LE(0);
  let at = 2 + count * LIST_BYTES;
  return Array.from({ length: count }, (_, index) => {
    const list = 2 + index * LIST_BYTES;
    const isSimple = (table[list + 26]! & 1) !== 0;
    const levels = Array.from({ length: isSimple ? 1 : LEVELS }, (_, level) => {
      const found = readLevel(table.subarray(at), level, streams, fonts);
      at += found.size;
      return found.level;
    });
    return { id: String(table.readInt32LE(list)), levels };
  });
}

/** A used list may begin anew, or have levels of its own. */
function readUsedLists(table: Buffer, streams: Streams, fonts: Fonts) {
  const count = table.readUInt32LE(0);
  let at = 4 + count * USED_LIST_BYTES;
  const found: ListDefinitions['numberings'] = [];
  for (let index = 0; index < count; index++) {
    const list = 4 + index * USED_LIST_BYTES;
    const overrides: (typeof found)[number]['overrides'] = [];
    at += 4;
    for (let left = table[list + 12]!; left; left--) {
      const flags = table[at + 4]!;
      const override: (typeof overrides)[number] = { level: flags & 15 };
      if (flags & 16) override.start = table.readInt32LE(at);
      at += 8;
      if (flags & 32) {
        const { level, size } = readLevel(table.subarray(at), flags & 15, streams, fonts);
        override.numberingLevel = level;
        if (flags & 16) override.start = Number(level.start);
        at += size;
      }
      overrides.push(override);
    }
    found.push({ id: String(index + 1), abstractId: String(table.readInt32LE(list)), overrides });
  }
  return found;
}

function readLevel(bytes: Buffer, level: number, { layout }: Streams, fonts: Fonts) {
  const format = FORMATS[bytes[4]!];
  const flags = bytes[5]!;
  const characters = LEVEL_BYTES + bytes[25]!;
  const text = characters + bytes[24]!;
  const size = text + 2 + bytes.readUInt16LE(text) * 2;
  const { font } = characterProperties(bytes.subarray(characters, text), layout.modifiers);
  const written = bytes.toString('utf16le', text + 2, Math.min(size, text + 2 + MOST_TEXT * 2));
  const translate = translationOf(fonts.names[font ?? fonts.usual] ?? '');
  // Characters from 0 on stand for the numbers of the levels.
  let shown = translate ? written.replace(/[^\0-\b]+/g, translate) : written;
  if (format === 'bullet') shown = shown === 'o' ? RING : shown.replace(/[\uf000-\uf0ff]/g, '•');
  const found: ListLevel = {
    level,
    start: bytes.readInt32LE(0),
    text: (flags & 4 ? PLAIN_FIGURES : '') + shown.replace(/[\0-\b]/g, code => `%${code.charCodeAt(0) + 1}`),
  };
  if (format) found.format = format;
  if (flags & 8) found.restart = 0;
  return { level: found, size };
}
