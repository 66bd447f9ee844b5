/**
 * Reads the main part of a DOCX file as paragraphs that can be edited without touching the rest of it. Whatever isn't
 * surely plain text is kept or locked, and a document of unusual structure is only shown.
 */
import { takeRests } from '../../rests.ts';
import { elems, isElement, type XmlNode, XmlReader } from '../xml-nodes.ts';
import { attrMap, XmlError } from '../xml-scanner.ts';
import type { StyleFonts } from './fonts.ts';
import { ContentReader, isMark, type ParaPart, type RunTemplate } from './paragraph.ts';

export type ReadOnlyReason = 'track' | 'protected' | 'tooMany' | 'unsupported';
type LockReason = 'sdt' | 'xml' | 'field';

/** Where a cell stands, as far as the editor shows it. */
export interface TableCell {
  row: TableRow;
  /** Its first column, and how many it takes. */
  column: number;
  span: number;
  /** It continues the one above, which hides what stands in it. */
  isCovered: boolean;
}
export interface TableRow {
  table: Table;
}
export interface Table {
  /** Their widths, which only tell how wide they are beside each other. Empty when they are equal. */
  columns: readonly number[];
  /** How many cells its fullest row has. */
  cells: number;
  isRightToLeft: boolean;
}

/** What the editor needs to know of a paragraph. */
export interface Para {
  idx: number;
  parts: ParaPart[];
  locked: LockReason | null;
  deletable: boolean;
  canSplit: boolean;
  canInsertAfter: boolean;
  /** The body, or the table cell or other block that holds it; only compared. */
  container: number | string;
  /** The cells it stands in, the outermost first. */
  cells: readonly TableCell[];
  /** The style's id, or empty. */
  style: string;
  /** Its properties without those of a section that ends here, for paragraphs made after it. */
  tplPPr: string;
}
/** A paragraph with its place in the source. */
export interface DocxPara extends Para {
  start: number;
  end: number;
  selfClosing: boolean;
  openTag: string;
  /** All its properties. */
  pPr: string;
  tplRun: RunTemplate;
}
export interface DocxAnalysis {
  /** Why the document may not be edited. */
  readOnly: ReadOnlyReason | null;
  /** Of the names of the main namespace, with its colon. */
  prefix: string;
  paragraphs: DocxPara[];
}

const MAX_PARAS = 20_000;
const W_NS = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main';
const W_STRICT = 'http://purl.oclc.org/ooxml/wordprocessingml/main';
/** Without that of a table's grid, which nobody sees. In drawings (`a:`), elements of these names are no changes. */
const REVISION =
  /<(?!a:)(?:[A-Za-z_][\w.-]*:)?(?:ins|del|moveFrom|moveTo|moveFromRangeStart|moveToRangeStart|rPrChange|pPrChange|sectPrChange|tblPrChange|tblPrExChange|trPrChange|tcPrChange|numberingChange|cellIns|cellDel|cellMerge|customXmlInsRangeStart|customXmlDelRangeStart)[\s/>]/;

export const unsupported = (): DocxAnalysis => ({ readOnly: 'unsupported', prefix: '', paragraphs: [] });

/** Throws an `XmlError` when the text isn't well-formed. `fonts` are those of the file's styles. */
export async function analyzeDocument(text: string, fonts?: StyleFonts): Promise<DocxAnalysis> {
  const reader = new XmlReader(text);
  const root = reader.nextChild(reader.root);
  if (!root) throw new XmlError('empty');
  const prefix = mainPrefix(root);
  const walk = new BlockWalk(reader, text, prefix ?? '', fonts);
  const hasBody = await walk.document(root);
  if (prefix === null || root.name !== `${prefix}document` || !hasBody || isRedeclared(text, prefix))
    return unsupported();
  if (walk.paragraphs.length > MAX_PARAS) return { readOnly: 'tooMany', prefix, paragraphs: [] };
  return { readOnly: REVISION.test(text) ? 'track' : null, prefix, paragraphs: walk.paragraphs };
}

function mainPrefix(root: XmlNode): string | null {
  let prefix: string | null = null;
  for (const [name, value] of attrMap(root.attrs)) {
    if (value === W_STRICT) return null;
    if (value !== W_NS) continue;
    if (name === 'xmlns') prefix = '';
    else if (name.startsWith('xmlns:')) prefix = `${name.slice(6)}:`;
  }
  return prefix;
}

/** Another meaning of the prefix somewhere inside would make names ambiguous. */
function isRedeclared(text: string, prefix: string): boolean {
  const declaration = prefix ? `xmlns:${prefix.slice(0, -1)}=` : 'xmlns=';
  const first = text.indexOf(declaration);
  return first >= 0 && text.indexOf(declaration, first + 1) >= 0;
}

type BlockLock = 'sdt' | null;

interface OpenRow extends TableRow {
  /** How many columns were taken or left out so far, and by how many cells. */
  taken: number;
  cells: number;
}

/** Goes through the blocks of a document in order and collects the paragraphs. */
class BlockWalk {
  readonly paragraphs: DocxPara[] = [];
  private readonly content: ContentReader;
  private containers = 0;
  private readonly rest = takeRests();
  constructor(
    private readonly reader: XmlReader,
    text: string,
    prefix: string,
    private readonly fonts: StyleFonts | undefined,
  ) {
    this.content = new ContentReader(text, prefix, fonts);
  }

  /** Whether there was a body. */
  async document(root: XmlNode): Promise<boolean> {
    let hasBody = false;
    for (const { node, name } of this.children(root)) {
      if (name !== 'body' || hasBody) continue;
      hasBody = true;
      await this.blocks(node, null, []);
    }
    while (this.reader.nextChild(this.reader.root)); // what follows must be well-formed too
    return hasBody;
  }

  private *children(parent: XmlNode) {
    for (let node = this.reader.nextChild(parent); node; node = this.reader.nextChild(parent))
      yield { node, name: this.content.local(node) };
  }

  private async blocks(parent: XmlNode, lock: BlockLock, cells: readonly TableCell[]) {
    const container = ++this.containers;
    let last: DocxPara | undefined;
    for (const { node, name } of this.children(parent)) {
      if (name === 'p') last = this.paragraph(this.reader.readContent(node), container, lock, cells);
      else if (name === 'tbl')
        await this.table(node, lock, cells, { columns: [], cells: 0, isRightToLeft: false });
      else if (name === 'tcPr') this.cellProperties(node, cells.at(-1));
      else await this.wrapped(node, name, inside => this.blocks(inside, 'sdt', cells));
      if (this.rest.isDue()) await this.rest();
    }
    if (last) last.deletable = false;
  }

  private async table(parent: XmlNode, lock: BlockLock, outer: readonly TableCell[], table: Table) {
    for (const { node, name } of this.children(parent))
      if (name === 'tr') await this.row(node, lock, outer, { table, taken: 0, cells: 0 });
      else if (name === 'tblPr')
        table.isRightToLeft = !/^(0|false|off)$/.test(this.valuesIn(node).get('bidiVisual') ?? 'off');
      else if (name === 'tblGrid')
        table.columns = elems(this.reader.readContent(node)).map(
          column => Number(this.content.attr(column, 'w')) || 0,
        );
      else await this.wrapped(node, name, inside => this.table(inside, 'sdt', outer, table));
  }

  private async row(parent: XmlNode, lock: BlockLock, outer: readonly TableCell[], row: OpenRow) {
    for (const { node, name } of this.children(parent))
      if (name === 'tc') {
        const cell = { row, column: row.taken, span: 1, isCovered: false };
        await this.blocks(node, lock, [...outer, cell]);
        row.taken += cell.span;
        row.table.cells = Math.max(row.table.cells, ++row.cells);
      } else if (name === 'trPr') row.taken = Number(this.valuesIn(node).get('gridBefore')) || 0;
      else await this.wrapped(node, name, inside => this.row(inside, 'sdt', outer, row));
  }

  private cellProperties(node: XmlNode, cell: TableCell | undefined) {
    const values = this.valuesIn(node);
    if (!cell) return;
    cell.span = Number(values.get('gridSpan')) || 1;
    cell.isCovered = values.has('vMerge') && values.get('vMerge') !== 'restart';
  }

  /** The properties by their names; one that only stands there is on. */
  private valuesIn(node: XmlNode): Map<string, string> {
    const { content } = this;
    return new Map(
      elems(this.reader.readContent(node)).map(child => [
        content.local(child),
        content.attr(child, 'val') ?? 'on',
      ]),
    );
  }

  /** A content control or custom XML around blocks, rows or cells. */
  private async wrapped(node: XmlNode, name: string, walk: (inside: XmlNode) => Promise<void>) {
    if (name === 'customXml') await walk(node);
    if (name !== 'sdt') return;
    let isFirst = true;
    for (const child of this.children(node)) {
      if (child.name !== 'sdtContent' || !isFirst) continue;
      isFirst = false;
      await walk(child.node);
    }
  }

  private paragraph(
    node: XmlNode,
    container: number,
    lock: BlockLock,
    cells: readonly TableCell[],
  ): DocxPara {
    const { content } = this;
    const depthBefore = content.fieldDepth;
    const first = node.children.find(isElement);
    const pPr = first && content.local(first) === 'pPr' ? first : null;
    const props = this.properties(pPr);
    const { pieces, isBroken } = content.read(node.children.filter(child => child !== pPr));
    const depthAfter = content.fieldDepth;
    const locked: LockReason | null = lock ?? (isBroken ? 'xml' : depthBefore > 0 ? 'field' : null);

    const parts = pieces.filter(piece => !isMark(piece));
    const hasAtom = parts.some(part => part.type === 'atom');
    const hasMarks =
      pieces.length > parts.length || parts.some(part => part.type === 'text' && part.seg.markers.length);
    if (!parts.length && !locked) {
      const seg = content.emptySegment(pPr?.end ?? node.openEnd);
      parts.push({ type: 'text', text: '', link: false, seg });
    }
    const isSimple = !locked && !hasAtom && !hasMarks && !depthBefore && !depthAfter;
    const isFree = isSimple && !props.endsSection;
    const para: DocxPara = {
      idx: this.paragraphs.length,
      start: node.start,
      end: node.end,
      container,
      cells,
      style: props.style,
      locked,
      selfClosing: node.self,
      openTag: content.openTag(node),
      pPr: pPr ? content.str(pPr) : '',
      tplPPr: props.template,
      tplRun: this.runTemplate(parts, props.markRPr),
      parts,
      deletable: isFree,
      canSplit: isFree && parts.length === 1,
      canInsertAfter: !lock && !depthAfter && locked !== 'field',
    };
    this.paragraphs.push(para);
    return para;
  }

  private properties(pPr: XmlNode | null) {
    const { content } = this;
    const styled = pPr && elems(pPr).find(child => content.local(child) === 'pStyle');
    const style = (styled && content.attr(styled, 'val')) ?? '';
    content.paragraphFont = this.fonts?.of(style) ?? this.fonts?.usual ?? '';
    const found = { style, markRPr: content.forTyping(null), endsSection: false, template: '' };
    if (!pPr) return found;
    found.template = content.str(pPr);
    for (const child of elems(pPr)) {
      const name = content.local(child);
      if (name === 'rPr') found.markRPr = content.forTyping(child);
      else if (name === 'sectPr') {
        found.endsSection = true;
        found.template =
          content.str({ start: pPr.start, end: child.start }) +
          content.str({ start: child.end, end: pPr.end });
      }
    }
    return found;
  }

  private runTemplate(parts: ParaPart[], markRPr: string): RunTemplate {
    for (const part of parts) {
      const run = part.type === 'text' && !part.link ? part.seg.runs[0] : undefined;
      if (run) return { open: run.open, rPr: run.rPr };
    }
    return { open: `<${this.content.prefix}r>`, rPr: markRPr };
  }
}
