import assert from 'node:assert/strict';
import { renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { namesIn, openLibrary } from '../../../test/kit/library.ts';
import { WIN } from './paths.ts';

type Library = ReturnType<typeof openLibrary>;

/** Waits until the list holds exactly these documents, as a user who watches it would. */
async function listBecomes({ library, documents }: Library, names: string[]) {
  let now: string[] = [];
  for (let i = 0; i < 100; i++) {
    now = namesIn(documents, await library.scan());
    if (JSON.stringify(now) === JSON.stringify(names.sort())) return;
    await pause(30);
  }
  assert.deepEqual(now, names);
}

test('lists the documents of a folder tree and nothing else', async t => {
  const deep = 'a/b/c/d/e/f/g/h';
  const { library, documents, put } = openLibrary(t, {
    'Báo cáo.DOCX': 'x',
    ['Báo cáo tháng.docx'.normalize('NFD')]: 'x',
    'photo.png': 'x',
    '~$report.docx': 'x',
    '.hidden.docx': 'x',
    '.git/notes.md': 'x',
    'Node_Modules/readme.md': 'x',
    'program files (x86)/readme.txt': 'x',
    'old.pdf/inside.txt': 'x',
    [`${deep}/eight.txt`]: 'x',
    [`${deep}/i/nine.txt`]: 'x',
  });
  if (!WIN) {
    symlinkSync(put('target.txt'), join(documents, 'link.txt'));
    symlinkSync(join(documents, 'a'), join(documents, 'linked'));
  } else put('target.txt');
  const list = await library.scan();
  assert.deepEqual(
    namesIn(documents, list),
    [
      'Báo cáo tháng.docx'.normalize('NFD'),
      'Báo cáo.DOCX',
      `${deep}/eight.txt`,
      'old.pdf/inside.txt',
      'target.txt',
    ].sort(),
  );
  assert.equal(list.truncated, false);
});

test('follows what other programs do', async t => {
  const desk = openLibrary(t, { 'a.txt': 'x', 'plans/b.docx': 'x', 'plans/old/c.pdf': 'x' });
  const { documents, folder, put, path } = desk;
  await desk.library.scan();

  put('new/deep/d.xlsx');
  await listBecomes(desk, ['a.txt', 'plans/b.docx', 'plans/old/c.pdf', 'new/deep/d.xlsx']);

  renameSync(path('plans'), path('Kế hoạch'));
  await listBecomes(desk, ['a.txt', 'Kế hoạch/b.docx', 'Kế hoạch/old/c.pdf', 'new/deep/d.xlsx']);
  // A renamed folder is still heard, and so is a file that was replaced by another one.
  put('Kế hoạch/old/e.txt');
  writeFileSync(path('.a.tmp'), 'longer');
  renameSync(path('.a.tmp'), path('a.txt'));
  await listBecomes(desk, [
    'a.txt',
    'Kế hoạch/b.docx',
    'Kế hoạch/old/c.pdf',
    'Kế hoạch/old/e.txt',
    'new/deep/d.xlsx',
  ]);
  put('a.txt', 'longest of all');
  for (let i = 0; i < 100 && (await desk.library.locate(path('a.txt')))?.size !== 14; i++) await pause(30);
  assert.equal((await desk.library.scan()).files.find(file => file.name === 'a.txt')?.size, 14);

  renameSync(path('Kế hoạch'), join(folder, 'elsewhere'));
  rmSync(path('new'), { recursive: true });
  await listBecomes(desk, ['a.txt']);
  renameSync(join(folder, 'elsewhere'), path('back'));
  await listBecomes(desk, ['a.txt', 'back/b.docx', 'back/old/c.pdf', 'back/old/e.txt']);
  assert.deepEqual(namesIn(documents, await desk.library.scan({ force: true })), [
    'a.txt',
    'back/b.docx',
    'back/old/c.pdf',
    'back/old/e.txt',
  ]);
  assert.ok(desk.changes.every(({ reason }) => reason === 'watch'));
});
