import type { CellRef } from './cells.ts';

/** Cells as their owner keeps them. What they hold is `Held`. */
export interface EditableCells<Held = unknown> {
  canEdit(r: number, c: number): boolean;
  /** The text that an edit begins with. */
  editValue(r: number, c: number): string;
  /** The owner decides what the text means. */
  commit(r: number, c: number, text: string): void;
  /** What a cell holds, as plain data: its text alone may mean something else when it's typed again. */
  held(r: number, c: number): Held;
  hold(r: number, c: number, held: Held): void;
}

/** Some changes reach cells that belong to another owner. */
export type ChangedCell = CellRef & { owner?: EditableCells | undefined };

/** What cells of a sheet held before they were changed at once. */
interface Change {
  sheet: number;
  cells: (ChangedCell & { held: unknown })[];
}

const MOST_KEPT = 100;

const withHeld = (cells: EditableCells, { r, c, owner }: ChangedCell): Change['cells'][0] => ({
  ...{ r, c, owner },
  held: (owner ?? cells).held(r, c),
});

/** All changes since a document was opened, so that the last ones can be taken back, and made again. */
export class Changes {
  private readonly made: Change[] = [];
  private readonly undone: Change[] = [];

  make<P extends ChangedCell>(cells: EditableCells, places: P[], change: (place: P) => void, sheet = 0) {
    const before = places.map(place => withHeld(cells, place));
    for (const place of places) change(place);
    const changed = before.filter(
      place => JSON.stringify(place.held) !== JSON.stringify(withHeld(cells, place).held),
    );
    if (!changed.length) return;
    this.made.push({ sheet, cells: changed });
    this.undone.length = 0;
    if (this.made.length > MOST_KEPT) this.made.shift();
  }

  /** Takes back the last change of a sheet, or makes it again. Answers its cells, or null when there is none. */
  takeBack(cells: EditableCells, sheet = 0, isAgain = false): CellRef[] | null {
    const [from, to] = isAgain ? [this.undone, this.made] : [this.made, this.undone];
    const at = from.findLastIndex(change => change.sheet === sheet);
    if (at < 0) return null;
    const [change] = from.splice(at, 1) as [Change];
    to.push({ sheet, cells: change.cells.map(place => withHeld(cells, place)) });
    for (const { r, c, owner = cells, held } of change.cells) owner.hold(r, c, held);
    return change.cells;
  }
}
