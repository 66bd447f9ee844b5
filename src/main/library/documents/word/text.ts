/** The running text of an old Word file, put together from the pieces that it is stored in. */
import { CELL, CELL_PARA, HEAD_BASE, isMarker } from './body.ts';
import { readFonts, signOf, translationOf } from './fonts.ts';
import { SINCE_97 } from './layout.ts';
import type { Fonts } from './lists.ts';
import {
  type CharacterRun,
  characterRuns,
  type ParagraphRun,
  paragraphRuns,
  type Run,
  runsWithin,
  type Streams,
  tableAt,
} from './properties.ts';
import { NO_STYLES, readStyles, type Styles } from './styles.ts';

/** A stretch of text as it lies in the file's main stream. */
interface Piece extends Run {
  /** Bytes of a character. */
  width: 1 | 2;
  /** Its first character's place in the whole text. */
  start: number;
}

/** What the file says about the look of its text. */
interface Looks {
  paragraphs: ParagraphRun[];
  characters: CharacterRun[];
  fonts: string[];
  styles: Styles;
}

/** A paragraph that has a number, or another sign, in front of it. */
interface ListItem {
  start: number;
  /** The place of its paragraph mark. */
  end: number;
  list: number;
  level: number;
}
export interface DocumentText {
  /**
   * All of the document's stories in a row. What isn't to be read is zero, so that each character keeps its place, and
   * the ends of cells, paragraphs and headings are marked for `parseDocBody`.
   */
  codes: Uint16Array;
  items: ListItem[];
  fonts: Fonts;
}

const LINE_FEED = 0x0a;
const PARAGRAPH_END = 0x0d;
const CELL_END = 0x07;
/** Ends a page, or a section and its last paragraph. */
const BREAK = 0x0c;
/** What is left when all looks are known. The last two are hyphens: unbreakable, and only for the end of a line. */
const READ_AS = new Map([
  [PARAGRAPH_END, LINE_FEED],
  [CELL_END, CELL],
  [0x1e, 0x2011],
  [0x1f, 0xad],
]);

/** What one byte stands for from 0x80 on; below and above they are as in Unicode. */
const WESTERN = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ';
const CODES = Uint16Array.from({ length: 256 }, (_, byte) => WESTERN.charCodeAt(byte - 0x80) || byte);

export function readText(streams: Streams): DocumentText {
  const pieces = readPieces(streams);
  const last = pieces.at(-1);
  const text = new Uint16Array(last ? last.start + lengthOf(last) : 0);
  for (const piece of pieces) copyPiece(streams.main, piece, text);
  // The text is there also where the description of its looks is damaged.
  const looks: Looks = {
    paragraphs: unlessDamaged(() => paragraphRuns(streams), []),
    characters: unlessDamaged(() => characterRuns(streams), []),
    fonts: unlessDamaged(() => readFonts(streams), []),
    styles: unlessDamaged(() => readStyles(streams), NO_STYLES),
  };
  const translations = looks.fonts.map(translationOf);
  const items: ListItem[] = [];
  let start = 0;
  for (const piece of pieces) {
    if (translations.some(translate => translate)) translateFonts(piece, text, looks, translations);
    replaceCharacters(piece, text, looks);
    markParagraphs(piece, text, looks, (end, run) => {
      const place = listPlace(run, looks.styles);
      if (place) items.push({ start, end, ...place });
      start = end + 1;
    });
  }
  for (let at = 0; at < text.length; at++)
    if (text[at]! < 0x20) text[at] = READ_AS.get(text[at]!) ?? text[at]!;
  const usual = looks.styles.look(0, 'font') ?? looks.styles.font;
  return { codes: text, items, fonts: { names: looks.fonts, usual } };
}

/** Higher numbers stand for lists that show nothing. */
const MOST_LISTS = 0x7fe;

function listPlace(run: ParagraphRun, styles: Styles): Pick<ListItem, 'list' | 'level'> | undefined {
  const list = run.list ?? styles.look(run.style, 'list');
  if (!list || list > MOST_LISTS || run.isRowEnd || run.isInnerRowEnd) return;
  return { list, level: run.level ?? styles.look(run.style, 'level') ?? 0 };
}

export function unlessDamaged<T>(read: () => T, otherwise: T): T {
  try {
    return read();
  } catch {
    return otherwise;
  }
}

export const textOf = (codes: Uint16Array): string =>
  Buffer.from(codes.buffer, codes.byteOffset, codes.byteLength).toString('utf16le');

const lengthOf = ({ from, to, width }: Piece) => Math.floor((to - from) / width);

function readPieces(streams: Streams): Piece[] {
  const { main, layout } = streams;
  const list = pieceTable(tableAt(streams, layout.pieces));
  if (!list) {
    // Before 97 most files have their text in one piece.
    if (layout === SINCE_97) throw new Error('the text has no table of its pieces');
    return [
      {
        from: main.readUInt32LE(0x18),
        to: Math.min(main.readUInt32LE(0x1c), main.length),
        width: 1,
        start: 0,
      },
    ];
  }
  const count = Math.floor((list.length - 4) / 12);
  const pieces: Piece[] = [];
  let start = 0;
  for (let index = 0; index < count; index++) {
    const place = list.readUInt32LE((count + 1) * 4 + index * 8 + 2);
    const isNarrow = layout !== SINCE_97 || (place & 0x40000000) !== 0;
    const width = isNarrow ? 1 : 2;
    const from = layout === SINCE_97 && isNarrow ? (place & 0x3fffffff) / 2 : place;
    const length = list.readUInt32LE(index * 4 + 4) - list.readUInt32LE(index * 4);
    const piece: Piece = { from, to: from + length * width, width, start };
    // Text may be used twice, but a small file can't hold any amount of it.
    if (length < 0 || piece.to > main.length || start + length > 2 * main.length)
      throw new Error('a damaged table of the text');
    pieces.push(piece);
    start += length;
  }
  return pieces;
}

/** It stands behind changes that a quick save has noted. */
function pieceTable(notes: Buffer): Buffer | null {
  let at = 0;
  while (notes[at] === 1 && at + 3 <= notes.length) at += 3 + notes.readUInt16LE(at + 1);
  return notes[at] === 2 ? notes.subarray(at + 5, at + 5 + notes.readUInt32LE(at + 1)) : null;
}

function copyPiece(main: Buffer, piece: Piece, text: Uint16Array): void {
  const { from, start, width } = piece;
  const end = start + lengthOf(piece);
  if (width === 2) main.copy(new Uint8Array(text.buffer), start * 2, from, piece.to);
  else for (let at = start; at < end; at++) text[at] = CODES[main[from + at - start]!]!;
  for (let at = start; at < end; at++) if (isMarker(text[at]!)) text[at] = 0;
}

/** The places in the whole text of what a run and a piece have in common. */
function common(piece: Piece, run: Run): [start: number, end: number] {
  const placeOf = (byte: number) => piece.start + Math.ceil((byte - piece.from) / piece.width);
  return [placeOf(Math.max(run.from, piece.from)), placeOf(Math.min(run.to, piece.to))];
}

/** Takes out what was deleted while changes were recorded, and puts in the signs that were inserted by their number. */
function replaceCharacters(piece: Piece, text: Uint16Array, looks: Looks): void {
  for (const { isDeleted, symbol, ...run } of runsWithin(looks.characters, piece.from, piece.to)) {
    if (!isDeleted && !symbol) continue;
    const sign = symbol && signOf(looks.fonts[symbol.font] ?? '', symbol.code).charCodeAt(0);
    const [start, end] = common(piece, run);
    for (let at = start; at < end; at++)
      if (!isDeleted) text[at] = sign!;
      else if (text[at] !== CELL_END) text[at] = 0;
  }
}

function markParagraphs(
  piece: Piece,
  text: Uint16Array,
  looks: Looks,
  ended: (at: number, run: ParagraphRun) => void,
): void {
  for (const run of runsWithin(looks.paragraphs, piece.from, piece.to)) {
    const isHeading = run.style >= 1 && run.style <= 9;
    const mark = run.isInTable ? CELL_PARA : isHeading ? HEAD_BASE + run.style : LINE_FEED;
    const [start, end] = common(piece, run);
    for (let at = start; at < end; at++) {
      const code = text[at];
      if (code === PARAGRAPH_END) text[at] = run.isInnerRowEnd ? 0 : mark;
      else if (code === CELL_END) text[at] = run.isRowEnd ? LINE_FEED : CELL;
      else if (code === BREAK && at === end - 1 && run.to <= piece.to) text[at] = mark;
      else continue;
      ended(at, run);
    }
  }
}

/** Some fonts draw other letters or signs than the text says. What they show takes its place. */
function translateFonts(
  piece: Piece,
  text: Uint16Array,
  looks: Looks,
  translations: ReturnType<typeof translationOf>[],
): void {
  for (const paragraph of runsWithin(looks.paragraphs, piece.from, piece.to)) {
    const [from, to] = [Math.max(piece.from, paragraph.from), Math.min(piece.to, paragraph.to)];
    for (const run of runsWithin(looks.characters, from, to)) {
      const translate =
        translations[
          run.font ??
            looks.styles.look(run.style, 'font') ??
            looks.styles.look(paragraph.style, 'font') ??
            looks.styles.font
        ];
      if (!translate) continue;
      const [start, end] = common(piece, { from: Math.max(from, run.from), to: Math.min(to, run.to) });
      const shown = translate(textOf(text.subarray(start, end)));
      for (let at = start; at < end; at++) text[at] = shown.charCodeAt(at - start) || 0;
    }
  }
}
