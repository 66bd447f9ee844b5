import { UNPACKED } from '../../../shared/office/limits.ts';
import { dirOf, relsPathFor, resolvePart } from '../../../shared/office/relationships.ts';
import { type Change, openZip, rewrite, type ZipPackage } from '../../../shared/office/zip.ts';
import type { EditsBySheet, StylesBySheet, WidthsBySheet } from '../edits/cell-edits.ts';
import type { TableEnds } from '../edits/table-rows.ts';
import { editFault } from '../edits/typed-fault.ts';
import type { Changed } from '../formula/sheet-values.ts';
import type { Scalar } from '../formula/values.ts';
import { makeCtl, type Tick } from '../reader/pace.ts';
import { cellAt, cellKey, inRange, refOf } from '../reader/references.ts';
import { scanSheet } from '../reader/scan.ts';
import { asUtf8 } from '../reader/utf8.ts';
import type { CellChange } from './cell-xml.ts';
import { addStyles } from './new-styles.ts';
import {
  checkPackageMatches,
  grownTables,
  lockedCellsForSheet,
  orBroken,
  readXlsxPackage,
  type SheetsPackage,
  setFullCalcOnLoad,
  textOfPart,
  withoutChildren,
} from './package.ts';
import { SaveFault } from './row.ts';
import { patchSheet } from './sheet-part.ts';

/**
 * Writes edited cells into a workbook, and what formulas give since. It changes nothing else: all other parts are copied
 * as they lie there, and so are all other cells. Without results, no formula keeps its own: other programs would believe
 * the old ones.
 */
export const patchXlsx = (
  bytes: Uint8Array,
  edits: EditsBySheet,
  names: readonly string[],
  results: ReadonlyMap<number, Changed> | null = new Map(),
  ends: TableEnds = new Map(),
  styles: StylesBySheet = new Map(),
  widths: WidthsBySheet = new Map(),
): Promise<Uint8Array> =>
  edits.size ? orBroken(patch(bytes, edits, names, results, ends, styles, widths)) : Promise.resolve(bytes);

type Changes = Map<number, Map<number, CellChange>>;

function changesOf(
  edits: EditsBySheet,
  results: ReadonlyMap<number, Changed>,
  styles: StylesBySheet,
  newStyles: ReadonlyMap<number, number>,
): Changes {
  const changes: Changes = new Map();
  for (const sheet of new Set([...edits.keys(), ...results.keys()])) {
    const known = new Map<number, CellChange>();
    for (const [key, result] of results.get(sheet) ?? []) {
      const style = newStyles.get(styles.get(sheet)?.get(key) ?? 0);
      known.set(key, { t: 'result', result, ...(style && { style }) });
    }
    for (const [key, edit] of edits.get(sheet) ?? []) {
      const { style = 0 } = edit;
      const written = newStyles.has(style) ? { ...edit, style: newStyles.get(style) } : edit;
      known.set(key, edit.t === 'f' ? { ...written, result: results.get(sheet)?.get(key) } : written);
    }
    if (known.size) changes.set(sheet, known);
  }
  return changes;
}

/** Each formula of the workbook, without a result. */
async function noResults(zip: ZipPackage, { sheets }: SheetsPackage): Promise<Map<number, Changed>> {
  const found = new Map<number, Changed>();
  for (const [index, { path, isWorksheet }] of sheets.entries()) {
    const entry = path && isWorksheet ? zip.entry(path) : null;
    if (!entry) continue;
    const { cells } = await scanSheet(zip, entry, { shared: 0, date1904: false });
    const results = new Map<number, Scalar>();
    for (let r = 0; r + 1 < cells.starts.length; r++)
      for (let at = cells.starts[r]!; at < cells.starts[r + 1]!; at++)
        if (cells.formulas?.[at]) results.set(cellKey(r, cells.columns[at]!), null);
    found.set(index, results);
  }
  return found;
}

async function patch(
  bytes: Uint8Array,
  typed: EditsBySheet,
  names: readonly string[],
  results: ReadonlyMap<number, Changed> | null,
  ends: TableEnds,
  styles: StylesBySheet,
  widths: WidthsBySheet,
) {
  const tick = makeCtl();
  const zip = openZip(bytes, UNPACKED.total);
  const found = await readXlsxPackage(zip);
  checkPackageMatches(found, names);
  const changes = new Map<string, Change>();
  const used = [
    ...[...typed.values()].flatMap(cells => [...cells.values()].map(({ style = 0 }) => style)),
    ...[...styles.values()].flatMap(cells => [...cells.values()]),
  ];
  const newStyles = await addStyles(zip, found.styles, new Set(used), changes);
  const edits = changesOf(typed, results ?? (await noResults(zip, found)), styles, newStyles);
  for (const index of edits.keys()) {
    const patching = patchOne(zip, found, index, edits, widths, changes, tick);
    // Where nothing was typed, old results are no reason to lose what was typed elsewhere.
    await (typed.has(index)
      ? patching
      : patching.catch(error => console.warn('[XlsxRender] results', (error as Error).message)));
    for (const [name, xml] of ends.size ? await grownTables(zip, found.sheets[index]!.path, ends) : [])
      changes.set(name, xml);
  }
  const workbook = zip.entry(found.workbook)!;
  changes.set(workbook.name, setFullCalcOnLoad(await zip.text(workbook)));
  await dropCalcChains(zip, found, changes);
  return rewrite(zip, changes);
}

async function patchOne(
  zip: ZipPackage,
  { sheets }: SheetsPackage,
  index: number,
  edits: Changes,
  widths: WidthsBySheet,
  changes: Map<string, Change>,
  tick: Tick,
) {
  const sheet = sheets[index];
  if (!sheet?.path || !sheet.isWorksheet) throw new Error(`sheet ${index}`);
  const entry = zip.entry(sheet.path);
  if (!entry) throw new Error('sheet part missing');
  const locked = await lockedCellsForSheet(zip, sheet.path);
  for (const [key, edit] of edits.get(index)!) {
    const { r, c } = cellAt(key);
    if (edit.t === 'result') continue;
    const isLocked = locked.some(range => inRange(range, r, c));
    const fault = isLocked ? 'locked' : editFault(edit);
    if (fault) throw new SaveFault(fault, (sheets.length > 1 ? `${sheet.name}!` : '') + refOf(r, c));
  }
  const bytes = asUtf8(await zip.bytes(entry, UNPACKED.main));
  changes.set(entry.name, await patchSheet(bytes, edits.get(index)!, widths.get(index) ?? new Map(), tick));
}

/** The order in which formulas were calculated no longer holds; it's found anew. */
async function dropCalcChains(
  zip: ZipPackage,
  { workbook, calcChains }: SheetsPackage,
  changes: Map<string, Change>,
) {
  if (!calcChains.length) return;
  const change = async (path: string, isGone: (attrs: Map<string, string>) => boolean) => {
    const xml = await textOfPart(zip, path);
    const changed = xml && withoutChildren(xml, isGone);
    if (changed) changes.set(zip.entry(path)!.name, changed);
  };
  const gone = new Set(calcChains.map(path => `/${path.toLowerCase()}`));
  const folder = dirOf(workbook);
  for (const path of calcChains) {
    const entry = zip.entry(path);
    if (entry) changes.set(entry.name, null);
  }
  await change(
    relsPathFor(workbook),
    attrs =>
      Boolean(attrs.get('Type')?.endsWith('/calcChain')) &&
      gone.has(`/${resolvePart(folder, attrs.get('Target') ?? '').toLowerCase()}`),
  );
  await change('[Content_Types].xml', attrs => gone.has((attrs.get('PartName') ?? '').toLowerCase()));
}
