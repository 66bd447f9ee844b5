/** Documents that are ZIP packages. What they unpack to is bounded, whatever they declare. */

import { StyleFonts } from '../../../shared/office/docx/fonts.ts';
import { UNPACKED } from '../../../shared/office/limits.ts';
import { mainPart } from '../../../shared/office/relationships.ts';
import { readSlides } from '../../../shared/office/slides.ts';
import { openZip, ZipError, type ZipPackage } from '../../../shared/office/zip.ts';
import { MIB } from '../../../shared/units.ts';
import { docxXmlParas, odfSlides, odfXmlParas } from './paragraphs.ts';
import { Unreadable } from './result.ts';
import type { TextCollector } from './text-collector.ts';

const ZIP_ENTRY_MAX = 80 * MIB;
const ZIP_TOTAL_MAX = 200 * MIB;

/** Nothing is unpacked when already the directory tells that it would be too much. */
export function openDocument(bytes: Buffer): ZipPackage {
  const zip = openZip(bytes, ZIP_TOTAL_MAX);
  let total = 0;
  for (const { size } of zip.entries) {
    total += size;
    if (size > ZIP_ENTRY_MAX || total > ZIP_TOTAL_MAX) throw new ZipError('tooBig');
  }
  return zip;
}

/** The text of a part. Without it the file isn't what its name says. */
function partOf(zip: ZipPackage, name: string): Promise<string> {
  const entry = zip.entry(name);
  if (!entry) throw new Unreadable('corrupt');
  return zip.text(entry, ZIP_ENTRY_MAX);
}

export async function readDocx(bytes: Buffer, text: TextCollector): Promise<void> {
  const zip = openDocument(bytes);
  const main = await mainPart(zip);
  const name = main && zip.entry(main) ? main : 'word/document.xml';
  const styles = zip.entry('word/styles.xml');
  const fonts = styles && new StyleFonts(await zip.text(styles, UNPACKED.part));
  text.add(docxXmlParas(await partOf(zip, name), fonts).join('\n'));
}

export async function readPptx(bytes: Buffer, text: TextCollector): Promise<void> {
  const zip = openDocument(bytes);
  const isPresentation = zip.entries.some(({ name }) =>
    /^ppt\/(slides\/slide\d+|presentation)\.xml$/i.test(name),
  );
  if (!isPresentation) throw new Unreadable('corrupt');
  let n = 0;
  for await (const slide of readSlides(bytes, () => {})) {
    text.add(slide.map(paragraph => paragraph.text).join('\n'), { k: 'slide', n: ++n });
    if (text.truncated) return;
  }
}

/** The content of an OpenDocument file, which with a password is unreadable though the package isn't. */
async function openDocumentContent(zip: ZipPackage): Promise<string> {
  await refuseEncrypted(zip);
  return partOf(zip, 'content.xml');
}
export async function refuseEncrypted(zip: ZipPackage): Promise<void> {
  const manifest = zip.entry('META-INF/manifest.xml');
  if (manifest && (await zip.text(manifest, UNPACKED.part)).includes('encryption-data'))
    throw new Unreadable('encrypted');
}

export async function readOdt(bytes: Buffer, text: TextCollector): Promise<void> {
  text.add(odfXmlParas(await openDocumentContent(openDocument(bytes))).join('\n'));
}

export async function readOdp(bytes: Buffer, text: TextCollector): Promise<void> {
  let n = 0;
  for (const slide of odfSlides(await openDocumentContent(openDocument(bytes))))
    text.add(slide.join('\n'), { k: 'slide', n: ++n });
}
