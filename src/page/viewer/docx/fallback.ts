/** A plain reading of a DOCX file, for those that can't be laid out in pages. */
import { convertToHtml } from 'mammoth';
import { UNPACKED } from '../../../shared/office/limits.ts';
import { buildPackage, openZip, type PackedPart, ZipError } from '../../../shared/office/zip.ts';
import { checkXml } from './check-xml.ts';
import { sanitizeTree } from './layout/clean.ts';
import { asDocument, serialize } from './layout/markup.ts';
import { readParts } from './layout/parts.ts';

const STYLE = `
body { margin: 0; padding: 20px 24px; color: black; font: 15px/1.5 Calibri, Carlito, sans-serif }
main { box-sizing: border-box; max-width: 820px; margin: 0 auto; padding: 60px; background: white; box-shadow: 0 1px 6px #0002 }
@media (max-width: 700px) { main { padding: 24px } }
img { max-width: 100%; height: auto }
table { border-collapse: collapse }
td, th { padding: 2px 6px; border: 1px solid #999; vertical-align: top }
`;

/** A frame without any permission. Rejects when nothing can be read of the file. */
export async function renderPlain(bytes: Uint8Array, title: string): Promise<HTMLIFrameElement> {
  await check(bytes);
  const { value } = await convertToHtml({ arrayBuffer: (await unpacked(bytes)).buffer as ArrayBuffer });
  const page = new DOMParser().parseFromString(`<!DOCTYPE html><body><main>${value}</main>`, 'text/html');
  const frame = document.createElement('iframe');
  frame.className = 'fv-frame';
  frame.title = title;
  frame.setAttribute('sandbox', '');
  frame.referrerPolicy = 'no-referrer';
  const address = URL.createObjectURL(asDocument(serialize([...sanitizeTree(page.body).childNodes]), STYLE));
  frame.addEventListener('load', () => URL.revokeObjectURL(address), { once: true });
  frame.src = address;
  return frame;
}

/** The converter reads slowly, and malformed text slower still. */
const MOST_TEXT = 4_000_000;
async function check(bytes: Uint8Array) {
  const { parts } = await readParts(bytes);
  if (parts.reduce((sum, { xml }) => sum + xml.length, 0) > MOST_TEXT) throw new ZipError('tooBig');
  for (const { xml } of parts) checkXml(xml);
}

/** The converter unpacks without bounds, so it gets everything unpacked already. */
async function unpacked(bytes: Uint8Array): Promise<Uint8Array> {
  const zip = openZip(bytes, UNPACKED.total);
  const parts: PackedPart[] = [];
  for (const entry of zip.entries) {
    const packed = entry.isFolder ? entry.packed : await zip.bytes(entry, UNPACKED.main);
    parts.push({ ...entry, size: packed.length, method: 0, packed });
  }
  return buildPackage(parts);
}
