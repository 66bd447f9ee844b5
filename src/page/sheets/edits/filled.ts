import { fold } from '../../../shared/fold.ts';
import { wholeVariable } from '../../../shared/office/placeholders.ts';
import { openZip } from '../../../shared/office/zip.ts';
import { currentLocale } from '../../ui/texts.ts';
import { isDateFmt } from '../numbers/codes.ts';
import { openBook } from '../reader/book.ts';
import { sourceOf } from '../reader/cell-info.ts';
import { cellKey, inRange } from '../reader/references.ts';
import { lockedCellsForSheet } from '../save/package.ts';
import { saveSheets } from '../save/save.ts';
import { CELL } from '../types.ts';
import type { EditsBySheet, WidthsBySheet } from './cell-edits.ts';
import { readInto, type StyledCell } from './text-format.ts';
import { type CellEdit, parseInput } from './typed.ts';
import { grow } from './widths.ts';

/** In a cell without a format, the long number of an account would be shown as 1E+11. So it stays the text that it is. */
const AMOUNT = /^[-(]?(?:\d{1,11}|\d{1,3}(?:[.,]\d{3})+)(?:[.,]\d\d?)?(?![-/:\d.,e])/i;
const DAY = /^\d\d?\/\d\d?\/\d{4}$/;
/** In a cell without a format, the variable has to name a day: 7/1/2027 may be the number of a quotation. */
const ASKS_DAY =
  /ngay|\bhan\b|\bday|date|\bdue\b|deadline|tanggal|\btgl|\btempo\b|\bdata\b|\bdia\b|prazo|venc|hieu luc|valid|until|berlaku|วัน|กำหนด/;
const asksDay = (variable: string) => ASKS_DAY.test(fold(variable).replaceAll('_', ' '));
/** A day or a time, where one is asked for; the number of an invoice is neither. */
const MOMENT = /\d[/:h-]\d|\d\.\d\d?\.\d/;

function isNumber(value: string, format: string, variable: string): boolean {
  if (isDateFmt(format)) return MOMENT.test(value);
  return format !== 'General' || AMOUNT.test(value) || (DAY.test(value) && asksDay(variable));
}

/** The number that a value is in the cell made for it; undefined where it stays a text. */
function numberIn(value: string, variable: string, cell: StyledCell) {
  const { source, r, c, env } = cell;
  // No amount begins with a plus, but phone numbers do.
  if (!isNumber(value, source.format(r, c), variable) || value.startsWith('+')) return;
  const edit = readInto(format => parseInput(value, { t: 's', format }, env), value, cell);
  if (edit.t !== 'n') return;
  // Where a day without a format has no room, at least its text is seen.
  const hasRoom = !DAY.test(value) || !edit.style || source.fits!(r, c, edit.v, edit.style);
  return hasRoom ? edit : undefined;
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
  try {
    return await saveSheets({
      bytes: filled,
      results: null,
      ...(await numbersIn(template, values, currentLocale)),
    });
  } catch (error) {
    console.warn('[templates]', error); // its texts are better than no document
    return filled;
  }
}
