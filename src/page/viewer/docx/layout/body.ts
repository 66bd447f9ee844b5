/** Parts a long text, so that its first pages are there soon and the window answers while the others are made. */

import { type XmlNode, XmlReader } from '../../../../shared/office/xml-nodes.ts';
import { XmlScanner } from '../../../../shared/office/xml-scanner.ts';
import { ZipError } from '../../../../shared/office/zip.ts';
import { localOf } from './xml.ts';

/** So many characters are laid out at a time; a page has about ten thousand. */
const FIRST = 120_000;
const OTHERS = 250_000;

/** Whole paragraphs and rows of the text. */
export interface Piece {
  xml: string;
  /** It begins with further rows of the table that the one before ends with. */
  goesOn: boolean;
  isLast: boolean;
}

export interface Body {
  /** What stands before the text, and behind it. */
  head: string;
  tail: string;
  /** The sources of all section properties, the document's own at the end. */
  sections: string[];
  pieces(): Generator<Piece>;
}

/**
 * Beyond any real document: a file of a few kilobytes can hold millions of paragraphs, or one that takes the browser
 * minutes.
 */
const MOST_PARAGRAPHS = 100_000;
const LONGEST_PIECE = 4_000_000;
const MOST_SECTIONS = 3000;

function checkLength(xml: string, prefix: string) {
  let count = 0;
  const tag = `<${prefix}p`;
  for (let at = xml.indexOf(tag); at >= 0; at = xml.indexOf(tag, at + 1))
    if (' />'.includes(xml[at + tag.length] ?? '-') && ++count > MOST_PARAGRAPHS)
      throw new ZipError('tooBig');
}

export function readBody(xml: string): Body {
  const reader = new XmlReader(xml);
  const root = reader.nextChild(reader.root);
  let body = root && reader.nextChild(root);
  while (body && localOf(body.name) !== 'body') body = reader.nextChild(root!);
  if (!root || !body) throw new Error('no body');
  // Only the first one is text, but the sections of all would be measured.
  if (xml.includes(`<${body.name}`, body.openEnd)) throw new ZipError('damaged');
  checkLength(xml, body.name.slice(0, -4));
  const head = xml.slice(0, root.openEnd) + xml.slice(body.start, body.openEnd);
  return {
    head,
    tail: `</${body.name}></${root.name}>`,
    sections: sectionsOf(xml),
    pieces: () => pieces(xml, reader, body),
  };
}

/** Tracked changes hold earlier properties inside the present ones. */
function sectionsOf(xml: string): string[] {
  const found: string[] = [];
  const tag = /<([\w-]+:)?sectPr[ />]/g;
  for (let match = tag.exec(xml); match; match = tag.exec(xml)) {
    const scanner = new XmlScanner(xml, match.index);
    let depth = 0;
    do {
      if (!scanner.next()) break;
      if (scanner.kind === 'open' && !scanner.self) depth++;
      if (scanner.kind === 'close') depth--;
    } while (depth);
    if (found.push(xml.slice(match.index, scanner.end)) > MOST_SECTIONS) throw new ZipError('tooBig');
    tag.lastIndex = scanner.end;
  }
  return found;
}

function* pieces(xml: string, reader: XmlReader, body: XmlNode) {
  let from = body.openEnd;
  let most = FIRST;
  /** Around rows that are cut off from their table. */
  let open = '';
  const piece = (to: number, close = '') => {
    if (to - from > LONGEST_PIECE) throw new ZipError('tooBig');
    const found = { xml: open + xml.slice(from, to) + close, goesOn: open !== '', isLast: false };
    from = to;
    most = OTHERS;
    return found;
  };
  for (let block = reader.nextChild(body); block; block = reader.nextChild(body)) {
    if (block.start - from > most) yield piece(block.start);
    if (localOf(block.name) !== 'tbl') continue;
    let table = '';
    for (let row = reader.nextChild(block); row; row = reader.nextChild(block)) {
      if (localOf(row.name) !== 'tr') continue;
      table ||= xml.slice(block.start, row.start);
      if (row.start - from <= most || row.start - block.start < table.length + 1) continue;
      yield piece(row.start, `</${block.name}>`);
      open = table.replace(/<[^<>]*tblLook[^<>]*>/, ''); // its first row isn't that of the table
    }
    if (open) {
      yield piece(block.end);
      open = '';
    }
  }
  yield { ...piece(body.closeStart), isLast: true };
}
