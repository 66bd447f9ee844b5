import type { CellRef } from './cells.ts';
import type { CopiedCell } from './copied-cells.ts';

/** Cells as their owner keeps them. What they hold is `Held`. */
export interface EditableCells<Held = unknown> {
  canEdit(r: number, c: number): boolean;
  /** The text that an edit begins with. */
  editValue(r: number, c: number): string;
  /** The owner decides what the text means, and may go by the one that it was changed from, and by the cell where it was typed. */
  commit(r: number, c: number, text: string, before?: string, typedAt?: CellRef): void;
  /** What is copied, as one would type it into a cell. Without this, its text says it everywhere. */
  copiedText?(cell: CellRef, copied: CopiedCell): string;
  /** What a cell holds, as plain data: its text alone may mean something else when it's typed again. */
  held(r: number, c: number): Held;
  /** The same with its look, where a save may change that before somebody takes the change back. */
  heldAsSeen?(r: number, c: number): Held;
  hold(r: number, c: number, held: Held): void;
}

/** Some changes reach cells that belong to another owner, such as another sheet. */
export type ChangedCell<Cells> = CellRef & { owner?: Cells };

/** What cells held before they were changed at once. */
type Change<Cells> = (Required<ChangedCell<Cells>> & { held: unknown })[];

const MOST_KEPT = 100;

const withHeld = <Cells extends EditableCells>({ r, c, owner }: Required<ChangedCell<Cells>>) => ({
  ...{ r, c, owner },
  held: owner.heldAsSeen?.(r, c) ?? owner.held(r, c),
});

/** All changes since a document was opened, so that the last ones can be taken back, and made again. */
export class Changes<Cells extends EditableCells = EditableCells> {
  private readonly made: Change<Cells>[] = [];
  private readonly undone: Change<Cells>[] = [];

  make<P extends ChangedCell<Cells>>(cells: Cells, places: P[], change: (place: P) => void) {
    const before = places.map(({ r, c, owner = cells }) => withHeld({ r, c, owner }));
    for (const place of places) change(place);
    const changed = before.filter(
      place => JSON.stringify(place.held) !== JSON.stringify(withHeld(place).held),
    );
    if (!changed.length) return;
    this.made.push(changed);
    this.undone.length = 0;
    if (this.made.length > MOST_KEPT) this.made.shift();
  }

  /** Takes back the last change, whichever cells it has reached, or makes it again. Answers what it changes; null for none. */
  takeBack(isAgain = false): Required<ChangedCell<Cells>>[] | null {
    const [from, to] = isAgain ? [this.undone, this.made] : [this.made, this.undone];
    const change = from.pop();
    if (!change) return null;
    to.push(change.map(withHeld));
    for (const { r, c, owner, held } of change) owner.hold(r, c, held);
    return change;
  }

  /** All whose cells may change so. */
  owners(): Set<Cells> {
    return new Set([...this.made, ...this.undone].flatMap(change => change.map(({ owner }) => owner)));
  }
}
