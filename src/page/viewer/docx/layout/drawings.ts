/**
 * The drawings of a document. The layout library finds only a mark in the place of each, so that pictures, lines and text
 * boxes are drawn the same way whichever of Word's formats they have.
 */
import { UNPACKED } from '../../../../shared/office/limits.ts';
import { xmlEsc } from '../../../../shared/office/text.ts';
import type { ZipEntry, ZipPackage } from '../../../../shared/office/zip.ts';
import type { Html } from '../../../ui/html.ts';
import { drawMetafile } from '../../metafile/metafile.ts';
import { adaptXml, type Replacement } from './adapt-xml.ts';
import { drawChart } from './drawing/chart.ts';
import { readDiagrams } from './drawing/diagram.ts';
import { readDrawingMl } from './drawing/drawingml.ts';
import { FIXED_BOX } from './drawing/fit-text.ts';
import { paint } from './drawing/paint.ts';
import type { Drawing, Placement, Shape } from './drawing/shape.ts';
import { readVml } from './drawing/vml.ts';
import { MARK } from './marks.ts';
import type { DocxPart } from './parts.ts';
import { rubyText } from './ruby.ts';
import { Xml } from './xml.ts';

const TEXT_PARTS = /^(header|footer|footnotes|endnotes)?$/;

/** So large are all charts of a document together; a real one has some ten thousand characters. */
const MOST_CHARTS = 8 * 1024 * 1024;

interface Found {
  drawing: Drawing;
  part: DocxPart;
}

const NUMBER = new RegExp(`^${MARK.drawing}(\\d+)${MARK.drawingEnd}$`);
/** The class that the library gives to a table of this style. */
const BOX = 'text-box-';
const boxClass = (number: number | '') => `docx_${BOX}${number}`;
/** With its number, on a drawing that has a place of its own. */
const PLACED = 'dx-placed-';

export class Drawings {
  private readonly found: Found[] = [];
  /** By its path what each part shows: the address of a picture, or the markup of a chart. */
  private readonly contents = new Map<string, string | Html>();
  private boxes = 0;
  private chartRoom = MOST_CHARTS;
  private constructor(
    private readonly zip: ZipPackage,
    private readonly diagrams: ReadonlyMap<string, Xml>,
    private readonly theme: DocxPart | undefined,
  ) {}
  static async open(zip: ZipPackage, parts: readonly DocxPart[]): Promise<Drawings> {
    const diagrams = await readDiagrams(zip, parts[0]!);
    return new Drawings(
      zip,
      diagrams,
      parts.find(({ kind }) => kind === 'theme'),
    );
  }

  /** Puts the paragraphs of text boxes, which the library has drawn as tables, into their boxes. */
  fillBoxes(root: ParentNode) {
    const tables = new Map<string, Element>();
    for (const element of root.querySelectorAll(`[class*="${boxClass('')}"]`)) {
      const name = [...element.classList].find(name => name.startsWith(boxClass('')))!;
      const table = tables.get(name);
      if (!table) tables.set(name, element);
      else element.append(...(table.querySelector('td')?.childNodes ?? []));
    }
    for (const table of tables.values()) table.remove();
  }

  /** The drawings that don't flow with the text. */
  placed(root: ParentNode): [HTMLElement, Placement][] {
    return [...root.querySelectorAll<HTMLElement>(`[class*="${PLACED}"]`)].flatMap(element => {
      const number = [...element.classList].find(name => name.startsWith(PLACED))?.slice(PLACED.length);
      const placement = this.found[Number(number)]?.drawing.placement;
      return placement ? [[element, placement]] : [];
    });
  }

  /** The part with a mark for each drawing; the content of text boxes stands in tables before the paragraph. */
  takeFrom(part: DocxPart): DocxPart {
    return TEXT_PARTS.test(part.kind) ? { ...part, xml: this.adapt(part.xml, part) } : part;
  }

  private adapt(xml: string, part: DocxPart): string {
    return adaptXml(xml, source => {
      try {
        return this.replace(Xml.parse(source)!, part) ?? { inside: '' };
      } catch (error) {
        console.warn('[FileViewer] drawing', error);
        return { inside: '' };
      }
    });
  }

  private replace(node: Xml, part: DocxPart): Replacement | null {
    if (node.name === 'ruby') return { inside: rubyText(node) };
    // Word writes pictographs so, with the sign itself for programs that don't know their element.
    if (node.name === 't') return { inside: `<t>${xmlEsc(node.text)}</t>` };
    if (node.name === 'AlternateContent') {
      for (const choice of node.kids())
        for (const kid of choice.kids()) {
          const replacement = this.replace(kid, part);
          if (replacement) return replacement;
        }
      return null;
    }
    const drawing = node.name === 'drawing' ? readDrawingMl(node, this.diagrams) : readVml(node);
    if (!drawing?.shapes.length) return null;
    let before = '';
    for (const { text } of drawing.shapes) {
      if (text?.content === undefined) continue;
      text.number = this.boxes++;
      const content = this.adapt(text.content, part);
      before += `<tbl><tblPr><tblStyle val="${BOX}${text.number}"/></tblPr><tr><tc>${content}</tc></tr></tbl>`;
    }
    this.found.push({ drawing, part });
    return { inside: `<t>${MARK.drawing}${this.found.length - 1}${MARK.drawingEnd}</t>`, before };
  }

  /** Reads every picture and chart that is used, once. */
  async load() {
    for (const { drawing, part } of this.found)
      for (const shape of drawing.shapes) {
        const rel = shape.picture && part.rels.find(({ id }) => id === shape.picture!.id);
        const path = rel?.path ?? '';
        const entry = !this.contents.has(path) && this.zip.entry(path);
        if (!entry) continue;
        const content =
          rel?.kind === 'chart'
            ? await this.chart(entry, shape)
            : await imageAddress(await this.zip.bytes(entry, UNPACKED.part), shape);
        this.contents.set(path, content);
      }
  }
  /** One that is left out gets a frame. */
  private async chart(entry: ZipEntry, shape: Shape): Promise<Html | string> {
    this.chartRoom -= entry.size;
    if (this.chartRoom < 0) return '';
    return drawChart(await this.zip.text(entry, entry.size), shape, this.theme?.xml ?? '');
  }

  /** The drawing that a text stands for. */
  paint(text: string, page: Document): HTMLElement | null {
    const number = NUMBER.exec(text)?.[1];
    const found = this.found[Number(number ?? -1)];
    if (!found) return null;
    const content = (id: string) => this.contents.get(found.part.rels.find(rel => rel.id === id)?.path ?? '');
    const element = paint(page, found.drawing, content, (frame, { number, grows, letters }) => {
      if (number !== undefined) frame.classList.add(boxClass(number), ...(grows ? [] : [FIXED_BOX]));
      else if (letters) {
        const { text, color } = letters;
        const { height, width } = found.drawing;
        const size = Math.min(height * 0.75, width / widthOf(text));
        frame.style.cssText += `;color:${color};font:${size.toFixed(1)}px/1 Arial,sans-serif;text-align:center;white-space:nowrap`;
        frame.append(text);
      }
    });
    if (found.drawing.placement) element.className = PLACED + number;
    return element;
  }
}

/** About as many times the height of the letters. */
const widthOf = (text: string) =>
  [...text].reduce((sum, letter) => sum + (letter === letter.toLowerCase() ? 0.53 : 0.72), 0);

const SIGNATURES: [type: string, ...bytes: number[]][] = [
  ['png', 0x89, 0x50],
  ['jpeg', 0xff, 0xd8],
  ['gif', 0x47, 0x49],
  ['bmp', 0x42, 0x4d],
  ['webp', 0x52, 0x49],
];

/** Empty for a format that can't be shown. */
async function imageAddress(bytes: Uint8Array, { width, height }: Shape): Promise<string> {
  const type = SIGNATURES.find(([, ...first]) => first.every((byte, i) => bytes[i] === byte))?.[0];
  const image = type
    ? new Blob([bytes as Uint8Array<ArrayBuffer>], { type: `image/${type}` })
    : await drawMetafile(bytes, width, height);
  if (!image) return '';
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(image);
  });
}
