export interface Cell {
  r: number;
  c: number;
}

/** Cells as their owner keeps them. */
export interface EditableCells {
  canEdit(r: number, c: number): boolean;
  /** The text that an edit begins with. */
  editValue(r: number, c: number): string;
  /** The owner decides what the text means. */
  commit(r: number, c: number, text: string): void;
  /** Says why a text can't stay as it is in a cell. */
  faultOf?(r: number, c: number, text: string): string | null;
}

/** What cells of a sheet held before and after they were changed at once, as one would type it. */
interface Change {
  sheet: number;
  cells: (Cell & { before: string; after: string })[];
}

const MOST_KEPT = 100;

/** All changes since a document was opened, so that the last ones can be taken back. */
export class Changes {
  private readonly made: Change[] = [];

  make<P extends Cell>(cells: EditableCells, places: P[], change: (place: P) => void, sheet = 0) {
    const textOf = ({ r, c }: Cell) => cells.editValue(r, c);
    const before = places.map(textOf);
    for (const place of places) change(place);
    const changed = places
      .map(({ r, c }, i) => ({ r, c, before: before[i]!, after: textOf({ r, c }) }))
      .filter(({ before, after }) => before !== after);
    if (changed.length) this.made.push({ sheet, cells: changed });
    if (this.made.length > MOST_KEPT) this.made.shift();
  }

  /** The last change of a sheet. Answers its cells, or null when there is none. */
  takeBack(cells: EditableCells, sheet = 0): Cell[] | null {
    const at = this.made.findLastIndex(change => change.sheet === sheet);
    if (at < 0) return null;
    const [change] = this.made.splice(at, 1) as [Change];
    // A cell that turned out to be locked has lost its text already.
    for (const { r, c, before, after } of change.cells)
      if (cells.editValue(r, c) === after) cells.commit(r, c, before);
    return change.cells;
  }
}
