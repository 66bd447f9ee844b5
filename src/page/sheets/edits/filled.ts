import { fold } from '../../../shared/fold.ts';
import { wholeVariable } from '../../../shared/office/placeholders.ts';
import { openZip } from '../../../shared/office/zip.ts';
import { currentLocale } from '../../ui/texts.ts';
import { placesIn } from '../formula/moved.ts';
import { Totals } from '../formula/totals.ts';
import { inPlainSigns } from '../numbers/amounts.ts';
import { isDateFmt } from '../numbers/codes.ts';
import { openBook } from '../reader/book.ts';
import { sourceOf } from '../reader/cell-info.ts';
import { cellKey, inRange } from '../reader/references.ts';
import { lockedCellsForSheet } from '../save/package.ts';
import { saveSheets } from '../save/save.ts';
import { CELL, type CellSource } from '../types.ts';
import { CellEdits, type EditsBySheet, type WidthsBySheet } from './cell-edits.ts';
import { readInto, type StyledCell } from './text-format.ts';
import { type CellEdit, holdsSame, parseInput } from './typed.ts';
import { grow } from './widths.ts';

/** In a cell that isn't made for days, the variable has to name one: 7/1/2027 may be the number of a quotation. */
const ASKS_DAY =
  /ngay|\bhan\b|\bday|date|\bdue\b|deadline|tanggal|\btgl|\btempo\b|\bdata\b|\bdia\b|prazo|venc|hieu luc|valid|until|expir|berlaku|วัน|กำหนด|ถึง|หมดอายุ/;
const asksDay = (variable: string) => ASKS_DAY.test(fold(variable).replaceAll('_', ' '));
/** Without a format, the long number of an account would be shown as 1E+11, and the code 12E4 as 120000. */
const CODE = /^\d{12,}$|\de\d/i;

/** The number that a value is in the cell made for it, as if it had been typed there; undefined where it stays a text. */
function numberIn(value: string, variable: string, cell: StyledCell) {
  const { source, r, c, env } = cell;
  const text = inPlainSigns(value);
  // Nobody is told here how 1,250 was read, and mostly it's meant in thousands, whatever the signs of the window.
  const plain = /^\d+,\d{3}$/.test(text) ? '#,##0' : 'General';
  const read = (format: string) =>
    parseInput(text, { t: 's', format: format === 'General' ? plain : format }, env);
  const edit = readInto(read, text, cell);
  if (edit.t !== 'n') return;
  const own = source.format(r, c);
  // By a plain number where a day belongs, nobody means one of 1900.
  const isMoment = isDateFmt(source.format(r, c, edit.style)) && !holdsSame(edit, read('General'));
  if (isDateFmt(own)) return isMoment ? edit : undefined;
  // Where a day has no room, at least its text is seen.
  if (isMoment) return asksDay(variable) && source.fits!(r, c, edit.v, edit.style!) ? edit : undefined;
  return own === 'General' && CODE.test(text) ? undefined : edit;
}

/** An empty text would make an error of each formula that counts with it. */
const NOTHING: CellEdit = { t: 'clear', raw: '' };

/** Numbers that the values bring into cells made for them, by sheet. A sheet with formulas is there in any case. */
export async function numbersIn(
  template: Uint8Array,
  values: ReadonlyMap<string, string>,
  locale: string,
): Promise<{ edits: EditsBySheet; widths: WidthsBySheet; names: string[] }> {
  const book = await openBook(template, { locale });
  const zip = openZip(template);
  const env = { ...book.env, isDayFirst: true }; // as the form writes them in every language
  const edits: EditsBySheet = new Map();
  const widths = new Map<number, Map<number, number>>();
  for (const [index, { type, path }] of book.sheets.entries()) {
    if (type !== 'sheet' || !path) continue;
    const sheet = await book.loadSheet(index);
    const { cells, maxR } = sheet;
    const source = sourceOf(book, sheet);
    const locked = await lockedCellsForSheet(zip, path);
    const numbers = new Map<number, CellEdit>();
    const grown = new Map<number, number>();
    widths.set(index, grown);
    for (let r = 0; r <= maxR; r++)
      for (let at = cells.from(r, 0); at < cells.end(r); at++) {
        const c = cells.column(at);
        const text = cells.type(at) === CELL.text && !cells.hasFormula(at) ? String(cells.value(at)) : '';
        const key = wholeVariable(text);
        const value = key ? values.get(key)?.trim() : undefined;
        if (value === undefined || locked.some(range => inRange(range, r, c))) continue;
        const style = source.style!(r, c);
        const edit = value ? numberIn(value, text, { source, r, c, env, style }) : NOTHING;
        if (!edit) continue;
        numbers.set(cellKey(r, c), edit);
        if (edit.t === 'n') grow(grown, c, source.widthFor!(r, c, edit.v, edit.style ?? style));
      }
    if (numbers.size || cells.hasFormulas) edits.set(index, numbers);
  }
  return { edits, widths, names: book.sheets.map(({ name }) => name) };
}

/** Lets formulas count with what was filled into their cells; as texts, a total would leave the numbers out. */
export async function countFilled(
  filled: Uint8Array,
  template: Uint8Array,
  values: ReadonlyMap<string, string>,
): Promise<Uint8Array> {
  let made = filled;
  try {
    const numbers = await numbersIn(template, values, currentLocale);
    made = await saveSheets({ bytes: filled, results: null, ...numbers });
    return await withResults(made, numbers.names);
  } catch (error) {
    console.warn('[templates]', error); // its texts are better than no document
    return made;
  }
}

/** Previews and programs that don't calculate show what a file says that its formulas give. */
async function withResults(bytes: Uint8Array, names: readonly string[]): Promise<Uint8Array> {
  const book = await openBook(bytes, { locale: currentLocale });
  const sources = new Map<number, CellSource>();
  for (const [index, { type, path }] of book.sheets.entries())
    if (type === 'sheet' && path) sources.set(index, sourceOf(book, await book.loadSheet(index)));
  if (![...sources.keys()].some(sheet => book.loaded(sheet)!.cells.isUnsolved)) return bytes;

  const totals = new Totals(
    bytes,
    () => new Map(),
    () => new Map(),
    () => {},
    () => true,
    () => false,
  );
  try {
    totals.update();
    const results = await totals.all();
    const looks = new CellEdits({
      date1904: () => book.env.date1904,
      locale: currentLocale,
      source: sheet => sources.get(sheet) ?? null,
      locked: () => [],
      placesIn: (formula, sheet) => placesIn(formula, sheet, book),
      results: sheet => totals.inSheet(sheet),
      changed() {},
    });
    for (const sheet of sources.keys()) looks.cellsOf(sheet).resultLooks.fitWidths(totals.inSheet(sheet));
    const styles = await looks.resultStyles();
    const edits = new Map([...sources.keys()].map(sheet => [sheet, new Map()]));
    return await saveSheets({ bytes, names, results, edits, styles, widths: looks.widths() });
  } finally {
    totals.destroy();
  }
}
