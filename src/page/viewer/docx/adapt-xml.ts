/**
 * The layout library leaves out whatever stands inside content controls, simple fields and a few other wrappers. This
 * rewrites a part so that it finds everything, and takes out the drawings, which are laid out apart.
 */
import { xmlEsc } from '../../../shared/office/text.ts';
import { attrMap, XmlScanner } from '../../../shared/office/xml-scanner.ts';

/** These go with all they hold. */
const DROP = new Set([
  'sdtPr',
  'sdtEndPr',
  'customXmlPr',
  'smartTagPr',
  'rPrChange',
  'pPrChange',
  'tblPrChange',
]);
/** Of these the content stays. */
const UNWRAP = new Set(['sdt', 'sdtContent', 'customXml', 'smartTag', 'dir', 'bdo']);
const RENAME: Record<string, string> = { moveFrom: 'del', moveTo: 'ins' };
const DRAWINGS = new Set(['AlternateContent', 'drawing', 'pict', 'object', 'ruby']);

/** What comes in place of a drawing inside its run, and what stands before the paragraph that holds it. */
export interface Replacement {
  inside: string;
  before?: string;
}

const localOf = (name: string) => name.slice(name.indexOf(':') + 1);

export function adaptXml(xml: string, replaceDrawing: (source: string) => Replacement): string {
  const pieces: string[] = [];
  /** Where each open paragraph begins in `pieces`. */
  const paragraphs: number[] = [];
  const scanner = new XmlScanner(xml);
  let from = 0;
  /** Writes what stands before the current token, then something in its place. */
  const put = (text: string) => {
    pieces.push(xml.slice(from, scanner.start), text);
    from = scanner.end;
  };
  /** Goes on behind the end of the element whose start tag was just read. */
  const skipElement = () => {
    const { name } = scanner;
    let depth = scanner.self ? 0 : 1;
    while (depth && scanner.next())
      if (scanner.kind === 'open' && !scanner.self && scanner.name === name) depth++;
      else if (scanner.kind === 'close' && scanner.name === name) depth--;
  };
  while (scanner.next()) {
    const { kind } = scanner;
    if (kind !== 'open' && kind !== 'close') continue;
    const { name, start } = scanner;
    const local = localOf(name);
    if (local === 'p' && name !== 'a:p') {
      if (kind === 'close') paragraphs.pop();
      else if (!scanner.self) {
        pieces.push(xml.slice(from, start));
        from = start;
        paragraphs.push(pieces.length);
        pieces.push('');
      }
    } else if (UNWRAP.has(local)) put('');
    else if (local in RENAME) {
      const prefix = name.slice(0, -local.length);
      put(kind === 'close' ? `</${prefix}${RENAME[local]}>` : `<${prefix}${RENAME[local]}${scanner.attrs}>`);
    } else if (local === 'fldSimple')
      put(
        (kind === 'open' ? fieldStart(scanner.attrs) : '') +
          (kind === 'close' || scanner.self ? fieldMark('end') : ''),
      );
    else if (kind === 'open' && DROP.has(local)) {
      put('');
      skipElement();
      from = scanner.end;
    } else if (kind === 'open' && DRAWINGS.has(local)) {
      put('');
      skipElement();
      const { inside, before } = replaceDrawing(xml.slice(start, scanner.end));
      pieces.push(inside);
      if (before) pieces[paragraphs[0] ?? 0] += before;
      from = scanner.end;
    }
  }
  return pieces.join('') + xml.slice(from);
}

/** A field of one element becomes one that begins, separates and ends, like all others. */
const fieldMark = (type: string) => `<r><fldChar fldCharType="${type}"/></r>`;
function fieldStart(attrs: string): string {
  const instruction = [...attrMap(attrs)].find(([name]) => localOf(name) === 'instr')?.[1] ?? '';
  return `${fieldMark('begin')}<r><instrText>${xmlEsc(instruction)}</instrText></r>${fieldMark('separate')}`;
}
