/** Lays a DOCX file out in pages, as markup that shows them anywhere. */
import { yieldNow } from '../../../../shared/web.ts';
import { readBody } from './body.ts';
import { Drawings } from './drawings.ts';
import { draw, parse } from './library.ts';
import { isRightToLeft, mendProperties } from './mend-properties.ts';
import { DocumentModel } from './model.ts';
import { readPageBorder } from './page-border.ts';
import { type DocxPart, packParts, readParts } from './parts.ts';
import { Stage } from './stage.ts';

/** Words that lead to another place of the document, such as an entry of its contents. */
export interface PageLink {
  to: string;
  left: number;
  top: number;
  width: number;
  height: number;
}

/** Some pages that follow each other, as a document of their own. */
export interface Pages {
  /** `total` is the number of all pages, where they name it. */
  markup(total: number): Blob;
  namesTotal: boolean;
  width: number;
  height: number;
  /** Where each page begins. */
  tops: number[];
  links: PageLink[];
  /** Where the paragraphs of the text begin, by their numbers in the document. */
  paras: { number: number; top: number }[];
  /** How far down the places are that something may lead to. */
  places: Map<string, number>;
  /** How much of the text has been laid out by now, from 0 to 1. */
  progress: number;
}

/** The first pages of a long document are there long before the last. */
export async function* layOut(bytes: Uint8Array): AsyncGenerator<Pages> {
  const { zip, parts } = await readParts(bytes);
  const main = parts[0]!;
  const { head, tail, sections, pieces } = readBody(main.xml);
  const rightToLeft = isRightToLeft(main.xml);
  const drawings = await Drawings.open(zip, parts);
  const read = async (xml: string, others: DocxPart[] = []) => {
    const adapted = [{ ...main, xml: head + xml + tail }, ...others].map(part => {
      const taken = drawings.takeFrom(part);
      return { ...taken, xml: mendProperties(taken.xml, rightToLeft) };
    });
    const packed = await packParts(zip, adapted);
    const [document] = await Promise.all([parse(packed), drawings.load()]);
    return document;
  };

  const asParagraphs = sections.map(section => `<p><pPr>${section}</pPr></p>`).join('') || '<p/>';
  const frame = await read(asParagraphs, parts.slice(1));
  const model = new DocumentModel(frame, isOldLayout(parts));
  for (const [i, section] of sections.entries()) {
    model.sections[i]!.border = readPageBorder(section);
    model.sections[i]!.pitch = linePitchOf(section);
  }
  const stage = new Stage(await draw(frame, drawings), model, drawings);
  try {
    let done = 0;
    for (const piece of pieces()) {
      const { xml, isLast } = piece;
      const document = await read(xml);
      document.footnotesPart = frame.footnotesPart;
      document.endnotesPart = frame.endnotesPart;
      model.add(document);
      done += xml.length;
      const pages = stage.makePages(await draw(document, drawings), piece);
      if (pages) yield { ...pages, progress: isLast ? 1 : Math.min(0.99, done / main.xml.length) };
      await yieldNow();
    }
  } finally {
    stage.remove();
  }
}

/** Word 2013 lays tables out another way; what was made before says so, or nothing. */
function isOldLayout(parts: readonly DocxPart[]): boolean {
  const settings = parts.find(({ kind }) => kind === 'settings')?.xml ?? '';
  return Number(/:name="compatibilityMode"[^<>]*:val="(\d+)"/.exec(settings)?.[1] ?? 12) < 15;
}

/** How far apart the lines of a section are at least, in points; many templates of East Asia have such a grid. */
function linePitchOf(section: string): number {
  const grid = /<(?:[\w-]+:)?docGrid ([^<>]*)/.exec(section)?.[1] ?? '';
  if (!/:type="(lines|linesAndChars|snapToChars)"/.test(grid)) return 0;
  return Number(/:linePitch="(\d{1,4})"/.exec(grid)?.[1] ?? 0) / 20;
}
