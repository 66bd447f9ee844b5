/*
 * Runs the cell edits model against a small in-memory sheet and checks what typed text turns into,
 * when a sheet counts as changed, and how edits outlive a save. Text goes in through `commit` and
 * is compared with what the source holds. `beginWrite` hands out the pending edits, `endWrite`
 * marks them as stored, and `forgetWritten` drops them once the source can answer for them. A
 * `beginWrite` with no `endWrite` after it stands for a failed save.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { editsOf } from '../../../../test/kit/cell-edits.ts';
import { Changes } from '../../viewer/grid/changes.ts';
import { cellKey } from '../reader/references.ts';
import type { CellSource } from '../types.ts';
import type { CellEdits } from './cell-edits.ts';
import type { CellEdit } from './typed.ts';

/** Row 1 holds 1, a date, =B1 and the text "007". */
const source: CellSource = {
  // Columns past the fourth index to undefined, so they fall through to the same blank cell as the
  // other rows.
  value: (r, c) =>
    (r === 0 &&
      (
        [
          { t: 'n', v: 1 },
          { t: 'n', v: 45_296 },
          { t: 'n', v: 45_296 },
          { t: 's', v: '007' },
        ] as const
      )[c]) || {
      t: 'z',
      v: null,
    },
  formula: (r, c) => (r === 0 && c === 2 ? 'B1' : ''),
  format: (r, c) => (r === 0 && c === 1 ? 'dd/mm/yyyy' : 'General'),
  // Rows 5 and 6 here and row 7 in `edits` each refuse typing for a different reason: an array
  // formula, a locked cell, a locked range.
  arrayRange: r => (r === 5 ? { r0: 5, c0: 0, r1: 5, c1: 2 } : null),
  isLocked: r => r === 6,
};

function edits() {
  const dirty: boolean[] = [];
  const model: CellEdits = editsOf({
    source: sheet => (sheet === 0 ? source : null),
    locked: () => [{ r0: 7, c0: 0, r1: 7, c1: 3 }],
    // Records the state at the moment of the call, so the model must already be up to date when it
    // reports a change.
    changed: () => dirty.push(model.isDirty()),
  });
  return { model, cells: model.cellsOf(0), dirty };
}
const written = (found: ReturnType<CellEdits['beginWrite']>) =>
  [...(found.get(0) ?? [])].map(([key, edit]: [number, CellEdit]) => [key, edit.raw]);

test('an edit begins with what the cell holds, and typing that again takes it back', () => {
  const { model, cells, dirty } = edits();
  assert.deepEqual(
    [0, 1, 2, 3, 4].map(c => cells.editValue(0, c)),
    ['1', '05/01/2024', '=B1', '007', ''],
  );
  // Four commits give four reports, even where the text equals what the cell holds and nothing
  // becomes dirty.
  cells.commit(0, 2, '=B1');
  cells.commit(0, 4, '');
  cells.commit(0, 0, '12');
  assert.equal(cells.override(0, 0), '12');
  cells.commit(0, 0, '1');
  assert.deepEqual(dirty, [false, false, true, false]);
  for (const r of [5, 6, 7]) {
    assert.equal(cells.canEdit(r, 1), false);
    cells.commit(r, 1, 'x');
  }
  assert.equal(model.cellsOf(1).canEdit(0, 0), false);
  assert.equal(model.isDirty(), false);
});

test('whoever completes a number goes on behind its decimal sign, however it was typed', () => {
  const { cells } = edits();
  const typed = (text: string, before?: string) => {
    cells.commit(1, 0, text, before);
    const edit = cells.held(1, 0);
    return 'v' in edit && edit.v;
  };
  assert.equal(typed('=12345/1000'), '12345/1000');
  assert.equal(typed('='), '12345/1000', 'a formula that has only begun replaces nothing');
  assert.equal(typed('0'), 0);
  // Without `before` the text stands alone and keeps its leading zero; with `before` as '0',
  // '05000000' below continues that zero and becomes 5000000.
  assert.equal(typed('0912345678'), '0912345678', 'a phone number that is typed over a 0');
  // Columns are the text typed first, what the editor then shows, the completed text and its
  // value. 24.5 is shown as 24,5, so 24,525 means 24.525, not 24525.
  for (const [text, before, then, expected] of [
    ['24.5', '24,5', '24,525', 24.525],
    ['12,3450', '12,345', '12,355', 12.355],
    ['24,5', '24,5', '24.500.000', 24_500_000],
    ['1.234,5', '1234,5', '1.234', 1234],
    ['0', '0', '05000000', 5_000_000],
  ] as const) {
    typed(text);
    assert.equal(cells.editValue(1, 0), before);
    assert.equal(typed(then, before), expected, `${text} is completed to ${then}`);
  }
});

test('what is typed while a save is at work is neither lost nor taken for saved', () => {
  const { model, cells } = edits();
  cells.commit(0, 0, '2');
  cells.commit(1, 0, 'mới');
  assert.deepEqual(written(model.beginWrite()), [
    [cellKey(0, 0), '2'],
    [cellKey(1, 0), 'mới'],
  ]);
  // The source still says 1, but the running save is storing 2, so 1 has to stay an edit.
  cells.commit(0, 0, '1');
  model.endWrite();
  assert.equal(model.isDirty(), true);
  assert.equal(cells.override(0, 0), '1');
  assert.equal(cells.override(1, 0), 'mới'); // until it's read again

  // This one fails: its edits come with the next save, but for those that were taken back.
  assert.deepEqual(written(model.beginWrite()), [[cellKey(0, 0), '1']]);
  // 2 is what the first save stored, so typing it cancels the pending 1 and only the date is left
  // to write.
  cells.commit(0, 0, '2');
  cells.commit(0, 1, '06/01/2024');
  assert.equal(model.isDirty(), true);
  assert.deepEqual(written(model.beginWrite()), [[cellKey(0, 1), '06/01/2024']]);
  model.endWrite();
  model.forgetWritten();
  assert.equal(model.isDirty(), false);
  assert.equal(cells.override(0, 1), undefined);
});

test('a cell gets back what it held, also when a save has been read again since', () => {
  const formats = ['General', '@', 'dd/mm/yyyy', 'General'];
  const before = ['111', 5, 20, 1e15];
  // The source reads this on every call, so assigning to it acts as reading the saved file again.
  let stored: (string | number)[] = before;
  const typeOf = (value: unknown) => (typeof value === 'number' ? 'n' : 's');
  const model = editsOf({
    source: () => ({
      ...source,
      value: (_, c) => ({ t: typeOf(stored[c]), v: stored[c]! }),
      formula: () => '',
      format: (_, c) => formats[c]!,
    }),
  });
  const cells = model.cellsOf(0);
  const changes = new Changes();
  const type = () =>
    changes.make(
      cells,
      formats.map((_, c) => ({ r: 0, c })),
      ({ r, c }) => cells.commit(r, c, '500.000'),
    );
  type();
  changes.takeBack();
  assert.equal(model.isDirty(), false);
  type();
  const values = () => [...model.beginWrite().get(0)!.values()].map(edit => edit.t !== 'clear' && edit.v);
  stored = values() as typeof stored;
  // The text format '@' keeps the typed string, while the other columns take the points as
  // grouping.
  assert.deepEqual(stored, [500_000, '500.000', 500_000, 500_000]);
  model.endWrite();
  model.forgetWritten();
  // Values must return with their types: the string '111' under General, the number 5 under '@'.
  changes.takeBack();
  assert.deepEqual(values(), before);
});
