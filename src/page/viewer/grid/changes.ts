import type { CellRef } from './cells.ts';

/** Cells as their owner keeps them. What they hold is `Held`. */
export interface EditableCells<Held = unknown> {
  canEdit(r: number, c: number): boolean;
  /** The text that an edit begins with. */
  editValue(r: number, c: number): string;
  /** The owner decides what the text means, and may go by the one that it was changed from. */
  commit(r: number, c: number, text: string, before?: string): void;
  /** What a cell holds, as plain data: its text alone may mean something else when it's typed again. */
  held(r: number, c: number): Held;
  hold(r: number, c: number, held: Held): void;
}

/** Some changes reach cells that belong to another owner, such as another sheet. */
export type ChangedCell<Cells> = CellRef & { owner?: Cells };

/** What cells held before they were changed at once. */
interface Change<Cells> {
  owners: Set<Cells>;
  cells: (CellRef & { owner: Cells; held: unknown })[];
}

const MOST_KEPT = 100;

const withHeld = <Cells extends EditableCells>({ r, c, owner }: Required<ChangedCell<Cells>>) => ({
  ...{ r, c, owner },
  held: owner.held(r, c),
});
const changeOf = <Cells>(cells: Change<Cells>['cells']): Change<Cells> => ({
  owners: new Set(cells.map(({ owner }) => owner)),
  cells,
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
    this.made.push(changeOf(changed));
    this.undone.length = 0;
    if (this.made.length > MOST_KEPT) this.made.shift();
  }

  /** Takes back the last change that has reached these cells, or makes it again. Answers what it changes; null for none. */
  takeBack(cells: Cells, isAgain = false): Required<ChangedCell<Cells>>[] | null {
    const [from, to] = isAgain ? [this.undone, this.made] : [this.made, this.undone];
    const lastOf = (owners: Set<Cells>) =>
      from.findLastIndex(change => [...change.owners].some(owner => owners.has(owner)));
    let [at, next] = [-1, lastOf(new Set([cells]))];
    if (next < 0) return null;
    // What was moved to another sheet may have been changed there since. That goes first.
    while (next > at) [at, next] = [next, lastOf(from[next]!.owners)];
    const [change] = from.splice(at, 1) as [Change<Cells>];
    to.push(changeOf(change.cells.map(withHeld)));
    for (const { r, c, owner, held } of change.cells) owner.hold(r, c, held);
    return change.cells;
  }

  /** All whose cells were changed together with those of others. */
  linked(): Set<Cells> {
    const changes = [...this.made, ...this.undone].filter(({ owners }) => owners.size > 1);
    return new Set(changes.flatMap(({ owners }) => [...owners]));
  }
}
