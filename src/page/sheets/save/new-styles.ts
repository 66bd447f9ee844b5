import { UNPACKED } from '../../../shared/office/limits.ts';
import { Splicer } from '../../../shared/office/splicer.ts';
import { xmlEsc } from '../../../shared/office/text.ts';
import { elems, parseNodes, type XmlNode } from '../../../shared/office/xml-nodes.ts';
import { attrMap } from '../../../shared/office/xml-scanner.ts';
import type { Change, ZipPackage } from '../../../shared/office/zip.ts';
import { builtinFmt, OWN_FMTS } from '../numbers/format-ids.ts';
import { partsOfStyle } from '../reader/styles.ts';
import { declared } from './sheet-part.ts';
import { filled, localName, withAttributes } from './tags.ts';

const listIn = (root: XmlNode, name: string) => elems(root).find(list => localName(list.name) === name);

/** The numbers that a workbook has for the styles which `withFormat` made for edits. It gets those that it lacks. */
export async function addStyles(
  zip: ZipPackage,
  path: string | undefined,
  used: ReadonlySet<number>,
  changes: Map<string, Change>,
): Promise<ReadonlyMap<number, number>> {
  const numbers = new Map<number, number>();
  for (const style of used) if (partsOfStyle(style).numFmtId !== undefined) numbers.set(style, 0);
  const part = path && numbers.size ? zip.entry(path) : null;
  if (!part) return numbers;
  const xml = await zip.text(part, UNPACKED.part);
  const root = elems(parseNodes(xml))[0]!;
  const list = listIn(root, 'cellXfs');
  const styles = (list ? elems(list) : []).map(({ start, end }) => xml.slice(start, end));
  const count = styles.length;
  if (!count) return numbers;
  const result = new Splicer(xml);
  const formats = declareFormats([...numbers.keys()], root, result);
  for (const style of numbers.keys()) {
    const { base, numFmtId = 0 } = partsOfStyle(style);
    const id = formats.get(numFmtId) ?? numFmtId;
    const own = (styles[base] ?? styles[0]!).replace(/^<[^>]*>/, tag =>
      withAttributes(tag, { numFmtId: String(id), applyNumberFormat: '1' }),
    );
    const same = styles.indexOf(own);
    numbers.set(style, same < 0 ? styles.push(own) - 1 : same);
  }
  if (styles.length === count) return numbers;
  const tag = withAttributes(xml.slice(list!.start, list!.openEnd), { count: String(styles.length) });
  result.put(list!.start, list!.end, filled(tag, styles.join('')));
  changes.set(part.name, declared(String(result)));
  return numbers;
}

/** Up to here, formats mean the same in each workbook. */
const LAST_USUAL = 163;
/** The numbers that formats without an id have in a workbook, which says what they mean. */
function declareFormats(styles: number[], root: XmlNode, xml: Splicer): ReadonlyMap<number, number> {
  const ids = new Map<number, number>();
  const own = new Set(styles.map(style => partsOfStyle(style).numFmtId!).filter(id => id >= OWN_FMTS));
  if (!own.size) return ids;
  const list = listIn(root, 'numFmts');
  const known = list ? elems(list) : [];
  const texts = known.map(({ start, end }) => xml.source.slice(start, end));
  const taken = [...xml.source.matchAll(/numFmtId\s*=\s*["'](\d+)/g)].map(([, id]) => Number(id));
  let last = Math.max(LAST_USUAL, ...new Set(taken));
  const prefix = root.name.slice(0, -'styleSheet'.length);
  for (const id of own) {
    const code = builtinFmt(id);
    const same = known.map(({ attrs }) => attrMap(attrs)).find(a => a.get('formatCode') === code);
    ids.set(id, same ? Number(same.get('numFmtId')) : ++last);
    if (!same)
      texts.push(
        `<${prefix}numFmt numFmtId="${last}" formatCode="${xmlEsc(code).replaceAll('"', '&quot;')}"/>`,
      );
  }
  if (texts.length === known.length) return ids;
  const { start, end } = list ?? { start: root.openEnd, end: root.openEnd };
  xml.put(start, end, filled(`<${prefix}numFmts count="${texts.length}">`, texts.join('')));
  return ids;
}
