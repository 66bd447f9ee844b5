/**
 * What a workbook is once it was read: the grid, the editor and saving share these records. Rows and columns count from
 * zero, colours are "#" and six digits, sizes of the sheet are pixels at 100 %, heights of rows are points.
 */

import type { ChartData } from '../../shared/office/chart/data.ts';
import type { VietnameseFont } from '../../shared/office/old-vietnamese.ts';
import type { CellRef, Range } from '../viewer/grid/cells.ts';
import type { Rule } from './reader/conditional/rule.ts';

export type { CellRef, Range };

// --- Workbook

export interface Book {
  env: BookEnv;
  /** All sheets in their order, hidden ones too. */
  sheets: SheetEntry[];
  definedNames: DefinedName[];
  /** The tab that was open when the workbook was saved. */
  activeTab: number;
  /** The look of a cell format; one that doesn't exist looks like the first. */
  xf(index: number): CellStyle;
  /** Whether there are such formats, to which edits can add theirs. */
  hasFormats: boolean;
  /** Reads a sheet once. After a failure, the next call tries again. */
  loadSheet(index: number): Promise<Sheet>;
  /** How many bytes its part unpacks to. */
  sizeOf(index: number): number;
  /** A sheet that was read already. */
  loaded(index: number): Sheet | undefined;
}
export interface SheetEntry {
  name: string;
  /** Only "visible" ones have a tab. */
  state: string;
  type: SheetType;
  /** Of its part; none where that is missing or lies outside the package. */
  path?: string;
}
export type SheetType = 'sheet' | 'chart' | 'dialog' | 'macro' | 'other' | 'missing';
export interface DefinedName {
  name: string;
  /** The sheet that it belongs to, or −1 for the whole workbook. */
  local: number;
  ref: string;
}
/** What colours and number formats depend on. */
export interface BookEnv {
  /** Light 1, dark 1, light 2, dark 2, accents 1 to 6, two link colours; six digits without "#". */
  theme: string[];
  indexed: string[];
  defaultFont: { name: string; sz: number; color: string | null };
  date1904: boolean;
  /** Formulas count with numbers as their cells show them. */
  isRounded: boolean;
  /** Other programs find a result for formulas in a circle: they go round until it hardly changes. */
  isIterated: boolean;
  /** The language of the interface, such as "vi". */
  locale: string;
  /** The workbook's own table styles: of each its elements, such as "headerRow". */
  tableStyles: Map<string, Map<string, DiffStyle>>;
}

// --- Sheet

export interface Sheet {
  index: number;
  /** Only a "sheet" has cells; a "chart" has drawings. */
  type: SheetType;
  cells: Cells;
  /** The last row and column with a value or a style; −1 when there is none. */
  maxR: number;
  maxC: number;
  /** More cells than can be held: the rest is missing. */
  truncated: boolean;
  /** Cells whose style is locked can't be edited. */
  isProtected: boolean;
  rowMeta: RowEntries;
  cols: ColumnEntry[];
  merges: RangeIndex<Range>;
  view: ViewRecord;
  fmtPr: {
    defaultRowHeight?: number;
    defaultColWidth?: number;
    baseColWidth?: number;
    zeroHeight: boolean;
    customHeight: boolean;
  };
  /** By `cellKey`. */
  links: Map<number, Link>;
  comments: Map<number, { author: string; text: string }>;
  /** `ConditionalFormats` applies them. */
  cf: Rule[];
  dv: Validation[];
  drawings: Drawing[];
  tables: Table[];
  autoFilter: Range | null;
  /** Where filters hide rows, the sheet's own and those of its tables. */
  filtered: Range[];
}

/** Kinds of stored values. A date is a number. */
export const CELL = { empty: 0, number: 1, text: 2, boolean: 3, error: 4 } as const;
export type CellType = (typeof CELL)[keyof typeof CELL];
/** Stands in a cell whose formula nobody has calculated yet, as an error would. */
export const NO_RESULT_YET = '…';

/**
 * The stored cells, row by row and by column in each row. A cell is known by its place in this order, so that walking a
 * row needs no search: `for (let at = cells.from(r, c0); at < cells.end(r) && cells.column(at) <= c1; at++)`.
 */
export interface Cells {
  readonly count: number;
  /** The place of a cell, or −1 when it isn't stored. */
  find(r: number, c: number): number;
  /** The first place in a row whose column is at least c; `end` of the row when there is none. */
  from(r: number, c: number): number;
  end(r: number): number;
  column(at: number): number;
  type(at: number): CellType;
  /** For `Book.xf`. */
  style(at: number): number;
  /** The number, text, boolean or error text; null for an empty cell. */
  value(at: number): number | string | boolean | null;
  /** The pieces of a text that has several looks. */
  runs(at: number): TextRun[] | null;
  hasFormula(at: number): boolean;
  readonly hasFormulas: boolean;
  /** Some formulas have no result in the file. */
  readonly isUnsolved: boolean;
  /** As it's stored; `formulaText` also knows the cells that share one. */
  formula(at: number): Formula | null;
  /** The cell whose formula the others of a group share. */
  sharedMaster(group: number): (CellRef & { f: string }) | undefined;
  /** Areas that one formula fills. */
  readonly arrays: RangeIndex<Range>;
}
export interface TextRun {
  t: string;
  f: FontRecord | null;
}
export interface Formula {
  /** Without "="; empty in a cell that only belongs to a group. */
  f: string;
  /** "shared", "array", "dataTable" or empty. */
  type: string;
  ref: string;
  /** The group of a shared formula, or −1. */
  si: number;
}

/** Finds the ranges that hold a cell, however many there are and however tall. */
export interface RangeIndex<R extends Range> {
  readonly all: readonly R[];
  /** The first one that holds the cell. */
  at(r: number, c: number): R | undefined;
  /** Those that touch an area, each once, in their order. */
  touching(area: Range): R[];
}

/** Only rows that say something about themselves have an entry. */
export interface RowEntries extends Iterable<[number, RowEntry]> {
  get(r: number): RowEntry | undefined;
}
export interface RowEntry {
  /** In points. */
  ht?: number;
  hidden?: boolean;
  s?: number;
}
export interface ColumnEntry {
  min: number;
  max: number;
  /** In characters. */
  width?: number;
  /** Somebody has chosen its width. Others grow with the numbers that are typed into them. */
  isFixed: boolean;
  hidden: boolean;
  style: number;
}
export interface ViewRecord {
  grid: boolean;
  headers: boolean;
  zeros: boolean;
  /** In percent. */
  zoom: number;
  /** Frozen rows and columns. */
  fr: number;
  fc: number;
  top: CellRef | null;
  paneTop: CellRef | null;
  active: CellRef | null;
  sqref: Range | null;
  /** Column A stands at the right. */
  rightToLeft: boolean;
}
export interface Link {
  /** An address outside the workbook, or empty. */
  target: string;
  /** A place in the workbook, or empty. */
  location: string;
  tooltip: string;
}
export interface Validation {
  ranges: Range[];
  type: string;
  f1: string;
  prompt: string;
  promptTitle: string;
  showInput: boolean;
  /** No list is offered in the cell. */
  noDrop: boolean;
}
export interface Table {
  /** With the rows that edits have added. */
  g: Range;
  /** The last row in the file. */
  end: number;
  name: string;
  columns: string[];
  /** Those of which each new row gets the formula. */
  calculated: number[];
  /** Numbers of rows. */
  header: number;
  totals: number;
  style: string;
  rowStripes: boolean;
  firstCol: boolean;
  lastCol: boolean;
  filter: boolean;
}

// --- Look

export interface FontRecord {
  name?: string;
  /** Where it has Vietnamese letters in the places of other signs; its name is then that of a font of today. */
  old?: VietnameseFont;
  sz?: number;
  b?: boolean;
  i?: boolean;
  strike?: boolean;
  /** "single", "double" …; empty for none. */
  u?: string;
  color?: string | null;
  vertAlign?: string;
}
export interface Fill {
  /** One colour that stands for the whole, also for a pattern or gradient. */
  bg: string;
  /** A gradient, as CSS writes it. */
  css?: string;
}
export interface BorderSide {
  /** In pixels at 100 %. */
  w: number;
  css: 'solid' | 'dotted' | 'dashed' | 'double';
  color: string;
}
export interface Border {
  l?: BorderSide;
  r?: BorderSide;
  t?: BorderSide;
  b?: BorderSide;
  /** The diagonal, from below left to above right (`du`), from above left to below right (`dd`), or both. */
  d?: BorderSide;
  du?: boolean;
  dd?: boolean;
}
/** What a table style or a conditional format lays over a cell. */
export interface DiffStyle {
  font: FontRecord | null;
  fill: Fill | null;
  border: Border | null;
  numFmt: string | null;
}
export interface CellStyle {
  font: {
    name: string;
    sz: number;
    b: boolean;
    i: boolean;
    u: string;
    strike: boolean;
    color: string | null;
    vertAlign: string;
    old?: VietnameseFont;
  };
  fill: Fill | null;
  border: Border | null;
  h: string;
  v: string;
  wrap: boolean;
  shrink: boolean;
  indent: number;
  /** 0 to 90 upwards, 91 to 180 downwards, 255 stacked. */
  rot: number;
  fmt: string;
  numFmtId: number;
  isDate: boolean;
  quotePrefix: boolean;
  locked: boolean;
  /** The formula isn't shown. */
  hiddenF: boolean;
  hasBox: boolean;
}

/** What conditional formats make of a cell. */
export interface ConditionalLook {
  font?: Pick<FontRecord, 'b' | 'i' | 'strike' | 'u' | 'color'>;
  fill?: Fill;
  border?: Border;
  numFmt?: string;
  /** The colour of a colour scale. */
  scale?: string;
  /** Length and beginning are fractions of the cell's width; without a beginning, it's the cell's. */
  bar?: { pct: number; start?: number; isNegative?: boolean; color: string; showValue: boolean };
  /** `idx` 0 is the lowest of `n` icons. */
  icon?: { set: string; idx: number; n: number; showValue: boolean };
}

// --- Drawings

export interface AnchorCell extends CellRef {
  /** Pixels into the column and the row. */
  co: number;
  ro: number;
}
export type Anchor =
  | { kind: 'two'; from: AnchorCell | null; to: AnchorCell | null }
  | { kind: 'one'; from: AnchorCell | null; w: number; h: number }
  | { kind: 'abs'; x: number; y: number; w: number; h: number };

interface Placed {
  anchor: Anchor;
  /** The place inside the group's box, which the anchor gives, as fractions of it. */
  sub?: { fx: number; fy: number; fw: number; fh: number };
}
export type Drawing = Placed &
  (
    | { kind: 'pic'; name: string; src: string | null }
    | ({ kind: 'chart'; name: string } & ChartData)
    | { kind: 'frame'; name: string }
    | { kind: 'shape'; text: string; fill: string | null; line: string | null; geom: string; conn: boolean }
  );

// --- For the grid

/** Pixels at 100 %. Column c reaches from `colX[c]` to `colX[c + 1]`; hidden ones have no width. */
export interface Geometry {
  R: number;
  C: number;
  colX: Float64Array;
  rowY: Float64Array;
  /** Those of the edits that it was made for. */
  widths: Reach['widths'];
  defRowPx: number;
  defColPx: number;
}
/** How far edits reach. */
export interface Reach extends CellRef {
  /** In characters, of columns that have grown. */
  widths: ReadonlyMap<number, number>;
}
export interface CellInfo {
  /** Nothing, number, text, boolean or error. */
  t: 'z' | 'n' | 's' | 'b' | 'e';
  v: number | string | boolean | null;
  /** As the cell shows it. */
  text: string;
  style: CellStyle;
  rich?: TextRun[];
  /** Without "=". */
  f?: string;
}

// --- For editing and saving

/**
 * All that the edit model and saving ask about the cells of a sheet, whoever has read them: the reader here, or the
 * spreadsheet library for the plain view.
 */
export interface CellSource {
  value(r: number, c: number): { t: CellInfo['t']; v: CellInfo['v']; isQuoted?: boolean };
  /** The cell's own text without "=", also where several cells share one; empty when there is none. */
  formula(r: number, c: number): string;
  /** The numbers that formulas gave, and their number formats. */
  results?(): Iterable<CellRef & { v: number; format: string }>;
  /** The style of a cell, its row or its column, for `Book.xf`; 0 for none. */
  style?(r: number, c: number): number;
  /** Whether it looks like that of heads and totals. */
  isHead?(style: number): boolean;
  /** The number format, such as "dd/mm/yyyy", also in another style than the cell's. */
  format(r: number, c: number, style?: number): string;
  /** Its number, for `withFormat`. */
  formatId?(r: number, c: number, style?: number): number;
  /** Whether a number has room in the cell in such a style, or its column will grow. */
  fits?(r: number, c: number, value: number, style: number): boolean;
  /** How wide the column must become to show this, in characters; undefined where it stays as it is. */
  widthFor?(r: number, c: number, value: number | string, style: number): number | undefined;
  /** What texts need that are typed where an old Vietnamese font would show other letters. */
  typedFont?(r: number, c: number, style?: number): FontRecord | undefined;
  /** The name of the table that the cell belongs to. */
  tableAt?(r: number, c: number): string | undefined;
  /** Whether the sheet protects the cell. */
  isLocked?(r: number, c: number): boolean;
  /** The area of the array formula that fills the cell. */
  arrayRange(r: number, c: number): Range | null;
}
