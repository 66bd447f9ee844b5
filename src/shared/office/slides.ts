/** The text of a PPTX file, slide by slide. */
import { keptAt } from '../maps.ts';
import { UNPACKED } from './limits.ts';
import { oldVietnameseFont } from './old-vietnamese.ts';
import { mainPart, readRelationships } from './relationships.ts';
import { parseNodes, textOf, type XmlNode } from './xml-nodes.ts';
import { attrMap } from './xml-scanner.ts';
import { openZip, type ZipPackage } from './zip.ts';

export interface SlideText {
  text: string;
  isTitle: boolean;
}

const local = (node: XmlNode) => node.name.slice(node.name.indexOf(':') + 1);

function* all(parent: XmlNode, name: string): Generator<XmlNode> {
  for (const child of parent.children) {
    if (local(child) === name) yield child;
    yield* all(child, name);
  }
}

/**
 * The paragraphs of each slide, in the order of the presentation. `failed` hears of what couldn't be read: such a slide is
 * empty, and without an order the slides follow their numbers.
 */
export async function* readSlides(
  bytes: Uint8Array,
  failed: (what: string, error: unknown) => void,
): AsyncGenerator<SlideText[]> {
  const zip = openZip(bytes, UNPACKED.total);
  const listed = await slideOrder(zip).catch(error => {
    failed('pptx order', error);
    return [];
  });
  for (const path of listed.length ? listed : slidesByNumber(zip)) {
    const entry = zip.entry(path);
    try {
      const xml = entry ? await zip.text(entry, UNPACKED.part) : '';
      yield paragraphsOf(parseNodes(xml), xml);
    } catch (error) {
      failed(`slide ${path}`, error);
      yield [];
    }
  }
}

async function slideOrder(zip: ZipPackage): Promise<string[]> {
  const path = (await mainPart(zip)) ?? 'ppt/presentation.xml';
  const entry = zip.entry(path);
  if (!entry) return [];
  const slides = new Map((await readRelationships(zip, path)).map(rel => [rel.id, rel.path]));
  const order: string[] = [];
  for (const node of all(parseNodes(await zip.text(entry, UNPACKED.part)), 'sldId')) {
    const id = [...attrMap(node.attrs)].find(([name]) => name.endsWith(':id'))?.[1];
    const slide = slides.get(id ?? '');
    if (slide) order.push(slide);
  }
  return order;
}

function slidesByNumber(zip: ZipPackage): string[] {
  const found: [number: number, path: string][] = [];
  for (const { name } of zip.entries) {
    const number = /^ppt\/slides\/slide(\d+)\.xml$/i.exec(name)?.[1];
    if (number) found.push([Number(number), name]);
  }
  return found.sort(([a], [b]) => a - b).map(([, path]) => path);
}

function paragraphsOf(slide: XmlNode, source: string): SlideText[] {
  const found: SlideText[] = [];
  const titles = new Map<XmlNode, boolean>();
  const isTitle = (paragraph: XmlNode) => {
    let shape = paragraph.parent;
    while (shape && local(shape) !== 'sp') shape = shape.parent;
    if (!shape) return false;
    return keptAt(titles, shape, () => {
      const [holder] = all(shape, 'ph');
      return /^(title|ctrTitle)$/.test((holder && attrMap(holder.attrs).get('type')) ?? '');
    });
  };
  for (const paragraph of all(slide, 'p')) {
    if (!/drawingml/i.test(namespaceOf(paragraph))) continue;
    const text = plainText(paragraph, source);
    if (text.trim()) found.push({ text, isTitle: isTitle(paragraph) });
  }
  return found;
}

function namespaceOf(element: XmlNode): string {
  const colon = element.name.indexOf(':');
  const declaration = colon < 0 ? 'xmlns' : `xmlns:${element.name.slice(0, colon)}`;
  for (let node: XmlNode | null = element; node; node = node.parent) {
    const found = node.attrs.includes(declaration) && attrMap(node.attrs).get(declaration);
    if (found) return found;
  }
  return '';
}

function plainText(parent: XmlNode, source: string): string {
  let text = '';
  for (const child of parent.children) {
    const name = local(child);
    if (name === 't') text += asUnicode(textOf(child, source), parent);
    else if (name === 'br') text += '\n';
    else if (name === 'tab') text += '\t';
    else if (name !== 'pPr' && name !== 'rPr') text += plainText(child, source);
  }
  return text;
}

/** By the font that a run names. One that it only has from the slide's design isn't looked for. */
function asUnicode(text: string, run: XmlNode): string {
  const [font] = all(run, 'latin');
  return oldVietnameseFont((font && attrMap(font.attrs).get('typeface')) ?? '')?.decode(text) ?? text;
}
