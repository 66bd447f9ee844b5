/** Where the two generations of old Word files keep what, and how they write it. */
export interface Layout {
  /** Places in the header. All but the first name a table by its place and length. */
  storyLengths: number;
  pieces: number;
  styles: number;
  headers: number;
  characters: number;
  paragraphs: number;
  fonts: number;
  /** What the lists look like, which of them the text uses, and where notes are referred to. */
  lists?: number;
  usedLists?: number;
  endnotes?: number;
  /** Bytes of a property page's number. */
  pageNumber: 2 | 4;
  /** Bytes that a property page has for each paragraph in front of its properties. */
  paragraphEntry: 7 | 13;
  modifiers: Modifiers;
}

/** The changes that make up the look of a paragraph or character. Only those that matter to the text have a name. */
export interface Modifiers {
  isInTable: number;
  tableDepth?: number;
  isRowEnd: number;
  isInnerRowEnd?: number;
  list?: number;
  listLevel?: number;
  isDeleted: number;
  characterStyle: number;
  /** The last one is for letters beyond ASCII. */
  fonts: number[];
  /** A sign of another font, which stands in place of the character in the text. */
  symbol?: number;
  /** Bytes of the number itself. */
  width: 1 | 2;
  /** Of what follows the number; nothing where a count stands in front of it. */
  length(modifier: number): number | undefined;
  /** Their count takes two bytes. */
  tableDefinitions: number[];
  /** Those of a wide table row stand in a stream of their own, at the place that follows. */
  elsewhere?: number[];
}

export const SINCE_97: Layout = {
  storyLengths: 0x4c,
  styles: 0xa2,
  headers: 0xf2,
  characters: 0xfa,
  paragraphs: 0x102,
  fonts: 0x112,
  pieces: 0x1a2,
  endnotes: 0x20a,
  lists: 0x2e2,
  usedLists: 0x2ea,
  pageNumber: 4,
  paragraphEntry: 13,
  modifiers: {
    isInTable: 0x2416,
    tableDepth: 0x6649,
    isRowEnd: 0x2417,
    isInnerRowEnd: 0x244c,
    list: 0x460b,
    listLevel: 0x260a,
    isDeleted: 0x0800,
    characterStyle: 0x4a30,
    fonts: [0x4a4f, 0x4a51],
    symbol: 0x6a09,
    width: 2,
    length: modifier => [1, 1, 2, 4, 2, 2, undefined, 3][modifier >> 13],
    tableDefinitions: [0xd606, 0xd608],
    elsewhere: [0x6645, 0x6646],
  },
};

/** Ten modifiers a line; a star where a count stands in front. */
const LENGTHS_BEFORE_97 = [
  '002*111111',
  '11*11*2222',
  '422*112221',
  '2222222122',
  '2222122222',
  '11********',
  '*****111*2',
  '4123*1****',
  '2**0*11111',
  '1112132212',
  '121*1**2*2',
  '2******11*',
].join('');

/** Word 6 and 95. All tables stand in the same stream as the text, which has one byte for a character. */
export const BEFORE_97: Layout = {
  storyLengths: 0x34,
  styles: 0x60,
  headers: 0xb0,
  characters: 0xb8,
  paragraphs: 0xc0,
  fonts: 0xd0,
  pieces: 0x160,
  pageNumber: 2,
  paragraphEntry: 7,
  modifiers: {
    isInTable: 24,
    isRowEnd: 25,
    isDeleted: 65,
    characterStyle: 80,
    fonts: [93],
    width: 1,
    length(modifier) {
      const length = Number(LENGTHS_BEFORE_97[modifier]);
      return Number.isNaN(length) ? undefined : length;
    },
    tableDefinitions: [187, 190],
  },
};
