/**
 * XML as a tree that keeps the place of everything, so that a part can be changed by replacing pieces of its text while all
 * the rest stays as it was. Whatever isn't well-formed is refused.
 */
import { decodeEntities, XmlError, XmlScanner } from './xml-scanner.ts';

/** A piece of the source. Text is read from its place when it is needed. */
export interface XmlNode {
  /** The qualified name of an element; "#doc" for the whole, else the kind of token. */
  name: string;
  start: number;
  end: number;
  children: XmlNode[];
  parent: XmlNode | null;
  /** Of elements: where the start tag ends. */
  openEnd: number;
  /** Of elements with an end tag: where that begins. */
  closeStart: number;
  self: boolean;
  /** What the start tag says after the name; `attrMap` reads it. */
  attrs: string;
}

/** Far beyond any real document; a small package can unpack to more than the memory holds as a tree. */
const MOST_NODES = 3_000_000;
const DEEPEST = 1000;
const NONE: XmlNode[] = [];

function node(name: string, start: number, end: number, parent: XmlNode | null): XmlNode {
  return {
    name,
    start,
    end,
    children: NONE,
    parent,
    openEnd: end,
    closeStart: end,
    self: false,
    attrs: '',
  };
}

/** Reads a text element by element, so that a long one needn't lie in memory as a tree. */
export class XmlReader {
  readonly root: XmlNode;
  private readonly scanner: XmlScanner;
  /** The element given out last, while nothing inside it was read. */
  private pending: XmlNode | null = null;
  constructor(text: string) {
    this.scanner = new XmlScanner(text);
    this.root = node('#doc', 0, text.length, null);
  }

  /**
   * The next element directly inside `parent`, whose own content wasn't read yet; null at the parent's end. What the
   * caller left unread of the one before is passed over.
   */
  nextChild(parent: XmlNode): XmlNode | null {
    if (parent.self) return null;
    if (this.pending && this.pending !== parent) this.readContent(this.pending).children = NONE;
    this.pending = null;
    while (this.scanner.next()) {
      if (this.scanner.kind === 'close') {
        this.close(parent);
        return null;
      }
      if (this.scanner.kind !== 'open') continue;
      const child = this.element(parent);
      this.pending = child.self ? null : child;
      return child;
    }
    if (parent !== this.root) throw new XmlError(`unclosed ${parent.name}`);
    return null;
  }

  /** Reads all that stands inside an element that `nextChild` has just answered, or the whole text. */
  readContent(top: XmlNode): XmlNode {
    this.pending = null;
    if (top.self) return top;
    const { scanner } = this;
    top.children = [];
    let open = top;
    let depth = 0;
    let count = 0;
    while (scanner.next()) {
      if (scanner.kind === 'close') {
        this.close(open);
        if (open === top) return top;
        open = open.parent!;
        depth--;
        continue;
      }
      if (++count > MOST_NODES) throw new XmlError('too many elements', scanner.start);
      if (scanner.kind !== 'open') {
        open.children.push(node(scanner.kind, scanner.start, scanner.end, open));
        continue;
      }
      const child = this.element(open);
      open.children.push(child);
      if (child.self) continue;
      child.children = [];
      open = child;
      if (++depth > DEEPEST) throw new XmlError('too deep', scanner.start);
    }
    if (open !== this.root) throw new XmlError(`unclosed ${open.name}`);
    return top;
  }

  private element(parent: XmlNode): XmlNode {
    const { scanner } = this;
    const found = node(scanner.name, scanner.start, scanner.end, parent);
    found.attrs = scanner.attrs;
    found.self = scanner.self;
    return found;
  }

  private close(open: XmlNode) {
    const { name, start, end } = this.scanner;
    if (open === this.root || name.trimStart() !== open.name)
      throw new XmlError(`mismatch ${name.trimStart()}`, start);
    open.closeStart = start;
    open.end = end;
  }
}

/** Throws an `XmlError` unless every element is closed in order. */
export function parseNodes(text: string): XmlNode {
  const reader = new XmlReader(text);
  return reader.readContent(reader.root);
}

export const isElement = (node: XmlNode) => !node.name.startsWith('#');
export const elems = (node: XmlNode): XmlNode[] => node.children.filter(isElement);

/** The text directly inside an element that holds nothing else. */
export function textOf(node: XmlNode, source: string): string {
  let text = '';
  for (const child of node.children) {
    if (child.name === '#text') text += decodeEntities(source.slice(child.start, child.end));
    else if (child.name === '#cdata') text += source.slice(child.start + 9, child.end - 3);
    else if (isElement(child)) throw new XmlError('element in text');
  }
  return text;
}
