import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { type DocSegment, Unreadable } from './result.ts';
import type { TextCollector } from './text-collector.ts';

/** Loaded when the first document needs it. It looks for its worker where this puts it, and then needs no thread. */
async function loadPdfLibrary() {
  // @ts-expect-error: this part of the library has no types
  const pdfjsWorker: unknown = await import('pdfjs-dist/legacy/build/pdf.worker.mjs');
  Object.assign(globalThis, { pdfjsWorker });
  return import('pdfjs-dist/legacy/build/pdf.mjs');
}

const LONGEST_STAMP = 100;
/** Scanned pages, on each of which stands the name of who has scanned or published them. */
const isOnlyStamped = ([first, ...others]: readonly DocSegment[]): boolean =>
  others.length > 0 &&
  first!.text.length <= LONGEST_STAMP &&
  others.every(({ text }) => text === first!.text);

export async function readPdf(bytes: Buffer, text: TextCollector, maxPages: number): Promise<void> {
  const { getDocument, VerbosityLevel } = await loadPdfLibrary();
  const library = fileURLToPath(import.meta.resolve('pdfjs-dist/package.json'));
  // The slash at the end is asked for, also on Windows.
  const folder = (name: string) => `${join(dirname(library), name)}/`;
  const task = getDocument({
    data: new Uint8Array(bytes),
    isEvalSupported: false,
    disableFontFace: true,
    useSystemFonts: false,
    enableXfa: false,
    verbosity: VerbosityLevel.ERRORS,
    cMapUrl: folder('cmaps'),
    cMapPacked: true,
    standardFontDataUrl: folder('standard_fonts'),
  });
  const document = await task.promise.catch((error: Error) => {
    throw new Unreadable(error.name === 'PasswordException' ? 'encrypted' : 'corrupt');
  });
  for (let n = 1; n <= Math.min(document.numPages, maxPages) && !text.truncated; n++) {
    const page = await document.getPage(n);
    const { items } = await page.getTextContent();
    const pieces = items.map(item => ('str' in item ? item.str + (item.hasEOL ? '\n' : ' ') : ''));
    text.add(pieces.join('').replace(/[ \t]+/g, ' '), { k: 'page', n });
    page.cleanup();
  }
  if (document.numPages > maxPages) text.truncated = true;
  if (isOnlyStamped(text.segs)) text.segs.length = 0;
}
