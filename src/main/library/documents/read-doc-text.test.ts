import assert from 'node:assert/strict';
import { copyFileSync, readFileSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../../../test/kit/temporary-folder.ts';
import { MAX_DOC } from '../../../shared/file-formats.ts';
import { buildStructuredDocx } from '../../../shared/office/write-docx.ts';
import { checkRecv } from '../gate.ts';
import { readDocTextWith } from './read-doc-text.ts';
import { createWorkers } from './run-worker.ts';

const FIXTURE = 'test/files/every-kind-of-text.doc';
const read = readDocTextWith(
  checkRecv,
  createWorkers(join(process.env.TALVERO_BUILD!, 'main/document-worker.js')),
);

test('the text of an old document comes with its structure, a new one under an old name without', async () => {
  const folder = temporaryFolder();
  copyFileSync(FIXTURE, join(folder, 'cũ.doc'));
  const old = await read(join(folder, 'cũ.doc'));
  assert.ok(old.ok && !old.truncated && old.mtimeMs > 0);
  assert.deepEqual([old.paragraphs[0], old.paragraphs[10]], ['Tiêu đề', 'A1 A1b\tđầu ô\t']);
  assert.deepEqual([old.blocks?.length, old.sections?.comments], [15, ['Xem lại']]);

  writeFileSync(join(folder, 'new.doc'), await buildStructuredDocx([{ t: 'p', text: 'Mới\ttinh', h: 1 }]));
  const { mtimeMs: _, ...answer } = (await read(join(folder, 'new.doc'))) as { mtimeMs: number };
  assert.deepEqual(answer, { ok: true, paragraphs: ['Mới\ttinh'], truncated: false });
});

test('what can’t be read is refused', async () => {
  const folder = temporaryFolder();
  const encrypted = readFileSync(FIXTURE);
  encrypted[encrypted.indexOf('eca5', 0, 'hex') + 11]! |= 1;
  for (const [name, content, error] of [
    ['a.docx', 'x', 'denied'],
    ['text.doc', 'only text', 'invalid'],
    ['empty.doc', '', 'invalid'],
    ['encrypted.doc', encrypted, 'invalid'],
    ['long.doc', 'x', 'tooBig'],
  ] as const) {
    writeFileSync(join(folder, name), content);
    if (error === 'tooBig') truncateSync(join(folder, name), MAX_DOC + 1);
    const answer = await read(join(folder, name));
    assert.ok(!answer.ok && answer.error === error, name);
    if (error === 'invalid') assert.ok(answer.message, name);
    assert.equal(answer.code, name === 'encrypted.doc' ? 'protected' : undefined);
  }
  assert.deepEqual(await read(join(folder, 'missing.doc')), { ok: false, error: 'notFound' });
});

test('a document that breaks its reader harms nothing else', async () => {
  const broken = join(temporaryFolder(), 'broken.mjs');
  writeFileSync(broken, 'process.kill(process.pid, "SIGKILL")'); // as the system does when memory runs out
  const answer = await readDocTextWith(checkRecv, createWorkers(broken))(FIXTURE);
  assert.ok(!answer.ok && answer.error === 'invalid' && /memory/.test(answer.message!));
});
