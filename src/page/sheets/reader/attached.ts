/** What a sheet says about cells outside of them: links, validations, comments and tables. */

import { bool, find, findAll, int, kid, kids, type XmlElement } from '../../../shared/office/xml-tree.ts';
import type { Link, Range, Sheet, Table, Validation } from '../types.ts';
import { LIM } from './limits.ts';
import type { Relationships } from './package.ts';
import { cellCount, cellKey, cellOf, decodeRange, sqrefRanges } from './references.ts';
import { textOfRuns } from './rich-text.ts';

type Node = XmlElement | undefined;
const rangeOf = (node: Node): Range | null => decodeRange(node?.a.get('ref') ?? '');

const MOST_LINKED_CELLS = 10_000;

export function readLinks(worksheet: Node, rels: Relationships): Map<number, Link> {
  const links = new Map<number, Link>();
  for (const node of kids(kid(worksheet, 'hyperlinks'), 'hyperlink')) {
    const { a } = node;
    const range = rangeOf(node);
    const link = {
      target: rels.get(a.get('id') ?? '')?.address ?? '',
      location: a.get('location') ?? '',
      tooltip: a.get('tooltip') ?? '',
    };
    if (!range || !(link.target || link.location)) continue;
    if (cellCount(range) > MOST_LINKED_CELLS) continue;
    for (let r = range.r0; r <= range.r1; r++)
      for (let c = range.c0; c <= range.c1; c++) links.set(cellKey(r, c), link);
    if (links.size >= LIM.hyperlinks) break;
  }
  return links;
}

export function readValidations(worksheet: Node): Validation[] {
  const found: Validation[] = [];
  // Those that name other sheets stand in the list of extensions, with elements in place of attributes.
  for (const node of findAll(worksheet, 'dataValidation')) {
    const { a } = node;
    const ranges = sqrefRanges(a.get('sqref') ?? kid(node, 'sqref')?.t);
    const formula = kid(node, 'formula1');
    if (ranges.length)
      found.push({
        ranges,
        type: a.get('type') ?? 'any',
        f1: (kid(formula, 'f') ?? formula)?.t.trim() ?? '',
        prompt: a.get('prompt') ?? '',
        promptTitle: a.get('promptTitle') ?? '',
        showInput: bool(a.get('showInputMessage'), false),
        noDrop: bool(a.get('showDropDown'), false),
      });
    if (found.length >= LIM.dv) break;
  }
  return found;
}

export function readComments(part: XmlElement, sheet: Sheet) {
  const authors = [...findAll(find(part, 'authors'), 'author')].map(({ t }) => t);
  for (const comment of kids(find(part, 'commentList'), 'comment')) {
    const cell = cellOf(comment.a.get('ref'));
    if (!cell) continue;
    const author = authors[int(comment.a.get('authorId'), 0)] ?? '';
    sheet.comments.set(cellKey(cell.r, cell.c), { author, text: textOfRuns(kid(comment, 'text')) });
    if (sheet.comments.size >= LIM.comments) break;
  }
}

export function readTable(part: XmlElement, sheet: Sheet) {
  const table = find(part, 'table');
  const range = rangeOf(table);
  if (!table || !range) return;
  const style = kid(table, 'tableStyleInfo')?.a;
  const { a } = table;
  const columns = kids(kid(table, 'tableColumns'), 'tableColumn');
  const found: Table = {
    g: range,
    end: range.r1,
    name: a.get('displayName') ?? a.get('name') ?? '',
    columns: columns.map(column => column.a.get('name') ?? ''),
    calculated: columns.flatMap((column, i) => (kid(column, 'calculatedColumnFormula') ? i : [])),
    header: a.has('headerRowCount') ? int(a.get('headerRowCount'), 0) : 1,
    totals: int(a.get('totalsRowCount'), 0),
    style: style?.get('name') ?? '',
    rowStripes: bool(style?.get('showRowStripes'), false),
    firstCol: bool(style?.get('showFirstColumn'), false),
    lastCol: bool(style?.get('showLastColumn'), false),
    filter: kid(table, 'autoFilter') !== undefined,
  };
  sheet.tables.push(found);
  readFilter(table, sheet);
}

/** Whether it's a filter that hides the row, if anything does. */
export const isFiltered = ({ filtered }: Sheet, r: number): boolean =>
  filtered.some(({ r0, r1 }) => r > r0 && r <= r1);

/** Of a worksheet or a table. Most filters only offer to hide rows. */
export function readFilter(owner: XmlElement, sheet: Sheet) {
  const filter = kid(owner, 'autoFilter');
  const range = kid(filter, 'filterColumn') && rangeOf(filter);
  if (range) sheet.filtered.push(range);
}
