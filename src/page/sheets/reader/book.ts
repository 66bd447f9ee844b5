import { keptAt } from '../../../shared/maps.ts';
import { parseTheme } from '../../../shared/office/theme.ts';
import { bool, find, findSome, int, type XmlElement } from '../../../shared/office/xml-tree.ts';
import type { Book, BookEnv, CellStyle, Sheet, SheetEntry, SheetType } from '../types.ts';
import { CellTexts } from './cell-texts.ts';
import { INDEXED } from './colors.ts';
import { readLargePart } from './large-part.ts';
import { LIM, XrError } from './limits.ts';
import { Pkg, type Relationships } from './package.ts';
import { TextPacker } from './packed-texts.ts';
import { compileXf, parseStyles, type Styles } from './styles.ts';
import { loadSheet } from './worksheet.ts';

/** A book with what its sheets are read from. */
export interface OpenBook extends Book {
  pkg: Pkg;
  styles: Styles;
  sst: CellTexts;
}

/** Reads what all sheets share. A sheet itself is read when it's first asked for. */
export async function openBook(bytes: Uint8Array, { locale = 'en' } = {}): Promise<OpenBook> {
  const pkg = new Pkg(bytes);
  const main = [...(await pkg.rels('')).values()].find(({ kind }) => kind === 'officeDocument');
  const path = main?.path ?? 'xl/workbook.xml';
  const workbook = await pkg.tree(path);
  if (!workbook) throw new XrError('notXlsx');
  const rels = await pkg.rels(path);
  const entries = findSome(find(workbook, 'sheets'), 'sheet', LIM.sheets);
  if (!entries.length) throw new XrError('noSheets');

  /** Empty when the workbook has no such part. */
  const pathOf = (wanted: string) =>
    [...rels.values()].findLast(({ kind, path }) => kind === wanted && path)?.path ?? '';
  // A workbook without its theme is better than none.
  const theme = parseTheme(await pkg.tree(pathOf('theme')).catch(() => undefined));
  const env: BookEnv = {
    theme: theme.colors,
    indexed: INDEXED,
    defaultFont: { name: theme.font || 'Calibri', sz: 11, color: null },
    date1904: bool(find(workbook, 'workbookPr')?.a.get('date1904'), false),
    isRounded: !bool(find(workbook, 'calcPr')?.a.get('fullPrecision'), true),
    isIterated: bool(find(workbook, 'calcPr')?.a.get('iterate'), false),
    locale,
    tableStyles: new Map(),
  };
  const styles = parseStyles(await pkg.tree(pathOf('styles')), env);
  const texts = await readLargePart(pkg, pathOf('sharedStrings'), 'texts');
  const sst = new CellTexts(texts ?? new TextPacker(), env);

  const looks = new Map<number, CellStyle>();
  const sheets = new Map<number, Promise<Sheet>>();
  const loaded = new Map<number, Sheet>();
  const startLoading = (index: number) => {
    const loading = loadSheet(book, index);
    sheets.set(index, loading);
    loading.then(
      sheet => loaded.set(index, sheet),
      () => sheets.delete(index),
    );
    return loading;
  };
  const book: OpenBook = {
    pkg,
    env,
    styles,
    sst,
    sheets: entries.map((entry, index) => sheetEntry(entry, index, rels)),
    definedNames: findSome(find(workbook, 'definedNames'), 'definedName', LIM.names).map(({ a, t }) => ({
      name: a.get('name') ?? '',
      local: int(a.get('localSheetId'), -1),
      ref: t.trim(),
    })),
    activeTab: int(find(workbook, 'workbookView')?.a.get('activeTab'), 0),
    xf: index => keptAt(looks, index, () => compileXf(styles, env, index)),
    hasFormats: styles.xfs.length > 0,
    loadSheet: index => sheets.get(index) ?? startLoading(index),
    sizeOf: index => pkg.zip.entry(book.sheets[index]?.path ?? '')?.size ?? 0,
    loaded: index => loaded.get(index),
  };
  return book;
}

const SHEET_TYPES = new Map<string, SheetType>([
  ['worksheet', 'sheet'],
  ['chartsheet', 'chart'],
  ['dialogsheet', 'dialog'],
]);

function sheetEntry(entry: XmlElement, index: number, rels: Relationships): SheetEntry {
  const { a } = entry;
  const { kind, path } = rels.get(a.get('r:id') ?? a.get('id') ?? '') ?? {};
  const other = kind && (/macrosheet/i.test(kind) ? 'macro' : 'other');
  return {
    name: a.get('name') ?? `Sheet${index + 1}`,
    state: a.get('state') ?? 'visible',
    path,
    type: SHEET_TYPES.get(kind ?? '') ?? (other || 'missing'),
  };
}
