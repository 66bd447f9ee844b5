/** The parts around the worksheets, as far as saving needs them. */
import { UNPACKED } from '../../../shared/office/limits.ts';
import { mainPart, readRelationships } from '../../../shared/office/relationships.ts';
import { Splicer } from '../../../shared/office/splicer.ts';
import { elems, parseNodes, type XmlNode } from '../../../shared/office/xml-nodes.ts';
import { attrMap, startTags, XmlError } from '../../../shared/office/xml-scanner.ts';
import type { ZipPackage } from '../../../shared/office/zip.ts';
import type { TableEnds } from '../edits/table-rows.ts';
import { decodeRange, refOf } from '../reader/references.ts';
import type { Range } from '../types.ts';
import { declared } from './sheet-part.ts';
import { localName, withAttributes } from './tags.ts';

export interface SheetsPackage {
  /** The path of the workbook's own part. */
  workbook: string;
  /** In the workbook's order; no path for a sheet that is missing or lies outside the package. */
  sheets: { name: string; path: string | null; isWorksheet: boolean }[];
  calcChains: string[];
  styles?: string;
}

/** Its words are those of all parts that can't be read. */
export async function orBroken<T>(reading: Promise<T>): Promise<T> {
  try {
    return await reading;
  } catch (error) {
    throw error instanceof XmlError ? new Error('XML parse error') : error;
  }
}

export const textOfPart = async (zip: ZipPackage, path: string): Promise<string | null> => {
  const entry = zip.entry(path);
  return entry ? zip.text(entry, UNPACKED.part) : null;
};

export async function readXlsxPackage(zip: ZipPackage): Promise<SheetsPackage> {
  const workbook = await mainPart(zip);
  const xml = workbook && (await textOfPart(zip, workbook));
  if (!xml) throw new Error('workbook not found');
  const rels = await readRelationships(zip, workbook);
  const found: SheetsPackage = { workbook, sheets: [], calcChains: [] };
  for (const { kind, path } of rels)
    if (kind === 'calcChain' && path) found.calcChains.push(path);
    else if (kind === 'styles') found.styles = path;
  for (const { name, attrs } of startTags(xml)) {
    if (name !== 'sheet') continue;
    const id = attrs.get('r:id') ?? [...attrs].find(([key]) => key.endsWith(':id'))?.[1];
    const rel = rels.find(rel => rel.id === id);
    found.sheets.push({
      name: attrs.get('name') ?? '',
      path: rel?.path ?? null,
      isWorksheet: rel?.kind === 'worksheet',
    });
  }
  return found;
}

/** What edits are numbered by must be the sheets of the package. */
export function checkPackageMatches({ sheets }: SheetsPackage, names: readonly string[]) {
  if (sheets.length !== names.length || sheets.some(({ name }, index) => name !== names[index]))
    throw new Error('sheet list mismatch');
}

const PIVOT = { rows: 5000, cols: 500 };

/** Heads and totals of tables, and whole pivot tables: another part says the same, and would no longer match. */
export async function lockedCellsForSheet(zip: ZipPackage, sheet: string): Promise<Range[]> {
  const locked: Range[] = [];
  for (const { kind, path } of await readRelationships(zip, sheet)) {
    const isTable = kind === 'table';
    if (!path || !(isTable || kind === 'pivotTable')) continue;
    const xml = await textOfPart(zip, path);
    if (!xml) continue;
    const tags = startTags(xml);
    const root = tags.next().value?.attrs as Map<string, string> | undefined;
    if (isTable) locked.push(...tableHeads(root));
    else {
      let area: Range | null = null;
      for (const { name, attrs } of tags)
        if (name === 'location') {
          area = decodeRange(attrs.get('ref') ?? '');
          break;
        }
      if (area)
        locked.push({
          ...area,
          r1: Math.min(area.r1, area.r0 + PIVOT.rows - 1),
          c1: Math.min(area.c1, area.c0 + PIVOT.cols - 1),
        });
    }
  }
  return locked;
}

function tableHeads(table: Map<string, string> | undefined): Range[] {
  const area = decodeRange(table?.get('ref') ?? '');
  if (!area) return [];
  const rows = (name: string, usual: number) =>
    table!.has(name) ? Number.parseInt(table!.get(name)!, 10) || 0 : usual;
  return [
    { ...area, r1: area.r0 + rows('headerRowCount', 1) - 1 },
    { ...area, r0: area.r1 - rows('totalsRowCount', 0) + 1 },
  ].filter(({ r0, r1 }) => r1 >= r0);
}

/** The parts of tables that have more rows now. Their filters reach as far. */
export async function grownTables(
  zip: ZipPackage,
  sheet: string | null,
  ends: TableEnds,
): Promise<[part: string, xml: string][]> {
  const grown: [string, string][] = [];
  for (const { kind, path } of sheet ? await readRelationships(zip, sheet) : []) {
    const xml = kind === 'table' && path ? await textOfPart(zip, path) : null;
    if (!xml) continue;
    const table = rootOf(xml);
    const attrs = attrMap(table.attrs);
    const end = ends.get(attrs.get('displayName') ?? attrs.get('name') ?? '');
    if (end === undefined) continue;
    const result = new Splicer(xml);
    for (const node of [table, ...elems(table).filter(({ name }) => localName(name) === 'autoFilter')]) {
      const { r0, c0, c1 } = decodeRange(attrMap(node.attrs).get('ref') ?? '')!;
      const ref = `${refOf(r0, c0)}:${refOf(end, c1)}`;
      result.put(node.start, node.openEnd, withAttributes(xml.slice(node.start, node.openEnd), { ref }));
    }
    grown.push([zip.entry(path!)!.name, declared(String(result))]);
  }
  return grown;
}

/** They stand behind `calcPr` in the order that the format prescribes. */
const BEHIND_CALC = new Set([
  ...['oleSize', 'customWorkbookViews', 'pivotCaches', 'smartTagPr', 'smartTagTypes', 'webPublishing'],
  ...['fileRecoveryPr', 'webPublishObjects', 'extLst'],
]);

const rootOf = (xml: string): XmlNode => {
  const root = elems(parseNodes(xml))[0];
  if (!root) throw new XmlError('no element');
  return root;
};

/** The next program that opens the workbook calculates all its formulas. */
export function setFullCalcOnLoad(xml: string): string {
  const root = rootOf(xml);
  const result = new Splicer(xml);
  const found = elems(root).find(({ name }) => localName(name) === 'calcPr');
  if (found) {
    const tag = xml.slice(found.start, found.openEnd);
    result.put(found.start, found.openEnd, withAttributes(tag, { fullCalcOnLoad: '1' }));
  } else {
    const next = elems(root).find(({ name }) => BEHIND_CALC.has(localName(name)));
    const at = next?.start ?? root.closeStart;
    const prefix = root.name.slice(0, -localName(root.name).length);
    result.put(at, at, `<${prefix}calcPr fullCalcOnLoad="1"/>`);
  }
  return declared(String(result));
}

/** Takes away the children of the root that a test picks by their attributes; null when there are none. */
export function withoutChildren(xml: string, isGone: (attrs: Map<string, string>) => boolean): string | null {
  const gone = elems(rootOf(xml)).filter(({ attrs }) => isGone(attrMap(attrs)));
  if (!gone.length) return null;
  const result = new Splicer(xml);
  for (const { start, end } of gone) result.put(start, end, '');
  return declared(String(result));
}
