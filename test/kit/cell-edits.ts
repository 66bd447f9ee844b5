import { CellEdits, type Deps } from '../../src/page/sheets/edits/cell-edits.ts';

/** Edits of a workbook in which nothing is locked, in a Vietnamese window unless another is given. */
export const editsOf = (deps: Pick<Deps, 'source'> & Partial<Deps>): CellEdits =>
  new CellEdits({ date1904: () => false, locale: 'vi', locked: () => [], changed() {}, ...deps });
