/** What a paragraph of a DOCX file holds: text that may be rewritten, and elements that stay as they are. */
import { shorten } from '../../cut.ts';
import { oldVietnameseFont, type VietnameseFont } from '../old-vietnamese.ts';
import { cleanDocText, xmlEsc } from '../text.ts';
import { elems, isElement, textOf, type XmlNode } from '../xml-nodes.ts';
import { attrMap } from '../xml-scanner.ts';
import type { StyleFonts } from './fonts.ts';

/** Stands for one kept element in the flat text of a paragraph. */
const OBJ = '\ufffc';

export type AtomKind =
  'link' | 'field' | 'control' | 'math' | 'comment' | 'image' | 'note' | 'symbol' | 'other';

/** The beginning of a run as it stands in the source: its start tag and its properties. */
export interface RunTemplate {
  open: string;
  rPr: string;
}
interface TextRun extends RunTemplate {
  text: string;
  start: number;
  end: number;
}
/** A bookmark, comment or permission that begins or ends within a text, before the character at `off`. */
interface Marker {
  off: number;
  str: string;
}
/** A stretch of plain runs, one after the other. */
export interface TextSegment {
  start: number;
  end: number;
  text: string;
  runs: TextRun[];
  markers: Marker[];
}
type TextPart = { type: 'text'; text: string; link: boolean; seg: TextSegment };
export type ParaPart = TextPart | { type: 'atom'; kind: AtomKind; text: string };
/** Also of a file of which nothing but the text is known. */
export type ReadPart = Exclude<ParaPart, { type: 'text' }> | (Omit<TextPart, 'seg'> & { seg?: TextSegment });

/** The text with `OBJ` for each kept element. */
export const flatText = (parts: readonly ReadPart[]): string =>
  parts.map(part => (part.type === 'text' ? part.text : OBJ)).join('');

/** What somebody typed, as it can be stored. */
export const cleanTyped = (text: string | undefined): string =>
  cleanDocText((text ?? '').replaceAll(OBJ, ''));

/** The content of a run that shows this text. */
export const runContent = (text: string, prefix: string): string =>
  text.replace(/[^\t\n]+|\t|\n/g, piece => {
    if (piece === '\t') return `<${prefix}tab/>`;
    if (piece === '\n') return `<${prefix}br/>`;
    const space = /^\s|\s$|\s\s/.test(piece) ? ' xml:space="preserve"' : '';
    return `<${prefix}t${space}>${xmlEsc(piece)}</${prefix}t>`;
  });

const MARKERS = new Set([
  'bookmarkStart',
  'bookmarkEnd',
  'commentRangeStart',
  'commentRangeEnd',
  'permStart',
  'permEnd',
]);
const LONGEST_ATOM_TEXT = 2000;
/** In old Vietnamese fonts a letter has its place. */
const SOFT_HYPHEN = '\u00ad';
const decoded = (font: VietnameseFont | null, text: string): string => font?.decode(text) ?? text;

/** Marks without text outside of a text: they stay in the file and aren't shown. */
type Mark = { type: 'mark' };
type Piece = ParaPart | Mark;
export const isMark = (piece: Piece): piece is Mark => piece.type === 'mark';

/** Reads the content of paragraphs one after the other, since a field may begin in one and end in a later one. */
export class ContentReader {
  /** How many fields are open. */
  fieldDepth = 0;
  /** What the paragraph's style gives to runs that name no font. */
  paragraphFont = '';
  private readonly locals = new Map<string, string>();
  constructor(
    readonly source: string,
    /** Of the elements of the main namespace, with its colon. */
    readonly prefix: string,
    private readonly fonts?: StyleFonts,
  ) {}

  /** The name of an element of the main namespace without its prefix, else an empty text. */
  local(node: XmlNode): string {
    const known = this.locals.get(node.name);
    if (known !== undefined) return known;
    const name =
      node.name.startsWith(this.prefix) && isElement(node) ? node.name.slice(this.prefix.length) : '';
    const local = name.includes(':') ? '' : name;
    this.locals.set(node.name, local);
    return local;
  }
  attr(node: XmlNode, name: string): string | undefined {
    return attrMap(node.attrs).get(this.prefix + name);
  }
  str(node: { start: number; end: number }): string {
    return this.source.slice(node.start, node.end);
  }
  openTag(node: XmlNode): string {
    const tag = this.source.slice(node.start, node.openEnd);
    return node.self ? tag.replace(/\s*\/>$/, '>') : tag;
  }
  emptySegment = (at: number): TextSegment => ({ start: at, end: at, text: '', runs: [], markers: [] });

  /** The content of a paragraph, and whether something in it couldn't be read. */
  read(nodes: readonly XmlNode[]): { pieces: Piece[]; isBroken: boolean } {
    const pieces: Piece[] = [];
    const before = this.fieldDepth;
    try {
      this.segmentize(nodes, pieces);
      return { pieces, isBroken: false };
    } catch {
      this.fieldDepth = before;
      for (const node of nodes) this.moveDepth(node);
      return { pieces, isBroken: true };
    }
  }

  /** Adds to `pieces` what the nodes hold, so that what was read before an error is kept. */
  private segmentize(nodes: readonly XmlNode[], pieces: Piece[], link = false) {
    let open: TextSegment | null = null;
    const openAt = (start: number) => {
      open ??= this.emptySegment(start);
      return open;
    };
    const close = () => {
      if (open) pieces.push({ type: 'text', text: open.text, link, seg: open });
      open = null;
    };
    const keep = (kind: AtomKind, text: string) => {
      close();
      pieces.push({ type: 'atom', kind, text });
    };
    try {
      for (const node of nodes) {
        if (node.name === '#text' || node.name === '#comment') continue;
        if (!isElement(node)) {
          keep('other', '');
          continue;
        }
        if (this.fieldDepth > 0) {
          close();
          this.moveDepth(node);
          const last = pieces.at(-1);
          if (last?.type === 'atom' && last.kind === 'field') last.text += this.deepText(node);
          else keep('field', this.deepText(node));
          continue;
        }
        const name = this.local(node);
        const run = name === 'r' ? this.textRun(node) : null;
        if (run) {
          const segment = openAt(node.start);
          segment.runs.push(run);
          segment.text += run.text;
          segment.end = node.end;
        } else if (name === 'proofErr') {
          // The spelling checker's marks hold nothing, and stand before most texts that aren't English.
          const segment = open as TextSegment | null;
          if (segment) segment.end = node.end;
        } else if (MARKERS.has(name)) {
          const segment = open as TextSegment | null;
          if (!segment) pieces.push({ type: 'mark' });
          else {
            segment.markers.push({ off: segment.text.length, str: this.str(node) });
            segment.end = node.end;
          }
        } else if (name === 'hyperlink' && !link) {
          const inside = this.linkPieces(node);
          if (inside) {
            close();
            pieces.push(...inside);
          } else keep('link', this.deepText(node));
        } else {
          const isField = this.hasFldChar(node);
          this.moveDepth(node);
          const kind = isField ? 'field' : this.atomKind(node);
          keep(kind, this.deepText(node));
        }
      }
    } finally {
      close();
    }
  }

  /** The pieces of a hyperlink that holds exactly one text and nothing else to see, or null. */
  private linkPieces(node: XmlNode): Piece[] | null {
    const before = this.fieldDepth;
    const pieces: Piece[] = [];
    this.segmentize(node.children, pieces, true);
    const seen = pieces.filter(piece => !isMark(piece));
    if (this.fieldDepth === before) {
      if (seen.length === 1 && seen[0]!.type === 'text') return pieces;
      if (!seen.length && !node.self) {
        pieces.push({ type: 'text', text: '', link: true, seg: this.emptySegment(node.closeStart) });
        return pieces;
      }
    }
    this.fieldDepth = before;
    this.moveDepth(node);
    return null;
  }

  private moveDepth(node: XmlNode) {
    this.fieldDepth = Math.max(0, this.fieldDepth + this.fieldDelta(node));
  }

  /** The run when it holds only text, else null. What is written anew has the letters that an old font has drawn. */
  private textRun(run: XmlNode): TextRun | null {
    const old = this.oldFont(this.propertiesOf(run));
    let rPr: XmlNode | null = null;
    let text = '';
    for (const child of run.children) {
      if (child.name === '#comment' || (child.name === '#text' && !this.str(child).trim())) continue;
      switch (this.local(child)) {
        case 'rPr':
          if (rPr) return null;
          rPr = child;
          break;
        case 't':
          // Some letters would be written without their marks, or as other ones.
          if (old?.isUnclear(textOf(child, this.source))) return null;
          text += decoded(old, textOf(child, this.source));
          break;
        case 'softHyphen':
          if (decoded(old, SOFT_HYPHEN) === SOFT_HYPHEN) return null;
          text += decoded(old, SOFT_HYPHEN);
          break;
        case 'tab':
          if (elems(child).length) return null;
          text += '\t';
          break;
        case 'br':
        case 'cr':
          if (!this.wrapsText(child)) return null;
          text += '\n';
          break;
        case 'lastRenderedPageBreak':
          break;
        default:
          return null;
      }
    }
    return { open: this.openTag(run), rPr: this.forTyping(rPr, old), text, start: run.start, end: run.end };
  }

  private propertiesOf = (run: XmlNode): XmlNode | null =>
    elems(run).find(child => this.local(child) === 'rPr') ?? null;

  /** The old Vietnamese font that text with these properties has, if any. */
  private oldFont(rPr: XmlNode | null): VietnameseFont | null {
    let name = this.paragraphFont;
    for (const child of rPr ? elems(rPr) : []) {
      const local = this.local(child);
      if (local === 'rStyle') name = this.fonts?.of(this.attr(child, 'val') ?? '') ?? name;
      else if (local === 'rFonts') name = this.attr(child, 'hAnsi') ?? this.attr(child, 'ascii') ?? name;
    }
    return oldVietnameseFont(name);
  }

  /** The properties of a run as what is typed needs them: an old Vietnamese font would show other letters. */
  forTyping(rPr: XmlNode | null, old = this.oldFont(rPr)): string {
    const source = rPr ? this.str(rPr) : '';
    if (!old) return source;
    const { prefix } = this;
    const names = ['ascii', 'hAnsi', 'cs'].map(name => `${prefix}${name}="${old.family}"`);
    const font = `<${prefix}rFonts ${names.join(' ')}/>`;
    const others = rPr ? elems(rPr).filter(child => this.local(child) !== 'rFonts') : [];
    const style = others[0] && this.local(others[0]) === 'rStyle' ? others.shift() : undefined;
    const content = [style ? this.str(style) : '', font, ...others.map(child => this.str(child))];
    return `<${prefix}rPr>${content.join('')}</${prefix}rPr>`;
  }

  private wrapsText(br: XmlNode): boolean {
    const attrs = attrMap(br.attrs);
    return !attrs.size || (attrs.size === 1 && attrs.get(`${this.prefix}type`) === 'textWrapping');
  }

  private atomKind(node: XmlNode): AtomKind {
    switch (this.local(node)) {
      case 'hyperlink':
        return 'link';
      case 'fldSimple':
        return 'field';
      case 'sdt':
        return 'control';
      case 'commentReference':
        return 'comment';
    }
    return node.name.includes('oMath') ? 'math' : (this.kindInside(node) ?? 'other');
  }

  private kindInside(node: XmlNode): AtomKind | undefined {
    for (const child of node.children) {
      const kind = isElement(child) ? (this.kindOf(child) ?? this.kindInside(child)) : undefined;
      if (kind) return kind;
    }
    return undefined;
  }

  private kindOf(node: XmlNode): AtomKind | undefined {
    switch (this.local(node)) {
      case 'drawing':
      case 'pict':
      case 'object':
        return 'image';
      case 'footnoteReference':
      case 'endnoteReference':
        return 'note';
      case 'commentReference':
        return 'comment';
      case 'sym':
        return 'symbol';
      case 'fldChar':
      case 'instrText':
        return 'field';
    }
    if (node.name.includes('AlternateContent')) return 'image';
    return node.name.includes('oMath') ? 'math' : undefined;
  }

  private fieldDelta(node: XmlNode): number {
    if (this.local(node) !== 'fldChar')
      return node.children.reduce((sum, child) => sum + this.fieldDelta(child), 0);
    const type = this.attr(node, 'fldCharType');
    return type === 'begin' ? 1 : type === 'end' ? -1 : 0;
  }

  private hasFldChar(node: XmlNode): boolean {
    const name = this.local(node);
    return (
      name === 'fldChar' ||
      name === 'instrText' ||
      name === 'delInstrText' ||
      node.children.some(child => this.hasFldChar(child))
    );
  }

  /** What a kept element shows, as far as it is text. */
  private deepText(node: XmlNode): string {
    let text = '';
    const fontOf = (element: XmlNode) =>
      this.local(element) === 'r' ? this.oldFont(this.propertiesOf(element)) : null;
    const walk = (parent: XmlNode, font = fontOf(parent)) => {
      for (const child of parent.children) {
        if (text.length > LONGEST_ATOM_TEXT) return;
        // A text box stands there once more, for programs that don't know its newer form.
        if (!isElement(child) || child.name.endsWith(':Fallback')) continue;
        const name = this.local(child);
        if (name === 't') text += decoded(font, this.readable(child));
        else if (name === 'tab') text += '\t';
        else if (name === 'softHyphen') text += font?.decode(SOFT_HYPHEN) ?? '';
        else if (name === 'br' || name === 'cr') text += '\n';
        else if (name !== 'instrText' && name !== 'delText' && name !== 'rPr' && name !== 'pPr') {
          if (name === 'p' && /\S$/.test(text)) text += ' ';
          walk(child);
        }
      }
    };
    walk(node);
    return shorten(text, LONGEST_ATOM_TEXT);
  }

  private readable(node: XmlNode): string {
    try {
      return textOf(node, this.source);
    } catch {
      return ''; // the element stays in the file as it is
    }
  }
}
