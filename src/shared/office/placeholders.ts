/**
 * The variables of a template: "{{key}}" or "{{key|Label}}" in the text of a Word or Excel part. A word processor may
 * spread one over several runs of formatting, so it's looked for in the whole paragraph or string. Everything else of
 * the part stays to the letter.
 */
import { cut } from '../cut.ts';
import { Splicer } from './splicer.ts';
import { cleanDocText, xmlEsc } from './text.ts';
import { decodeEntities, XmlScanner } from './xml-scanner.ts';

export type TemplateKind = 'docx' | 'xlsx';

/** What holds text together, what holds the text itself, and what is passed over. */
const ELEMENTS = {
  docx: { units: ['w:p'], text: 'w:t', skipped: null },
  xlsx: { units: ['si', 'is'], text: 't', skipped: 'rPh' }, // how a string is read aloud
};

/** The whole element of a text, from its start tag to its end tag. */
interface TextNode {
  start: number;
  end: number;
  attrs: string;
  text: string;
}

/** The paragraphs or strings that hold text. One inside another, such as a text box, comes first. */
function* unitsOf(
  xml: string,
  kind: TemplateKind,
  isUsed = (_string: number) => true,
): Generator<TextNode[]> {
  const { units, text, skipped } = ELEMENTS[kind];
  const scanner = new XmlScanner(xml);
  const open: TextNode[][] = [];
  let strings = -1;
  const lastSkipped = skipped ? xml.lastIndexOf(`</${skipped}>`) : -1;
  while (scanner.next()) {
    if (scanner.kind !== 'open' && scanner.kind !== 'close') continue;
    const { name, self } = scanner;
    if (units.includes(name)) {
      if (scanner.kind === 'close') {
        const unit = open.pop();
        if (unit?.length && (name !== 'si' || isUsed(strings))) yield unit;
        continue;
      }
      if (name === 'si') strings++;
      if (!self) open.push([]);
    } else if (scanner.kind === 'close' || self) continue;
    else if (name === skipped && scanner.end <= lastSkipped)
      scanner.end = xml.indexOf(`</${skipped}>`, scanner.end);
    else if (name === text) {
      const { start, end: from, attrs } = scanner;
      const to = xml.indexOf('<', from);
      // An element that holds anything but text is left alone.
      if (to < 0 || !xml.startsWith(`</${text}>`, to)) continue;
      scanner.end = to + text.length + 3;
      open.at(-1)?.push({ start, end: scanner.end, attrs, text: decodeEntities(xml.slice(from, to)) });
    }
  }
}

const SPACE = String.raw`\p{White_Space}*`;
const VAR_SRC = String.raw`\{\{${SPACE}([\p{L}\p{M}\p{N}_]{1,40})${SPACE}(?:\|([^{}|]{1,60}))?\}\}`;

interface Placeholder {
  key: string;
  /** Empty where the template gives none. */
  label: string;
  /** Its place in the text of its paragraph or string. */
  start: number;
  end: number;
}

function matchesOf(unit: readonly TextNode[]): Placeholder[] {
  const text = unit.map(node => node.text).join('');
  if (!text.includes('{{')) return [];
  return [...text.matchAll(new RegExp(VAR_SRC, 'gu'))].map(match => ({
    key: match[1]!.normalize(),
    label: match[2]?.trim() ?? '',
    start: match.index,
    end: match.index + match[0].length,
  }));
}

/** Names in double braces that hold blanks or other signs: they are no variables, and whoever wrote them expects some. */
export function* misnamed(
  xml: string,
  kind: TemplateKind,
  isUsed?: (string: number) => boolean,
): Generator<string> {
  for (const unit of unitsOf(xml, kind, isUsed)) {
    const text = unit.map(node => node.text).join('');
    if (!text.includes('{{')) continue;
    for (const [braces] of text.matchAll(/\{\{[^{}]{1,100}\}\}/g)) if (!wholeVariable(braces)) yield braces;
  }
}

/** The key of a text that is one variable and nothing else. */
export const wholeVariable = (text: string): string | undefined =>
  new RegExp(`^${VAR_SRC}$`, 'u').exec(text.trim())?.[1]?.normalize();

export const scanXml = (
  xml: string,
  kind: TemplateKind,
  isUsed?: (string: number) => boolean,
): Placeholder[] => [...unitsOf(xml, kind, isUsed)].flatMap(matchesOf);

/** The shared strings that the cells of a sheet show. */
export function* stringsOf(sheet: string): Generator<number> {
  const scanner = new XmlScanner(sheet);
  let isShared = false;
  while (scanner.next()) {
    if (scanner.kind !== 'open') continue;
    if (scanner.name === 'c') isShared = /\st\s*=\s*["']s["']/.test(scanner.attrs);
    else if (isShared && scanner.name === 'v')
      yield Number.parseInt(sheet.slice(scanner.end, scanner.end + 12), 10);
  }
}

const MAX_VALUE = 2000;

/** A typed value as a document can hold it. */
export const cleanValue = (value: string): string => cut(cleanDocText(value), MAX_VALUE);

export interface Filled {
  /** How many placeholders have got a value. */
  replaced: number;
  /** Keys whose value is blank. */
  empty: Set<string>;
  /** Keys without a value; they stay in the text. */
  unknown: Set<string>;
}

/** Puts the values into a part. Each stands in the run in which its variable begins, and looks like that. */
export function fillXml(
  xml: string,
  kind: TemplateKind,
  values: ReadonlyMap<string, string>,
): Filled & { xml: string } {
  const filled: Filled = { replaced: 0, empty: new Set(), unknown: new Set() };
  const result = new Splicer(xml);
  for (const unit of unitsOf(xml, kind)) {
    const active: Given[] = [];
    for (const match of matchesOf(unit)) {
      const value = values.get(match.key);
      if (value === undefined) {
        filled.unknown.add(match.key);
        continue;
      }
      const clean = cleanValue(value);
      if (!clean.trim()) filled.empty.add(match.key);
      filled.replaced++;
      active.push({ ...match, value: clean });
    }
    for (const { node, pieces } of changedNodes(unit, active))
      result.put(node.start, node.end, textElement(node, pieces, kind));
  }
  return { ...filled, xml: String(result) };
}

type Given = Placeholder & { value: string };
/** Text of the template, or a value that stands in its place. */
type Piece = { own: string } | { value: string };

/** Both lists are in the order of the text, so one walk through them is enough. */
function* changedNodes(unit: readonly TextNode[], active: readonly Given[]) {
  let first = 0;
  let nodeStart = 0;
  for (const node of unit) {
    const nodeEnd = nodeStart + node.text.length;
    const own = (from: number, to: number) => ({ own: node.text.slice(from - nodeStart, to - nodeStart) });
    while (first < active.length && active[first]!.end <= nodeStart) first++;
    const pieces: Piece[] = [];
    let at = nodeStart;
    for (let i = first; i < active.length && active[i]!.start < nodeEnd; i++) {
      const { start, end, value } = active[i]!;
      if (start >= nodeStart) pieces.push(own(at, start), { value });
      at = Math.min(end, nodeEnd);
    }
    if (at > nodeStart || pieces.length) yield { node, pieces: [...pieces, own(at, nodeEnd)] };
    nodeStart = nodeEnd;
  }
}

const escaped = (text: string) =>
  xmlEsc(text).replaceAll('"', '&quot;').replaceAll("'", '&apos;').replaceAll('\r', '&#13;');

function textElement({ attrs }: TextNode, pieces: readonly Piece[], kind: TemplateKind): string {
  const name = ELEMENTS[kind].text;
  const preserve = 'xml:space="preserve"';
  const others = attrs.replace(/\sxml:space\s*=\s*(?:"[^"]*"|'[^']*')/g, '');
  // Word has elements of its own for these.
  const between = (sign: string) => `</${name}><w:${sign}/><${name} ${preserve}>`;
  const content = pieces.map(piece => {
    if ('own' in piece) return escaped(piece.own);
    const value = escaped(piece.value);
    return kind === 'docx' ? value.replaceAll('\n', between('br')).replaceAll('\t', between('tab')) : value;
  });
  return `<${name}${others} ${preserve}>${content.join('')}</${name}>`;
}
