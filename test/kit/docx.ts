import type { TestContext } from 'node:test';
import type { Page } from 'playwright-core';
import {
  buildZip,
  contentTypes,
  type PackagePart,
  relationships,
} from '../../src/shared/office/package-parts.ts';
import { openViewer } from './viewer.ts';

declare global {
  /** What was written, the newest last. */
  var saved: Uint8Array[];
}

export const W = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';
export const p = (text: string, pPr = '') => `<w:p><w:pPr>${pPr}</w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`;
/** A file whose main part has this body. */
export const docx = (body: string, others: PackagePart[] = [], rels: [string, string, string][] = []) =>
  buildZip([
    contentTypes([['word/document.xml', 'wordprocessingml.document.main']]),
    relationships('_rels/.rels', [['r1', 'officeDocument', 'word/document.xml']]),
    ['word/document.xml', `<w:document ${W}><w:body>${body}</w:body></w:document>`],
    relationships('word/_rels/document.xml.rels', rels),
    ...others,
  ]);

/** Puts the file into the viewer; answers how long that took. */
export const show = (page: Page, bytes: Uint8Array): Promise<number> =>
  page.evaluate(
    async bytes => {
      const written: Uint8Array[] = [];
      Object.assign(globalThis, { saved: written });
      Object.assign(api, {
        readBinary: async () => ({ ok: true, data: Uint8Array.from(bytes), mtimeMs: 1 }),
        writeBinary: async (_: string, data: Uint8Array) => ({ ok: written.push(data) > 0, mtimeMs: 2 }),
      });
      const start = performance.now();
      // Another file each time: the viewer asks only once for each whether it may be saved.
      await showFile('Hợp đồng.docx', { file: { name: 'Hợp đồng.docx', path: crypto.randomUUID() } });
      return performance.now() - start;
    },
    [...bytes],
  );
export async function openFile(t: TestContext, bytes: Uint8Array) {
  const { page } = await openViewer(t);
  await show(page, bytes);
  return page;
}
