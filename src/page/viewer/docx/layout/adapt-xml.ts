/**
 * The layout library leaves out whatever stands inside content controls, simple fields and a few other wrappers, and
 * several small things besides. This rewrites a part so that it finds everything, and takes out the drawings, which are
 * laid out apart.
 */

import { symbolAt } from '../../../../shared/office/symbols.ts';
import { xmlEsc } from '../../../../shared/office/text.ts';
import { XmlScanner } from '../../../../shared/office/xml-scanner.ts';
import { bool } from '../../../../shared/office/xml-tree.ts';
import { frameText } from './frames.ts';
import { MARK } from './marks.ts';
import { attrOf, localOf, Xml } from './xml.ts';

/** These go with all they hold. */
const DROP = new Set(
  'sdtPr sdtEndPr customXmlPr smartTagPr rPrChange pPrChange tblPrChange trPrChange tcPrChange sectPrChange'.split(
    ' ',
  ),
);
/** Of these the content stays. */
const UNWRAP = new Set('sdt sdtContent customXml smartTag dir bdo'.split(' '));
const RENAME: Record<string, string> = { moveFrom: 'del', moveTo: 'ins' };
const DRAWINGS = new Set('AlternateContent drawing pict object ruby'.split(' '));
const text = (sign: string) => `<t>${sign}</t>`;
const INSTEAD: Record<string, string> = {
  noBreakHyphen: text('\u2011'),
  softHyphen: text('\u00ad'),
  cr: '<br/>',
  ptab: '<tab/>',
  lastRenderedPageBreak: text(MARK.usualBreak),
  footnoteRef: text(MARK.noteNumber),
  endnoteRef: text(MARK.noteNumber),
};

/** What comes in place of a drawing inside its run, and what stands before the paragraph that holds it. */
export interface Replacement {
  inside: string;
  before?: string;
}

/** `replaceDrawing` gets the source of each drawing. */
export function adaptXml(xml: string, replaceDrawing: (source: string) => Replacement): string {
  const pieces: string[] = [];
  /** Where each open paragraph begins in `pieces`. */
  const paragraphs: number[] = [];
  const scanner = new XmlScanner(xml);
  let from = 0;
  /** What a form field shows comes behind the run that it begins in. */
  let formField = '';
  /** Writes something in place of what was just read. */
  const put = (start: number, instead: string) => {
    pieces.push(xml.slice(from, start), instead);
    from = scanner.end;
  };
  /** Goes on behind the element whose start tag was just read, and answers its source. */
  const readElement = () => {
    const { name, start } = scanner;
    let depth = scanner.self ? 0 : 1;
    while (depth && scanner.next())
      if (scanner.kind === 'open' && !scanner.self && scanner.name === name) depth++;
      else if (scanner.kind === 'close' && scanner.name === name) depth--;
    return xml.slice(start, scanner.end);
  };

  const open = (name: string, local: string) => {
    const { start, attrs, self } = scanner;
    if (local === 'p' && name !== 'a:p' && !self) {
      put(start, '');
      from = start;
      paragraphs.push(pieces.length - 1);
    } else if (UNWRAP.has(local)) put(start, '');
    else if (local in RENAME)
      put(start, `<${name.replace(local, RENAME[local]!)}${attrs}${self ? '/' : ''}>`);
    else if (local in INSTEAD || DROP.has(local)) {
      readElement();
      put(start, INSTEAD[local] ?? '');
    } else if (local === 'br' && attrOf(attrs, 'type') === 'page')
      put(start, self ? text(MARK.pageBreak) : '');
    else if (local === 'sym')
      put(
        start,
        text(
          xmlEsc(
            symbolAt(attrOf(attrs, 'font') ?? '', Number.parseInt(attrOf(attrs, 'char') ?? '', 16) || 0x20),
          ),
        ),
      );
    else if (local === 'fldSimple') put(start, fieldStart(attrs) + (self ? fieldMark('end') : ''));
    else if (local === 'fldChar' && !self) formField = readFormField(readElement());
    else if (local === 'pPr') {
      const properties = readElement().replace(
        /<([\w-]+:)?rPrChange[ >][\s\S]*?<\/([\w-]+:)?rPrChange>/g,
        '',
      );
      const frame = frameText(properties);
      if (frame) put(scanner.end, `<r>${text(xmlEsc(frame))}</r>`);
      if (!/:(numPr|pStyle)\b/.test(properties)) return;
      const look = /<([\w-]+:)?rPr>[\s\S]*?<\/([\w-]+:)?rPr>/.exec(properties)?.[0] ?? '';
      put(scanner.end, `<r>${look}${text(MARK.listNumber)}</r>`);
    } else if (DRAWINGS.has(local)) {
      const { inside, before } = replaceDrawing(readElement());
      put(start, inside);
      if (before) pieces[paragraphs[0] ?? 0] += before;
    }
  };
  while (scanner.next()) {
    if (scanner.kind === 'open') open(scanner.name, localOf(scanner.name));
    if (scanner.kind !== 'close') continue;
    const { name, start, end } = scanner;
    const local = localOf(name);
    if (local === 'p' && name !== 'a:p') paragraphs.pop();
    else if (UNWRAP.has(local)) put(start, '');
    else if (local in RENAME) put(start, `</${name.replace(local, RENAME[local]!)}>`);
    else if (local === 'fldSimple') put(start, fieldMark('end'));
    else if (local === 'r' && formField) {
      put(end, formField);
      formField = '';
    }
  }
  return joinRuns(pieces.join('') + xml.slice(from));
}

/** The content of a form field that has none of its own, as a run: a tick, or the chosen item of a list. */
function readFormField(source: string): string {
  const data = Xml.parse(source)?.kid('ffData');
  const box = data?.kid('checkBox');
  const list = data?.kid('ddList');
  if (box) {
    const state = box.kid('checked') ?? box.kid('default');
    return `<r>${text(state && bool(state.attr('val'), true) ? '☒' : '☐')}</r>`;
  }
  if (!list) return '';
  const items = list.kids().filter(({ name }) => name === 'listEntry');
  const chosen = items[(list.kid('result') ?? list.kid('default'))?.num('val') ?? 0]?.attr('val');
  return `<r><rPr><shd val="clear" fill="${FIELD_COLOR}"/></rPr>${text(xmlEsc(chosen || EMPTY))}</r>`;
}
/** Of forms, as Word shades them. */
export const FIELD_COLOR = 'd9dedc';
const EMPTY = '\u2002'.repeat(5);

/** A field of one element becomes one that begins, separates and ends, like all others. */
const fieldMark = (type: string) => `<r><fldChar fldCharType="${type}"/></r>`;
const fieldStart = (attrs: string) =>
  `${fieldMark('begin')}<r><instrText>${xmlEsc(attrOf(attrs, 'instr') ?? '')}</instrText></r>${fieldMark('separate')}`;

/**
 * Word parts a text wherever somebody has worked on it. Pieces that look alike become one again, which can spare most of
 * the elements.
 */
function joinRuns(xml: string): string {
  const prefix = /<([\w-]+:)r[ >]/.exec(xml)?.[1] ?? '';
  const [tag, properties, endOfProperties, close] = ['<*r', '<*rPr>', '</*rPr>', '</*r>'].map(part =>
    part.replace('*', prefix),
  ) as [string, string, string, string];
  const pieces: string[] = [];
  let from = 0;
  let before = { look: '', end: -1 };
  for (let start = xml.indexOf(tag); start >= 0; start = xml.indexOf(tag, start + 1)) {
    const sign = xml[start + tag.length];
    if (sign !== ' ' && sign !== '>') continue;
    let content = xml.indexOf('>', start) + 1;
    const end = xml.indexOf(close, start);
    if (end < 0) break;
    if (xml[content - 2] === '/') continue;
    let look = '';
    if (xml.startsWith(properties, content)) {
      const endOfLook = xml.indexOf(endOfProperties, content) + endOfProperties.length;
      look = xml.slice(content, endOfLook);
      content = endOfLook;
    }
    // The library passes over a whole run for the sake of a field's mark in it.
    const isText = !/fldChar|instrText/.test(xml.slice(content, end));
    if (before.end >= 0 && isText && look === before.look && isGap(xml, before.end + close.length, start)) {
      pieces.push(xml.slice(from, before.end));
      from = content;
    }
    before = { look, end: isText ? end : -1 };
    start = end;
  }
  return pieces.join('') + xml.slice(from);
}

/** Whether nothing but proofing marks stands between two places. */
const isGap = (xml: string, from: number, to: number) =>
  from === to || (to - from < 200 && /^(<[\w-]*:?proofErr[^<>]*>)+$/.test(xml.slice(from, to)));
