/*
 * Walks the tags of a sheet and turns its rows and cells into places of a `CellListBuilder`, row
 * entries in `rowMeta` and the used area in `maxR` and `maxC`. The place in the sheet stays in
 * fields between calls, so `read` can go on where the last call stopped. `readFormat` has to run
 * before the rows, since it decides whether plain rows get an entry. For a cell, the attributes
 * come first, then its value and formula, and then one `add`. Texts and formulas are copied as
 * bytes and named by index, so nothing is parsed before a cell is looked at.
 */
import { unesc } from '../../../shared/office/xml-tree.ts';
import { TextDecoder } from '../../../shared/web.ts';
import { serialOf } from '../numbers/serial.ts';
import { CELL, type CellType, type RowEntry } from '../types.ts';
import type { CellListBuilder } from './cell-lists.ts';
import { LIM } from './limits.ts';
import { COLS, decodeRange, ROWS } from './references.ts';
import type { TagScanner } from './tag-scanner.ts';

const decoder = new TextDecoder();

type Kind = 'n' | 's' | 'str' | 'inlineStr' | 'b' | 'e' | 'd';
const KINDS: Kind[] = ['s', 'str', 'b', 'e', 'd', 'inlineStr'];

/** Reads the cells of a sheet, some at a time. A row must lie in the bytes as a whole. */
export class CellScanner {
  /**
   * Counted from 0, and −1 while nothing counts. A cell moves both when it has a value, an
   * unsolved formula or an `s` attribute; a row with a style other than 0 moves only `maxR`.
   */
  maxR = -1;
  maxC = -1;
  isTruncated = false;
  readonly rowMeta = new Map<number, RowEntry>();
  /**
   * Starts before the first row, since a row without `r` simply adds 1.
   */
  private row = -1;
  /** Where a cell without a reference lies. */
  private column = 0;
  /**
   * −1 when the cell names no style. That differs from `s="0"`, which makes even an empty cell
   * part of the used area.
   */
  private style = -1;
  private kind: Kind = 'n';
  private tags!: TagScanner;

  constructor(
    private readonly cells: CellListBuilder,
    /** How many texts the workbook shares. */
    private readonly shared: number,
    private readonly date1904: boolean,
  ) {}

  /** Takes about so many cells; false at the end of the bytes or of the sheet's cells. */
  read(tags: TagScanner, cells: number): boolean {
    this.tags = tags;
    const { cells: table } = this;
    // A cell adds at most one place to the table, so the count can't pass `LIM.cells`.
    const until = Math.min(table.count + cells, LIM.cells);
    // Empty rows and unknown tags take time too.
    for (let steps = cells * 4; steps > 0 && table.count < until; steps--) {
      if (!tags.next()) return false;
      if (tags.isEnd) {
        if (tags.is('sheetData')) return false;
      } else if (tags.is('c')) this.readCell();
      else if (tags.is('row') && !this.readRow()) return false;
    }
    this.isTruncated = table.count >= LIM.cells;
    return !this.isTruncated;
  }

  /** Where rows are hidden unless they are written, all of those have an entry. */
  private keepsRows = false;
  /**
   * With `zeroHeight` a written row gets at least an empty entry, which tells it apart from the
   * hidden rows that aren't written.
   */
  readFormat(tags: TagScanner) {
    this.tags = tags;
    while (tags.nextAttr()) if (tags.attrIs('zeroHeight')) this.keepsRows = this.valueAsFlag();
  }

  /** False when the row lies outside a sheet. */
  private readRow(): boolean {
    const { tags } = this;
    this.row++;
    this.column = 0;
    let entry: RowEntry | undefined = this.keepsRows ? {} : undefined;
    let style = 0;
    let isStyled = false;
    while (tags.nextAttr()) {
      // `r` counts from 1 and the fields from 0. It overrides the count made above, and later rows
      // without `r` go on from it.
      if (tags.attrIs('r')) this.row = Math.max(0, tags.valueAsInt() - 1);
      else if (tags.attrIs('s')) style = Math.max(0, tags.valueAsInt());
      else if (tags.attrIs('customFormat')) isStyled = this.valueAsFlag();
      else if (tags.attrIs('outlineLevel')) entry ??= {};
      else if (tags.attrIs('hidden')) {
        entry ??= {};
        if (this.valueAsFlag()) entry.hidden = true;
      } else if (tags.attrIs('ht')) {
        entry ??= {};
        // A height that can't be read gives NaN, which fails the comparison just as a negative one
        // does, so `ht` stays unset.
        const height = Number.parseFloat(this.textOf(tags.valueStart, tags.valueEnd));
        if (height >= 0) entry.ht = Math.min(height, LIM.rowHeight);
      }
    }
    if (this.row >= ROWS) return false;
    if (isStyled) {
      // `s` counts only together with `customFormat`. Style 0 is kept too, but it doesn't stretch
      // the used area.
      entry = { ...entry, s: style };
      if (style) this.maxR = Math.max(this.maxR, this.row);
    }
    // When a row is written twice, the later entry replaces the earlier one.
    if (entry) this.rowMeta.set(this.row, entry);
    return true;
  }
  private valueAsFlag = () => !['0', 'false', 'off'].some(no => this.tags.valueIs(no));

  private readCell() {
    const { tags } = this;
    // This may move `row` and `column`, so they are taken from the fields only afterwards.
    this.readCellAttributes();
    const { row, column, style } = this;
    const isInside = row < ROWS && column >= 0 && column < COLS;
    // The next cell without a reference lies here. `readFormula` runs after this step and
    // therefore subtracts 1 again.
    this.column = column + 1;
    let type: CellType = CELL.empty;
    let value = 0;
    let formula = -1;
    let hasValue = false;
    // A cell such as `<c r="A1"/>` has no end tag; looking for one would swallow the cells after
    // it.
    if (!tags.isSelf)
      while (tags.next() && !(tags.isEnd && tags.is('c'))) {
        if (!tags.isEnd && tags.is('v')) hasValue = true;
        if (tags.isEnd || tags.isSelf) {
          if (tags.isSelf && formula < 0 && isInside && tags.is('f')) formula = this.readFormula();
        } else if (tags.is('v')) {
          // The content lies between the end of this tag and the start of the end tag, where
          // `passTo` stops.
          const from = tags.end;
          this.passTo('v');
          if (type === CELL.empty) [type, value] = this.readValue(from, tags.start);
        } else if (tags.is('is')) {
          const from = tags.end;
          this.passTo('is');
          if (this.kind === 'inlineStr') [type, value] = this.ownText(from, tags.start);
        } else if (tags.is('f') && formula < 0 && isInside) formula = this.readFormula();
      }
    // Programs that leave a formula to others may write an empty value. Only a text can be one.
    const isSolved = type !== CELL.empty || (hasValue && this.kind === 'str');
    // NaN makes `add` mark the sheet as unsolved, and `CellTable` shows `NO_RESULT_YET` for it.
    if (formula >= 0 && !isSolved) [type, value] = [CELL.error, Number.NaN];
    // A cell outside the sheet is still read to its end tag, so that the scanner stands right for
    // the next one.
    if (!isInside) return;
    this.cells.add(row, column, type, value, Math.max(0, style), formula);
    if (type === CELL.empty && style < 0) return;
    if (row > this.maxR) this.maxR = row;
    if (column > this.maxC) this.maxC = column;
  }

  private readCellAttributes() {
    const { tags } = this;
    this.kind = 'n';
    this.style = -1;
    while (tags.nextAttr())
      if (tags.attrIs('r')) this.readReference();
      else if (tags.attrIs('s')) this.style = Math.max(0, tags.valueAsInt());
      else if (tags.attrIs('t')) this.kind = KINDS.find(kind => tags.valueIs(kind)) ?? 'n';
    if (this.row < 0) this.row = 0;
  }

  /**
   * "AB12" gives 1 × 26 + 2 = 28, so column 27, and row 11. Clearing bit 32 makes small letters
   * count like capitals. Without digits the row stays as it is.
   */
  private readReference() {
    const { bytes, valueEnd } = this.tags;
    let at = this.tags.valueStart;
    let column = 0;
    for (; at < valueEnd; at++) {
      const letter = (bytes[at]! & ~32) - 64;
      if (letter < 1 || letter > 26) break;
      column = column * 26 + letter;
    }
    let row = 0;
    for (; at < valueEnd; at++) row = row * 10 + bytes[at]! - 48;
    this.column = column - 1;
    if (row) this.row = row - 1;
  }

  /** Goes to the end tag. */
  private passTo(name: string) {
    while (this.tags.next() && !(this.tags.isEnd && this.tags.is(name)));
  }

  private readValue(from: number, to: number): [CellType, number] {
    const { bytes } = this.tags;
    if (from === to) return [CELL.empty, 0];
    switch (this.kind) {
      case 's': {
        const index = Math.trunc(readNumber(bytes, from, to));
        // An index that no shared text has, or NaN, leaves the cell empty.
        return index >= 0 && index < this.shared ? [CELL.text, index] : [CELL.empty, 0];
      }
      case 'b': {
        const text = this.textOf(from, to).trim();
        return [CELL.boolean, text === '1' || text === 'true' ? 1 : 0];
      }
      case 'e':
        return [CELL.error, this.ownText(from, to)[1]];
      case 'str':
      case 'inlineStr':
        return this.ownText(from, to);
      case 'd': {
        const serial = serialOf(timeOf(this.textOf(from, to)), this.date1904);
        // A date that can't be read is shown as it was written.
        return Number.isNaN(serial) ? this.ownText(from, to) : [CELL.number, serial];
      }
    }
    const number = readNumber(bytes, from, to);
    return Number.isFinite(number) ? [CELL.number, number] : this.ownText(from, to);
  }

  private ownText(from: number, to: number): [CellType, number] {
    // The first own text, index 0, becomes −1 and the next −2, which leaves 0 and up to the shared
    // texts.
    return [CELL.text, -1 - this.cells.texts.copy(this.tags.bytes, from, to)];
  }
  private textOf(from: number, to: number): string {
    return unesc(decoder.decode(this.tags.bytes.subarray(from, to)));
  }

  /** Keeps the whole element, since few formulas are ever looked at. */
  private readFormula(): number {
    const { tags, cells } = this;
    // Taken now, because `passTo` moves the scanner on to the end tag.
    const { start, end, isSelf } = tags;
    let isShared = false;
    let isArray = false;
    let group = -1;
    let ref = '';
    while (tags.nextAttr()) {
      if (tags.attrIs('t')) {
        isShared = tags.valueIs('shared');
        isArray = tags.valueIs('array') || tags.valueIs('dataTable');
      } else if (tags.attrIs('si')) group = tags.valueAsInt();
      else if (tags.attrIs('ref')) ref = this.textOf(tags.valueStart, tags.valueEnd);
    }
    if (!isSelf) this.passTo('f');
    const index = cells.texts.copy(tags.bytes, start, tags.end);
    const hasText = !isSelf && tags.start > end;
    // Only the first cell of a group that has the formula's text becomes its master; the others
    // just name the group.
    if (isShared && group >= 0 && hasText && !cells.masters.has(group))
      cells.masters.set(group, { r: this.row, c: this.column - 1, text: index });
    const range = isArray ? decodeRange(ref) : null;
    if (range) cells.arrays.push(range);
    return index;
  }
}

/**
 * These powers of ten are exact as doubles, which `readNumber` relies on.
 */
const POWERS = Array.from({ length: 16 }, (_, power) => 10 ** power);

/** Not a number when the bytes aren't one. Numbers of up to 15 digits are exact this way, without making a text. */
function readNumber(bytes: Uint8Array, from: number, to: number): number {
  const isNegative = bytes[from] === 45;
  const first = isNegative ? from + 1 : from;
  let value = 0;
  let point = to;
  // Room for 15 digits and a point.
  let isPlain = to > first && to - first <= 16;
  for (let at = first; isPlain && at < to; at++) {
    const digit = bytes[at]! - 48;
    if (digit >= 0 && digit <= 9) value = value * 10 + digit;
    else if (digit === -2 && point === to) point = at;
    else isPlain = false;
  }
  // "-12.50" gives the value 1250 and 2 decimals, so −12.5. Without a point this would be −1,
  // hence the 0.
  const decimals = Math.max(0, to - point - 1);
  // Up to 15 digits fit a double exactly, so the single division rounds just once.
  if (isPlain && to - first - (point < to ? 1 : 0) <= 15)
    return (isNegative ? -value : value) / POWERS[decimals]!;
  const text = decoder.decode(bytes.subarray(from, to)).trim();
  // `Number('')` would be 0, so a blank text has to be sorted out here.
  return text ? Number(text) : Number.NaN;
}

/** Of an ISO date; without an offset it's taken as UTC. */
function timeOf(text: string): number {
  // `Date.parse` takes a date with a time but no offset as local time, so "2024-03-01T12:00" gets
  // a "Z". A date alone is UTC already.
  const isLocal = /T[^Z+-]*$/i.test(text);
  return Date.parse(isLocal ? `${text}Z` : text);
}
