import { keptAt } from '../../../shared/maps.ts';
import { XML } from '../../../shared/office/package-parts.ts';
import { TextDecoder } from '../../../shared/web.ts';
import { shiftFormula } from '../formula/texts.ts';
import type { Tick } from '../reader/pace.ts';
import { cellAt, decodeRange, refOf } from '../reader/references.ts';
import { TagScanner } from '../reader/tag-scanner.ts';
import { type CellChange, isContent } from './cell-xml.ts';
import { withWidths } from './columns.ts';
import { resultsInRow } from './results.ts';
import { rewriteRow, SaveFault, sharedGroup } from './row.ts';
import { filled, withAttributes } from './tags.ts';

interface Place {
  start: number;
  end: number;
}
interface Row extends Place {
  r: number;
  /** It, or one of its cells, only follows the one before. */
  isUnnumbered: boolean;
}
interface Layout {
  dimension: Place | null;
  /** The list of columns, or where it would stand. */
  cols: Place;
  /** The start tag, and where the rows end. */
  data: Place & { isSelf: boolean; rowsEnd: number };
  rows: Row[];
  /** Those with a look of their own, in the order of the file. */
  columns: { min: number; max: number; style: number }[];
}
type RowEdits = Map<number, CellChange>;

const decoder = new TextDecoder();
const broken = () => new Error('XML parse error');

/** Changes cells of a worksheet in UTF-8. Only their rows are read as text; all the rest stays in its bytes. */
export async function patchSheet(
  bytes: Uint8Array,
  edits: ReadonlyMap<number, CellChange>,
  widths: ReadonlyMap<number, number>,
  tick: Tick,
): Promise<Iterable<string | Uint8Array>> {
  const layout = await findRows(bytes, tick);
  const textAt = ({ start, end }: Place) => decoder.decode(bytes.subarray(start, end));
  const { data, rows, dimension, cols, columns } = layout;
  const columnStyle = (c: number) => columns.find(({ min, max }) => min <= c + 1 && c < max)?.style ?? 0;
  const dataTag = textAt(data);
  const [, prefix = ''] = /^<([^\s/>:]+:)?/.exec(dataTag)!;

  const byRow = new Map<number, RowEdits>();
  for (const [key, edit] of edits) {
    const { r, c } = cellAt(key);
    keptAt(byRow, r, () => new Map<number, CellChange>()).set(c, edit);
  }
  /** Of several rows with one number the last counts. */
  const stored = new Map<number, Row>();
  for (const row of rows) if (byRow.has(row.r)) stored.set(row.r, row);

  const groups = new Map<string, { text: string; r: number; c: number }>();
  for (const [r, row] of stored)
    for (const [c, { t }] of byRow.get(r)!) {
      const found = t === 'result' ? null : sharedGroup(textAt(row), r, c);
      if (found) groups.set(found.group, found);
    }
  const separated = groups.size ? await rowsOfGroups(bytes, layout, groups, tick) : new Set<Row>();
  const ownFormula = (group: string, r: number, c: number) => {
    const master = groups.get(group);
    if (!master) return null;
    if (!master.text) throw new SaveFault('shared formula', refOf(r, c));
    return shiftFormula(master.text, master, { r, c });
  };

  const pieces = new Pieces(bytes);
  pieces.declare();
  if (dimension) pieces.put(dimension, widened(textAt(dimension), edits));
  if (widths.size) pieces.put(cols, withWidths(textAt(cols) || `<${prefix}cols/>`, widths));
  for (const row of rows) {
    const own = stored.get(row.r) === row ? byRow.get(row.r)! : new Map<number, CellChange>();
    if (!row.isUnnumbered && !separated.has(row)) {
      if (!own.size) continue;
      if ([...own.values()].every(({ t }) => t === 'result')) {
        for (const piece of resultsInRow(bytes, row, own, prefix)) pieces.put(piece, piece.text);
        await tick();
        continue;
      }
    }
    pieces.put(row, rewriteRow(textAt(row), { r: row.r, edits: own, ownFormula, columnStyle }));
    await tick();
  }
  const added = [...byRow]
    .filter(([r, row]) => !stored.has(r) && [...row.values()].some(isContent))
    .sort(([a], [b]) => a - b)
    .map(([r, edits]) => ({
      r,
      text: rewriteRow(`<${prefix}row/>`, { r, edits, ownFormula, columnStyle }),
    }));
  if (data.isSelf) {
    if (added.length) pieces.put(data, filled(dataTag, added.map(({ text }) => text).join('')));
    return pieces.inOrder();
  }
  const followers = added.length ? rows.toSorted((a, b) => a.r - b.r) : [];
  let next = 0;
  for (const { r, text } of added) {
    while (next < followers.length && followers[next]!.r < r) next++;
    const at = followers[next]?.start ?? data.rowsEnd;
    pieces.put({ start: at, end: at }, text);
  }
  return pieces.inOrder();
}

async function findRows(bytes: Uint8Array, tick: Tick): Promise<Layout> {
  const tags = new TagScanner(bytes);
  let dimension: Place | null = null;
  const cols = { start: 0, end: 0 };
  const columns: Layout['columns'] = [];
  while (tags.next() && !tags.is('sheetData'))
    if (tags.is('dimension') && tags.isSelf) dimension = { start: tags.start, end: tags.end };
    else if (tags.is('cols')) Object.assign(cols, { end: tags.end }, !tags.isEnd && { start: tags.start });
    else if (tags.is('col') && !tags.isEnd) {
      const column = { min: 0, max: 0, style: 0 };
      while (tags.nextAttr())
        for (const name of ['min', 'max', 'style'] as const)
          if (tags.attrIs(name)) column[name] = tags.valueAsInt();
      if (column.style > 0) columns.push(column);
    }
  if (!tags.is('sheetData')) throw new Error('sheetData missing');
  const data = { start: tags.start, end: tags.end, isSelf: tags.isSelf, rowsEnd: tags.end };
  const rows: Row[] = [];
  if (!cols.end) cols.start = cols.end = data.start;
  const layout = { dimension, cols, data, rows, columns };
  if (data.isSelf) return layout;
  let open: Row | null = null;
  let last = -1;
  for (let count = 1; tags.next(); count++) {
    if (count % 16_384 === 0) await tick();
    if (tags.is('c')) {
      if (!tags.isEnd && open && !hasReference(tags)) open.isUnnumbered = true;
    } else if (tags.is('row')) {
      if (tags.isEnd !== !!open) throw broken();
      if (open) {
        open.end = tags.end;
        open = null;
        continue;
      }
      const isNumbered = hasReference(tags) && tags.valueAsInt() > 0;
      last = isNumbered ? tags.valueAsInt() - 1 : last + 1;
      const row = { start: tags.start, end: tags.end, r: last, isUnnumbered: !isNumbered };
      rows.push(row);
      if (!tags.isSelf) open = row;
    } else if (tags.isEnd && tags.is('sheetData')) {
      if (open) throw broken();
      data.rowsEnd = tags.start;
      return layout;
    }
  }
  throw broken();
}

function hasReference(tags: TagScanner): boolean {
  while (tags.nextAttr()) if (tags.attrIs('r')) return true;
  return false;
}

/** The rows with a cell whose formula belongs to one of these groups. */
async function rowsOfGroups(
  bytes: Uint8Array,
  { data, rows }: Layout,
  groups: ReadonlyMap<string, unknown>,
  tick: Tick,
): Promise<Set<Row>> {
  const found = new Set<Row>();
  const tags = new TagScanner(bytes, data.end, data.rowsEnd);
  let at = 0;
  for (let count = 1; tags.next(); count++) {
    if (count % 16_384 === 0) await tick();
    if (tags.isEnd || !tags.is('f')) continue;
    while (tags.nextAttr()) {
      if (!tags.attrIs('si')) continue;
      if (!groups.has(decoder.decode(bytes.subarray(tags.valueStart, tags.valueEnd)))) break;
      while (rows[at]!.end < tags.start) at++;
      found.add(rows[at]!);
    }
  }
  return found;
}

/** The used area takes in what was written; it never shrinks. */
function widened(tag: string, edits: ReadonlyMap<number, CellChange>): string {
  const range = decodeRange(/\sref\s*=\s*["']([^"']*)/.exec(tag)?.[1] ?? '');
  if (!range) return tag;
  for (const [key, edit] of edits) {
    if (!isContent(edit)) continue;
    const { r, c } = cellAt(key);
    range.r0 = Math.min(range.r0, r);
    range.r1 = Math.max(range.r1, r);
    range.c0 = Math.min(range.c0, c);
    range.c1 = Math.max(range.c1, c);
  }
  const [from, to] = [refOf(range.r0, range.c0), refOf(range.r1, range.c1)];
  return withAttributes(tag, { ref: from === to ? from : `${from}:${to}` });
}

/** A text in UTF-8 says so, or says nothing. */
export function declared(head: string): string {
  if (!/^\s*<\?xml\s/.test(head)) return XML + head;
  return head.replace(/(\sencoding\s*=\s*)(?:"[^"]*"|'[^']*')/, '$1"UTF-8"');
}

/** Collects what changes in the bytes. */
class Pieces {
  private readonly changes: (Place & { text: string })[] = [];
  constructor(private readonly bytes: Uint8Array) {}

  put({ start, end }: Place, text: string) {
    this.changes.push({ start, end, text });
  }
  declare() {
    const end = this.bytes.subarray(0, 5).every((byte, i) => byte === '<?xml'.charCodeAt(i))
      ? this.bytes.indexOf('>'.charCodeAt(0)) + 1
      : 0;
    const head = decoder.decode(this.bytes.subarray(0, end));
    if (declared(head) !== head) this.put({ start: 0, end }, declared(head));
  }
  /** What it's now, piece by piece. They don't overlap. */
  *inOrder(): Generator<string | Uint8Array> {
    let at = 0;
    for (const { start, end, text } of this.changes.sort((a, b) => a.start - b.start || a.end - b.end)) {
      yield this.bytes.subarray(at, start);
      yield text;
      at = end;
    }
    yield this.bytes.subarray(at);
  }
}
