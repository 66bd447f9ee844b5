import { Splicer } from '../../../shared/office/splicer.ts';
import { xmlEsc } from '../../../shared/office/text.ts';
import { elems, parseNodes, textOf, type XmlNode } from '../../../shared/office/xml-nodes.ts';
import { attrMap } from '../../../shared/office/xml-scanner.ts';
import type { TypedFault } from '../edits/typed.ts';
import { columnOf, refOf } from '../reader/references.ts';
import { type CellChange, cellContent, isContent } from './cell-xml.ts';
import { filled, localName, withAttributes } from './tags.ts';

/** What a save can't do. The message names the cell. */
export class SaveFault extends Error {
  constructor(
    readonly code: 'array formula' | 'shared formula' | 'locked' | TypedFault,
    readonly ref: string,
  ) {
    super(`${code} ${ref}`);
  }
}

export interface RowChange {
  /** From 0. */
  r: number;
  /** By column. */
  edits: ReadonlyMap<number, CellChange>;
  /** The text that a cell which shares its formula has for itself; null for groups that stay. */
  ownFormula(group: string, r: number, c: number): string | null;
  /** The look that a column gives its new cells; 0 for none. */
  columnStyle(c: number): number;
}

const kidsOf = (node: XmlNode, name: string) => elems(node).filter(child => localName(child.name) === name);

interface Cell {
  node: XmlNode;
  attrs: Map<string, string>;
  c: number;
}

/** The cells of a row element. Those without a reference follow the one before. */
function cellsOf(row: XmlNode): Cell[] {
  let c = -1;
  return kidsOf(row, 'c').map(node => {
    const attrs = attrMap(node.attrs);
    const letters = /^[a-z]+/i.exec(attrs.get('r') ?? '')?.[0];
    c = letters ? columnOf(letters) : c + 1;
    return { node, attrs, c };
  });
}

/** Changes cells in the text of a row element; the others stay as they are. */
export function rewriteRow(source: string, { r, edits, ownFormula, columnStyle }: RowChange): string {
  const row = elems(parseNodes(source))[0]!;
  const prefix = row.name.slice(0, -'row'.length);
  const tag = source.slice(row.start, row.openEnd);
  const attrs = attrMap(row.attrs);
  const rowStyle = /^(?:1|true)$/.test(attrs.get('customFormat') ?? '') ? Number(attrs.get('s')) || 0 : 0;
  const cells = cellsOf(row);
  const stored = new Map(cells.map(cell => [cell.c, cell]));
  const result = new Splicer(source);
  for (const cell of cells) {
    const edit = stored.get(cell.c) === cell ? edits.get(cell.c) : undefined;
    const text = source.slice(cell.node.start, cell.node.end);
    const own = edit && edit.t !== 'result' ? null : separated(cell, source, r, ownFormula);
    if (edit)
      result.put(cell.node.start, cell.node.end, rewriteCell(own ?? text, edit, refOf(r, cell.c), prefix));
    else if (own !== null || !cell.attrs.has('r'))
      result.put(cell.node.start, cell.node.end, withReference(own ?? text, refOf(r, cell.c)));
  }
  const added = [...edits]
    .filter(([c, edit]) => !stored.has(c) && isContent(edit))
    .sort(([a], [b]) => a - b)
    .map(([c, edit]) => ({ c, text: newCell(r, c, edit, prefix, rowStyle || columnStyle(c)) }));
  const newTag = withAttributes(tag, { r: String(r + 1), ...(edits.size ? { spans: null } : {}) });
  if (row.self && added.length) return filled(newTag, added.map(({ text }) => text).join(''));
  const behind = kidsOf(row, 'extLst')[0]?.start ?? row.closeStart;
  for (const { c, text } of added) {
    const next = cells.reduce<Cell | null>(
      (best, cell) => (cell.c > c && (!best || cell.c < best.c) ? cell : best),
      null,
    );
    const at = next?.node.start ?? behind;
    result.put(at, at, text);
  }
  if (newTag !== tag) result.put(row.start, row.openEnd, newTag);
  return String(result);
}

const newCell = (r: number, c: number, edit: CellChange, prefix: string, style: number) =>
  rewriteCell(`<${prefix}c r="${refOf(r, c)}"${style ? ` s="${style}"` : ''}/>`, edit, refOf(r, c), prefix);

const withReference = (cell: string, ref: string) =>
  cell.replace(/^<(?:"[^"]*"|'[^']*'|[^"'>])*>/, tag => withAttributes(tag, { r: ref }));

/** The style stays if there is one, and so does whatever the cell holds beside its value. */
function rewriteCell(source: string, edit: CellChange, ref: string, prefix: string): string {
  const cell = elems(parseNodes(source))[0]!;
  const type = formulaType(cell);
  const isResult = edit.t === 'result';
  if (!isResult && (type === 'array' || type === 'dataTable')) throw new SaveFault('array formula', ref);
  const { type: t, content } = cellContent(edit, prefix);
  const changed: Record<string, string | null> = { r: ref, t, vm: null };
  if (!isResult) changed.cm = null;
  if (edit.style !== undefined) changed.s = edit.style ? String(edit.style) : null;
  const tag = withAttributes(source.slice(cell.start, cell.openEnd), changed);
  if (cell.self) return content ? filled(tag, content) : tag;
  const result = new Splicer(source);
  result.put(cell.start, cell.openEnd, tag);
  for (const child of elems(cell))
    if ((isResult ? ['v', 'is'] : ['f', 'v', 'is']).includes(localName(child.name)))
      result.put(child.start, child.end, '');
  const at = kidsOf(cell, 'extLst')[0]?.start ?? cell.closeStart;
  result.put(at, at, content);
  return String(result);
}

const formulaOf = (cell: XmlNode) => kidsOf(cell, 'f')[0];
const formulaType = (cell: XmlNode) => attrMap(formulaOf(cell)?.attrs ?? '').get('t');

/** The text of a cell whose formula no longer belongs to a group; null when it stays as it is. */
function separated({ node, c }: Cell, source: string, r: number, ownFormula: RowChange['ownFormula']) {
  const formula = formulaOf(node);
  const attrs = attrMap(formula?.attrs ?? '');
  if (!formula || attrs.get('t') !== 'shared') return null;
  const text = ownFormula(attrs.get('si') ?? '', r, c);
  if (text === null) return null;
  const tag = withAttributes(source.slice(formula.start, formula.openEnd), { t: null, si: null, ref: null });
  const result = new Splicer(source.slice(node.start, node.end));
  result.put(formula.start - node.start, formula.end - node.start, filled(tag, xmlEsc(text)));
  return String(result);
}

/** The group that a cell's formula defines for others, with its text. */
export function sharedGroup(source: string, r: number, c: number) {
  const cell = cellsOf(elems(parseNodes(source))[0]!).findLast(found => found.c === c);
  const formula = cell && formulaOf(cell.node);
  const attrs = attrMap(formula?.attrs ?? '');
  if (!formula || attrs.get('t') !== 'shared' || !attrs.has('ref')) return null;
  return { group: attrs.get('si') ?? '', text: textOf(formula, source), r, c };
}
