/**
 * Reads XML tag by tag. Upon it stand two trees: the strict one of `xml-nodes.ts` knows the place of everything, for parts
 * that are changed; the patient one of `xml-tree.ts` makes the best of any text, for parts that are only shown. None knows
 * document types or expands declared entities, and their time grows with the text alone, whatever a hostile file holds.
 */
import { APOSTROPHE, BANG, GT, LT, QUESTION, QUOTE, SLASH } from './xml-signs.ts';

/** The text isn't well-formed, or holds something that can't be read safely. */
export class XmlError extends Error {
  readonly code = 'xml';
  constructor(what: string, at?: number) {
    super(`XML: ${what}${at === undefined ? '' : ` @${at}`}`);
  }
}

type XmlToken = 'open' | 'close' | '#text' | '#comment' | '#cdata' | '#pi';

const isSpace = (sign: number) => sign === 32 || (sign >= 9 && sign <= 13);

/** Goes through a text token by token and allocates nothing, so that it suits parts of any size. */
export class XmlScanner {
  kind: XmlToken = '#text';
  /** The token stands from `start` up to `end`. */
  start = 0;
  end = 0;
  /** Of start and end tags: where the name ends. */
  nameEnd = 0;
  /** Of start tags: whether the element ends with them. */
  self = false;
  constructor(
    readonly text: string,
    from = 0,
  ) {
    this.end = from;
  }

  /** False at the end of the text. */
  next(): boolean {
    const { text } = this;
    const start = this.end;
    this.start = start;
    if (start >= text.length) return false;
    if (text.charCodeAt(start) !== LT) {
      const next = text.indexOf('<', start);
      this.kind = '#text';
      this.end = next < 0 ? text.length : next;
      return true;
    }
    const sign = text.charCodeAt(start + 1);
    if (sign === SLASH) this.readEndTag();
    else if (sign === QUESTION) this.readUntil('#pi', '?>', 2, 'pi');
    else if (sign !== BANG) this.readStartTag();
    else if (text.startsWith('<!--', start)) this.readUntil('#comment', '-->', 4, 'comment');
    else if (text.startsWith('<![CDATA[', start)) this.readUntil('#cdata', ']]>', 9, 'cdata');
    else throw new XmlError('doctype', start);
    return true;
  }

  /** The qualified name of a tag, as written. */
  get name(): string {
    return this.text.slice(this.start + (this.kind === 'close' ? 2 : 1), this.nameEnd);
  }
  /** What a start tag says after its name. */
  get attrs(): string {
    return this.text.slice(this.nameEnd, this.end - (this.self ? 2 : 1));
  }

  private readUntil(kind: XmlToken, closing: string, opening: number, what: string) {
    const end = this.text.indexOf(closing, this.start + opening);
    if (end < 0) throw new XmlError(what, this.start);
    this.kind = kind;
    this.end = end + closing.length;
  }

  private readEndTag() {
    const { text } = this;
    const end = text.indexOf('>', this.start);
    if (end < 0) throw new XmlError('close', this.start);
    this.kind = 'close';
    this.end = end + 1;
    this.nameEnd = end;
    while (isSpace(text.charCodeAt(this.nameEnd - 1))) this.nameEnd--;
  }

  private readStartTag() {
    const { text, start } = this;
    const at = tagEnd(text, start + 1);
    if (at >= text.length) throw new XmlError('open', start);
    if (text.charCodeAt(at) === LT) throw new XmlError('lt in tag', at);
    this.kind = 'open';
    this.end = at + 1;
    this.nameEnd = start + 1;
    for (let sign = text.charCodeAt(this.nameEnd); this.nameEnd < at; sign = text.charCodeAt(++this.nameEnd))
      if (sign === SLASH || isSpace(sign)) break;
    if (this.nameEnd === start + 1) throw new XmlError('name', start);
    this.self = text.charCodeAt(at - 1) === SLASH;
  }
}

/** The ">" of a tag, or the "<" that breaks it off; the text's length when neither comes outside quotes. */
export function tagEnd(text: string, from: number): number {
  for (let at = from; at < text.length; at++) {
    const sign = text.charCodeAt(at);
    if (sign === GT || sign === LT) return at;
    if (sign === QUOTE || sign === APOSTROPHE) at = text.indexOf(sign === QUOTE ? '"' : "'", at + 1);
    if (at < 0) break;
  }
  return text.length;
}

export const PREDEFINED: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

/** Resolves references; a bare "&" stays. */
export function decodeEntities(text: string): string {
  if (!text.includes('&')) return text;
  return text.replace(
    /&(?:#x([\da-f]+)|#(\d+)|([a-z]+))(;?)/gi,
    (found, hex?: string, decimal?: string, name?: string, end?: string) => {
      if (found.startsWith('&#X')) return found;
      if (!end) throw new XmlError(`entity ${found.slice(0, 40)}`);
      if (name !== undefined) {
        if (!Object.hasOwn(PREDEFINED, name)) throw new XmlError(`entity &${name.slice(0, 40)};`);
        return PREDEFINED[name]!;
      }
      const point = hex === undefined ? Number(decimal) : Number.parseInt(hex, 16);
      if (point > 0x10ffff) throw new XmlError('char ref');
      return String.fromCodePoint(point);
    },
  );
}

/** The attributes of a start tag. Values without quotes are passed over; of two with one name the later counts. */
export function attrMap(attrs: string, decode = decodeEntities): Map<string, string> {
  const found = new Map<string, string>();
  let from = 0;
  for (let equals = attrs.indexOf('='); equals >= 0; equals = attrs.indexOf('=', from)) {
    let nameEnd = equals;
    while (nameEnd > from && isSpace(attrs.charCodeAt(nameEnd - 1))) nameEnd--;
    let name = nameEnd;
    while (name > from && !isSpace(attrs.charCodeAt(name - 1))) name--;
    let value = equals + 1;
    while (isSpace(attrs.charCodeAt(value))) value++;
    from = value;
    const quote = attrs[value];
    if (quote !== '"' && quote !== "'") continue;
    const end = attrs.indexOf(quote, value + 1);
    if (end < 0) break;
    if (name < nameEnd) found.set(attrs.slice(name, nameEnd), decode(attrs.slice(value + 1, end)));
    from = end + 1;
  }
  return found;
}

/** The local names of all elements in their order, with their attributes: enough for most small parts. */
export function* startTags(xml: string): Generator<{ name: string; attrs: Map<string, string> }> {
  const scanner = new XmlScanner(xml);
  while (scanner.next())
    if (scanner.kind === 'open')
      yield { name: scanner.name.replace(/^.*:/, ''), attrs: attrMap(scanner.attrs) };
}
