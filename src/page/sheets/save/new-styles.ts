import { UNPACKED } from '../../../shared/office/limits.ts';
import { Splicer } from '../../../shared/office/splicer.ts';
import { elems, parseNodes } from '../../../shared/office/xml-nodes.ts';
import type { Change, ZipPackage } from '../../../shared/office/zip.ts';
import type { EditsBySheet } from '../edits/cell-edits.ts';
import { partsOfStyle } from '../reader/styles.ts';
import { declared } from './sheet-part.ts';
import { filled, localName, withAttributes } from './tags.ts';

/** The numbers that a workbook has for the styles which `withFormat` made for edits. It gets those that it lacks. */
export async function addStyles(
  zip: ZipPackage,
  path: string | undefined,
  edits: EditsBySheet,
  changes: Map<string, Change>,
): Promise<ReadonlyMap<number, number>> {
  const numbers = new Map<number, number>();
  for (const cells of edits.values())
    for (const { style = 0 } of cells.values())
      if (partsOfStyle(style).numFmtId !== undefined) numbers.set(style, 0);
  const part = path && numbers.size ? zip.entry(path) : null;
  if (!part) return numbers;
  const xml = await zip.text(part, UNPACKED.part);
  const list = elems(elems(parseNodes(xml))[0]!).find(({ name }) => localName(name) === 'cellXfs');
  const styles = (list ? elems(list) : []).map(({ start, end }) => xml.slice(start, end));
  const count = styles.length;
  if (!count) return numbers;
  for (const style of numbers.keys()) {
    const { base, numFmtId } = partsOfStyle(style);
    const own = (styles[base] ?? styles[0]!).replace(/^<[^>]*>/, tag =>
      withAttributes(tag, { numFmtId: String(numFmtId), applyNumberFormat: '1' }),
    );
    const same = styles.indexOf(own);
    numbers.set(style, same < 0 ? styles.push(own) - 1 : same);
  }
  if (styles.length === count) return numbers;
  const result = new Splicer(xml);
  const tag = withAttributes(xml.slice(list!.start, list!.openEnd), { count: String(styles.length) });
  result.put(list!.start, list!.end, filled(tag, styles.join('')));
  changes.set(part.name, declared(String(result)));
  return numbers;
}
