import assert from 'node:assert/strict';
import { copyFileSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { NO_LIBRE_OFFICE } from './kit/libre-office.ts';
import { openDesk, withoutBrowser } from './kit/page.ts';

declare const talvero: import('../src/shared/bridge/index.ts').Talvero;

test('an old Word file is read, edited, looked at and converted from the page', {
  skip: withoutBrowser,
}, async t => {
  const { page, home } = await openDesk(t, { name: 'An' });
  const path = join(home, 'Documents/Hợp đồng.doc');
  mkdirSync(join(home, 'Documents'), { recursive: true });
  copyFileSync('test/files/every-kind-of-text.doc', path);

  const text = await page.evaluate(source => talvero.fm.readDocText(source), path);
  assert.ok(text.ok && text.blocks?.length === 15);
  const edited = await page.evaluate(source => talvero.fm.createDocx(source, ['Mới']), path);
  assert.ok(edited.ok && edited.file.name === 'Hợp đồng (đã sửa).docx' && edited.file.rootId === 'documents');

  const { phases, preview, read } = await page.evaluate(async source => {
    const phases: string[] = [];
    const stop = talvero.fm.convert.onProgress(event => phases.push(event.phase));
    const preview = await talvero.fm.convert.preview(source, 'job');
    const read = preview.ok ? await talvero.fm.convert.read(preview.token) : undefined;
    stop();
    return { phases, preview, read: read?.ok ? [...read.data.subarray(0, 2)] : null };
  }, path);
  const saved = await page.evaluate(
    source => talvero.fm.convert.save(source, 'next', { allowBasic: true }),
    path,
  );
  assert.ok(saved.ok && saved.file.name === 'Hợp đồng (đã chuyển).docx');
  if (NO_LIBRE_OFFICE) {
    assert.ok(!preview.ok && preview.code === 'noEngine' && saved.lossy);
    return;
  }
  assert.deepEqual(read, [...Buffer.from('PK')]);
  assert.deepEqual(phases, ['queued', 'copy', 'convert', 'done']);
  assert.equal(saved.engine, 'libreoffice');
});
