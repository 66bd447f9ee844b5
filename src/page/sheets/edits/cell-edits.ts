import { keptAt } from '../../../shared/maps.ts';
import type { Place } from '../formula/moved.ts';
import type { Changed } from '../formula/sheet-values.ts';
import type { CellSource, Range, Reach } from '../types.ts';
import type { Cut } from './cut.ts';
import { SheetEdits } from './sheet-edits.ts';
import type { CellEdit } from './typed.ts';

/** Edits by sheet and cell (`cellKey`), in the order in which they were made. */
export type EditsBySheet = Map<number, Edits>;
export type Edits = Map<number, CellEdit>;
/** By sheet and cell, too: the styles that cells get. */
export type StylesBySheet = Map<number, Map<number, number>>;
/** By sheet and column, in characters. */
export type WidthsBySheet = ReadonlyMap<number, Reach['widths']>;

export interface Deps {
  /** Whether the workbook counts its days from 1904. */
  date1904(): boolean;
  /** Whether it allows formulas that count their own cells. */
  isIterated?(): boolean;
  /** The language of the window. */
  locale: string;
  /** The cells of a sheet as they were read; null where there are none to edit. */
  source(sheet: number): CellSource | null;
  /** Cells that other parts of the workbook rely on; null when none may be edited. */
  locked(sheet: number): readonly Range[] | null;
  /** What a formula of a sheet reads. Only asked where sources know what fits. */
  placesIn?(formula: string, sheet: number): Place[];
  /** Whether a formula speaks of a sheet that isn't there. */
  lacksSheet?(formula: string): boolean;
  /** What cells of a sheet hold in place of what was read. */
  results?(sheet: number): Changed;
  /** Other edits are pending than before. */
  changed(): void;
  /** What was wrong in a cell is so no longer. */
  corrected?(): void;
  /** A cell is to hold this; nothing when its edit was taken back. */
  edited?(sheet: number, key: number, edit: CellEdit | undefined): void;
}

/** The edits of a workbook. */
export class CellEdits {
  private readonly sheets = new Map<number, SheetEdits>();
  cut?: Cut;
  /** What the newest save has taken of the pending ones. */
  private writing: EditsBySheet = new Map();
  /** Marks what is copied in this workbook. */
  readonly id = crypto.randomUUID().slice(0, 8);
  private newestResults = 0;
  constructor(private readonly deps: Deps) {}

  readonly cellsOf = (sheet: number): SheetEdits =>
    keptAt(this.sheets, sheet, () => new SheetEdits(sheet, this.deps, this));

  private collect(editsOf: (cells: SheetEdits) => Edits): EditsBySheet {
    const found = [...this.sheets].map(([sheet, cells]): [number, Edits] => [sheet, editsOf(cells)]);
    return new Map(found.filter(([, { size }]) => size));
  }

  fitResults(resultsOf: (sheet: number) => Changed) {
    this.forgetStyles();
    for (const [sheet, cells] of this.sheets) cells.fitResults(resultsOf(sheet));
    // A price that has got its cents gives them to its amount.
    this.forgetStyles();
    for (const [sheet, cells] of this.sheets) cells.resultLooks.fitWidths(resultsOf(sheet));
    // Reading 100,000 formulas takes a second, for which a save would wait.
    const own = ++this.newestResults;
    void this.resultStyles(() => own === this.newestResults);
  }

  isDirty(): boolean {
    return [...this.sheets.values()].some(({ pending }) => pending.size > 0);
  }
  /** All that differs from what was read. */
  all(): EditsBySheet {
    return this.collect(({ written, pending }) => new Map([...written, ...pending]));
  }

  /** By sheet, the columns that have grown. */
  widths(): WidthsBySheet {
    return new Map([...this.sheets].map(([sheet, cells]) => [sheet, cells.reach().widths]));
  }

  /** All that is to be written now. */
  beginWrite(): EditsBySheet {
    this.writing = this.collect(({ pending }) => new Map(pending));
    return this.writing;
  }
  endWrite() {
    for (const [sheet, edits] of this.writing) this.cellsOf(sheet).wrote(edits);
    this.writing = new Map();
    this.deps.changed();
  }

  /** To be called when what formulas read may look otherwise. */
  forgetStyles() {
    for (const cells of this.sheets.values()) cells.resultLooks.forgetStyles();
  }
  async resultStyles(isWanted = () => true): Promise<StylesBySheet> {
    const found: StylesBySheet = new Map();
    for (const [sheet, cells] of this.sheets) found.set(sheet, await cells.resultLooks.allStyles(isWanted));
    return found;
  }

  forgetWritten() {
    for (const cells of this.sheets.values()) cells.forgetWritten();
  }
}
