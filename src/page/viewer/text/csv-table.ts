import { keptAt } from '../../../shared/maps.ts';
import type { GridModel } from '../grid/grid.ts';
import { type CsvCell, csvField, detectDelimiter, parseCsv, serializeCsv } from './csv.ts';

/** A CSV text as a table that can be edited; only edited cells are written anew. */
export function createCsvTable(source: string, delim = detectDelimiter(source)) {
  let text = source;
  const { rows, trailing } = parseCsv(source, delim);
  let width = 0;
  let written = Math.max(0, rows.length - 1) + Number(trailing);
  for (const row of rows) {
    width = Math.max(width, row.length);
    written += row.length - 1;
    for (const cell of row) written += cell.raw!.length;
  }
  /** Whether the table can stand for the text: written again, it's as long. */
  const ok = written === source.length;

  /** The edited cells, and what stands in the text in their place. */
  const edits = new Map<CsvCell, CsvCell>();
  /** Rows and cells that the text doesn't have yet. */
  const added = new Set<CsvCell | CsvCell[]>();
  let writing: { cells: Map<CsvCell, string>; added: typeof added } | null = null;

  function add<T extends CsvCell | CsvCell[]>(list: T[], item: T) {
    list.push(item);
    added.add(item);
  }
  /** Takes away what is empty again, from the end on. */
  function trim<T extends CsvCell | CsvCell[]>(list: T[], isEmpty: (item: T) => boolean) {
    for (let last = list.at(-1); last && isEmpty(last) && added.delete(last); last = list.at(-1)) list.pop();
  }

  const textAt = (r: number, c: number) => rows[r]?.[c]?.v ?? '';
  function commit(r: number, c: number, value: string) {
    if (value === textAt(r, c)) return;
    while (rows.length <= r) add(rows, []);
    const row = rows[r]!;
    while (row.length <= c) add(row, { v: '', raw: '' });
    width = Math.max(width, row.length);
    const cell = row[c]!;
    const before = keptAt(edits, cell, () => ({ ...cell }));
    cell.v = value;
    delete cell.raw;
    if (value !== before.v) return;
    cell.raw = before.raw;
    edits.delete(cell);
    trim(row, ({ v }) => !v);
    trim(rows, ({ length }) => !length);
  }

  return {
    delim,
    ok,
    isEdited: () => edits.size > 0 || added.size > 0,
    text: () => (edits.size || added.size ? serializeCsv(rows, trailing, delim) : text),
    /** What `text` answers now is about to be written. */
    beginWrite() {
      writing = { cells: new Map([...edits.keys()].map(cell => [cell, cell.v])), added: new Set(added) };
    },
    /** It was written; what was edited meanwhile still counts as an edit. */
    endWrite(written: string) {
      for (const [cell, v] of writing?.cells ?? []) {
        const saved = { v, raw: csvField({ v }, delim) };
        if (cell.v === v) {
          cell.raw = saved.raw;
          edits.delete(cell);
        } else edits.set(cell, saved);
      }
      for (const item of writing?.added ?? []) added.delete(item);
      writing = null;
      text = written;
    },
    /** One row and one column more than there are invite to go on, as long as the table may be edited. */
    model(isEditable: () => boolean, changed: (text: string) => void): GridModel<string> {
      const write = (r: number, c: number, text: string) => {
        commit(r, c, text);
        changed(text);
      };
      return {
        rowCount: () => rows.length + Number(isEditable()),
        colCount: () => Math.max(1, width + Number(isEditable())),
        text: (r, c) => textAt(r, c).replaceAll('\n', ' ↵ '),
        editValue: textAt,
        canEdit: isEditable,
        cls(r, c) {
          const cell = rows[r]?.[c];
          if (cell && cell.raw === undefined) return 'fv-edited';
          return isEditable() ? '' : 'fv-ro';
        },
        commit: write,
        held: textAt,
        hold: write,
      };
    },
  };
}
export type CsvTable = ReturnType<typeof createCsvTable>;
