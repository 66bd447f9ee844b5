/**
 * Reads the small parts of an Office file as a tree. Files come from many programs and out of many mails, so nothing
 * here fails: what isn't markup is text, stray end tags are passed over, and time and memory grow with the text alone.
 * No document type is read, and no entity that a file declares is ever expanded.
 */
import { attrMap, PREDEFINED, tagEnd } from './xml-scanner.ts';

const REFERENCE = /&(?:(amp|lt|gt|quot|apos)|#[xX]([\da-fA-F]{1,6})|#(\d{1,7}));/g;

/** Resolves references once; unknown ones stay as written, and impossible characters vanish. */
export function unesc(text: string): string {
  if (!text.includes('&')) return text;
  return text.replace(REFERENCE, (_, name?: string, hex?: string, decimal?: string) => {
    if (name) return PREDEFINED[name]!;
    const point = hex ? Number.parseInt(hex, 16) : Number(decimal);
    const isCharacter = point > 0 && point <= 0x10ffff && !(point >= 0xd800 && point <= 0xdfff);
    return isCharacter ? String.fromCodePoint(point) : '';
  });
}

/** Resolves the escapes that spreadsheets have for characters that XML can't hold: "_x000D_" is a carriage return. */
export const unx = (text: string): string =>
  text.includes('_x')
    ? text.replace(/_x([\da-fA-F]{4})_/g, (_, hex: string) => String.fromCharCode(Number.parseInt(hex, 16)))
    : text;

/** A text of its own: a piece of a longer one would keep all of that in memory. */
const own = (text: string): string => (text.length < 13 ? text : ` ${text}`.slice(1));
const decode = (text: string) => own(unesc(text));

const NONE: XmlElement[] = [];

export class XmlElement {
  /** The child elements. */
  k = NONE;
  /** The text directly inside, between children too, as written. */
  raw = '';
  private attributes?: Map<string, string>;
  constructor(
    /** The name without its prefix. */
    readonly n: string,
    private readonly source = '',
  ) {}

  /** The attributes, under their full names and without their prefix. */
  get a(): ReadonlyMap<string, string> {
    this.attributes ??= readAttributes(this.source);
    return this.attributes;
  }
  get t(): string {
    return own(this.raw);
  }
}

function readAttributes(source: string): Map<string, string> {
  const found = attrMap(source, decode);
  for (const [name, value] of [...found]) {
    const colon = name.indexOf(':');
    if (name === 'xmlns' || name.startsWith('xmlns:')) found.delete(name);
    else if (colon >= 0 && !found.has(name.slice(colon + 1))) found.set(name.slice(colon + 1), value);
  }
  return found;
}

/** Far beyond any real workbook. What follows is left out, since a small file can unpack to more than memory holds. */
const MOST_STEPS = 1_000_000;
const NAME = /[^\s<>/!?="'&]+/y;

/** Builds the tree in steps, so that the page can go on between them. */
class TreeBuilder {
  readonly root = new XmlElement('#root');
  private readonly open = [this.root];
  /** How many open elements have a name: a stray end tag is known without a look through all of them. */
  private readonly openNames = new Map<string, number>();
  /** What isn't found once doesn't come later either. */
  private readonly missing = new Set<string>();
  private steps = 0;
  private at = 0;
  /** Where the text begins that no element has yet. */
  private textAt = 0;
  constructor(private readonly text: string) {}

  /** Takes so many steps more, one for each "<"; false when there's nothing left to read. */
  read(steps: number): boolean {
    const until = Math.min(this.steps + steps, MOST_STEPS);
    for (; this.steps < until; this.steps++) {
      const tag = this.text.indexOf('<', this.at);
      if (tag < 0) return false;
      this.readMarkup(tag);
    }
    return this.steps < MOST_STEPS;
  }

  private readMarkup(start: number) {
    const { text } = this;
    const sign = text[start + 1] ?? '';
    if (sign === '?') this.pass(start, start + 2, '?>');
    else if (sign !== '!') this.readTag(start, sign === '/');
    else if (text.startsWith('<!--', start)) this.pass(start, start + 4, '-->');
    else if (!text.startsWith('<![CDATA[', start)) this.pass(start, start + 2, '>');
    else if (this.pass(start, start + 9, ']]>')) this.open.at(-1)!.raw += text.slice(start + 9, this.at - 3);
  }

  /** Gives the text before a piece of markup to its element, and goes on behind the markup. */
  private take(start: number, end: number) {
    if (start > this.textAt) this.open.at(-1)!.raw += unesc(this.text.slice(this.textAt, start));
    this.at = this.textAt = end;
  }

  /** Over a comment or the like. Without its end it's only text. */
  private pass(start: number, from: number, closing: string): boolean {
    const end = this.missing.has(closing) ? -1 : this.text.indexOf(closing, from);
    if (end >= 0) this.take(start, end + closing.length);
    else {
      this.missing.add(closing);
      this.at = from;
    }
    return end >= 0;
  }

  private readTag(start: number, isEnd: boolean) {
    const { text } = this;
    NAME.lastIndex = start + (isEnd ? 2 : 1);
    const name = NAME.exec(text)?.[0];
    const nameEnd = name ? NAME.lastIndex : start + 1;
    const end = name ? tagEnd(text, nameEnd) : nameEnd;
    if (!name || text[end] !== '>') {
      // Goes on behind all that was looked at, so that no text is gone through twice.
      this.at = end;
      return;
    }
    this.take(start, end + 1);
    const local = name.slice(name.lastIndexOf(':') + 1);
    if (isEnd) this.close(local);
    else this.add(local, text.slice(nameEnd, end), text[end - 1] === '/');
  }

  private add(name: string, attributes: string, isSelfClosing: boolean) {
    const element = new XmlElement(name, attributes);
    const parent = this.open.at(-1)!;
    if (parent.k === NONE) parent.k = [element];
    else parent.k.push(element);
    if (isSelfClosing) return;
    this.open.push(element);
    this.openNames.set(name, (this.openNames.get(name) ?? 0) + 1);
  }

  private close(name: string) {
    if (!this.openNames.get(name)) return;
    for (let closed = ''; closed !== name; ) {
      closed = this.open.pop()!.n;
      this.openNames.set(closed, this.openNames.get(closed)! - 1);
    }
  }
}

/** The document element is the only child of what this answers. */
export function parseTree(text: string): XmlElement {
  const builder = new TreeBuilder(text);
  builder.read(MOST_STEPS);
  return builder.root;
}

/** The same for parts of any length: `tick` is awaited now and then. */
export async function parseLongTree(text: string, tick: () => Promise<void>): Promise<XmlElement> {
  const builder = new TreeBuilder(text);
  while (builder.read(4096)) await tick();
  return builder.root;
}

type Maybe = XmlElement | undefined;

export const kid = (node: Maybe, name: string): Maybe => node?.k.find(({ n }) => n === name);
export const kids = (node: Maybe, name: string): XmlElement[] =>
  node ? node.k.filter(({ n }) => n === name) : NONE;

/** All elements of a name below a node, in the order of the text. */
export function* findAll(node: Maybe, name: string): Generator<XmlElement> {
  // Without recursion: a hostile file nests deeper than the stack.
  const waiting = node ? [node.k.values()] : [];
  while (waiting.length) {
    const next = waiting.at(-1)!.next();
    if (next.done) {
      waiting.pop();
      continue;
    }
    if (next.value.n === name) yield next.value;
    if (next.value.k.length) waiting.push(next.value.k.values());
  }
}
/** The same as a list with a limit. */
export function findSome(node: Maybe, name: string, most: number): XmlElement[] {
  const found: XmlElement[] = [];
  for (const element of findAll(node, name)) if (found.push(element) >= most) break;
  return found;
}
export const find = (node: Maybe, name: string): Maybe => findAll(node, name).next().value as Maybe;

/** An attribute without a value is a yes, as in `<b/>`. */
export const bool = (value: string | undefined, usual: boolean): boolean =>
  value === undefined ? usual : value !== '0' && value !== 'false' && value !== 'off';
/** Whether there is such an element, and it doesn't say no. */
export const isSet = (node: Maybe): boolean => !!node && bool(node.a.get('val'), true);

/** The number that a text begins with. */
export function num<T>(value: string | undefined, usual: T): number | T {
  const found = Number.parseFloat(value ?? '');
  return Number.isFinite(found) ? found : usual;
}
export const int = <T>(value: string | undefined, usual: T): number | T => {
  const found = num(value, null);
  return found === null ? usual : Math.trunc(found);
};
