import assert from 'node:assert/strict';
import { test } from 'node:test';
import { withoutBrowser } from '../../../test/kit/browser.ts';
import { openViewer } from '../../../test/kit/viewer.ts';
import { buildPackage, pack } from '../../shared/office/zip.ts';

const skip = { skip: withoutBrowser };

/** An old file, and a service with one engine that makes a document of two lines; each job waits for `finish`. */
async function openOld(t: Parameters<typeof openViewer>[0]) {
  const viewer = await openViewer(t);
  await viewer.put('Báo cáo.odt', 'old');
  await viewer.put('new.docx', await smallDocx());
  await viewer.page.evaluate(() => {
    const calls: string[] = [];
    const jobs = new Map<string, (answer: unknown) => void>();
    let tell: (progress: any) => void = () => {};
    const convert = {
      engines: async () => ({
        ok: true,
        engines: [{ id: 'libreoffice', label: 'LibreOffice', path: '', targets: ['docx'] }],
        byTarget: { docx: 'libreoffice', xlsx: null, pptx: null },
        basic: [],
      }),
      preview: (_: string, jobId?: string, options?: { cacheOnly?: boolean }) => {
        calls.push(options?.cacheOnly ? 'look' : 'preview');
        if (options?.cacheOnly) return Promise.resolve(state.cached);
        return new Promise(done => jobs.set(jobId!, done));
      },
      read: async () => ({ ok: true, data: state.content.slice(), ext: 'docx', mtimeMs: 1 }),
      close: async () => !!calls.push('close'),
      save: (_: string, jobId: string) => {
        calls.push('save');
        return new Promise(done => jobs.set(jobId, done));
      },
      cancel: async (jobId: string) => {
        jobs.get(jobId)!({ ok: false, error: 'failed', code: 'cancelled' });
        return true;
      },
      onProgress: (listener: typeof tell) => {
        tell = listener;
        return () => {};
      },
    };
    const state = {
      calls,
      cached: { ok: false, error: 'failed', code: 'notCached' } as unknown,
      content: shelf.get('new.docx')!.data,
      phase: (phase: string) => {
        for (const jobId of jobs.keys()) tell({ jobId, phase });
        tell({ jobId: 'another', phase: 'queued' });
      },
      finish: (answer: unknown) => {
        for (const done of jobs.values()) done(answer);
      },
    };
    Object.assign(api, { convert });
    Object.assign(globalThis, { service: state });
  });
  await viewer.show('Báo cáo.odt');
  return viewer;
}
declare const service: {
  calls: string[];
  cached: unknown;
  content: Uint8Array;
  phase: (phase: string) => void;
  finish: (answer: unknown) => void;
};

async function smallDocx(): Promise<Uint8Array> {
  const schemas = 'http://schemas.openxmlformats.org';
  const parts = {
    '[Content_Types].xml': `<Types xmlns="${schemas}/package/2006/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Override PartName="/word/document.xml" ContentType="application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml"/></Types>`,
    '_rels/.rels': `<Relationships xmlns="${schemas}/package/2006/relationships"><Relationship Id="r1" Type="${schemas}/officeDocument/2006/relationships/officeDocument" Target="word/document.xml"/></Relationships>`,
    'word/document.xml': `<w:document xmlns:w="${schemas}/wordprocessingml/2006/main"><w:body><w:p><w:r><w:t>Đủ định dạng</w:t></w:r></w:p></w:body></w:document>`,
  };
  return buildPackage(await Promise.all(Object.entries(parts).map(([name, xml]) => pack({ name }, xml))));
}

test('an old file is shown converted, and can be shown quickly again', skip, async t => {
  const { page, show, put } = await openOld(t);
  const button = (name: string) => page.getByRole('button', { name });
  const calls = () => page.evaluate(() => service.calls.splice(0));
  await page.getByText('Converter: LibreOffice').waitFor();
  assert.deepEqual(await calls(), ['look']);

  await button('View full formatting').click();
  await page.getByText('Waiting for the converter…').waitFor();
  await page.evaluate(() => service.phase('convert'));
  await page.getByText('Converting with LibreOffice… 0 s').waitFor();
  await button('Cancel').click();
  await button('Cancel').waitFor({ state: 'detached' });
  assert.equal(await page.getByRole('alert').count(), 0);

  await button('View full formatting').click();
  await page.evaluate(() => service.finish({ ok: true, token: 't', ext: 'docx', engine: 'libreoffice' }));
  await page.getByText('(read-only), converted from .odt with LibreOffice').waitFor();
  assert.deepEqual(await calls(), ['preview', 'preview', 'close']);
  await page.evaluate(() => {
    service.cached = { ok: true, token: 't', ext: 'docx', engine: 'libreoffice' };
  });
  await button('Quick view').click();
  await button('View full formatting').waitFor();
  assert.deepEqual(await calls(), []); // it stays as long as this viewer
  await show('Báo cáo.odt');
  await button('Quick view').waitFor();

  // Rich text that is called .doc can't be read as one, but converted.
  await put('Quyết định.doc', '{\\rtf1 a}');
  await page.evaluate(() => {
    service.cached = { ok: false, error: 'failed', code: 'notCached' };
    api.readDocText = async () => ({ ok: false, error: 'invalid' });
  });
  await show('Quyết định.doc');
  await page.getByText('can be viewed here: click “View full formatting” above').waitFor();
  await button('View full formatting').waitFor();
  assert.equal(await page.getByText('install LibreOffice').count(), 0);
});

test("a conversion that can't be shown leads back to the quick view", skip, async t => {
  const { page } = await openOld(t);
  await page.evaluate(() => {
    service.content = new TextEncoder().encode('nothing to show');
  });
  await page.getByRole('button', { name: 'View full formatting' }).click();
  await page.evaluate(() => service.finish({ ok: true, token: 't', ext: 'docx', engine: 'libreoffice' }));
  await page.getByRole('alert').getByText("This file couldn't be converted.").waitFor();
  await page.getByText('legacy Office format (.odt)').waitFor();
});

test('editing an old file makes a converted copy, or says what is missing', skip, async t => {
  const { page } = await openOld(t);
  const edit = () =>
    page.evaluate(async () => {
      const answer = handle.beginEdit();
      await new Promise(done => setTimeout(done, 50));
      service.finish({ ok: true, file: { name: 'Báo cáo (converted).docx', path: 'new' }, lossy: false });
      return answer;
    });
  assert.equal(await edit(), 'handled');
  await page.getByText('Created “Báo cáo (converted).docx”').waitFor();
  await page.getByRole('button', { name: 'Open new file' }).click();
  assert.deepEqual(await page.evaluate(() => told.map(([name]) => name)), ['created', 'open']);

  await page.evaluate(() => {
    delete api.convert;
  });
  await page.evaluate(() => showFile('Báo cáo.odt'));
  assert.equal(await edit(), 'none');
  await page.getByRole('alert').getByText('Install LibreOffice').waitFor();
});
