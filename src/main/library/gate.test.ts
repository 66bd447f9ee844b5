import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { openLibrary } from '../../../test/kit/library.ts';
import { WIN } from './paths.ts';

test('only documents inside the roots can be touched', async t => {
  const { library, folder, documents, path, put } = openLibrary(t, {
    'a.TXT': 'x',
    'photo.png': 'x',
    notes: 'x',
    '~$a.docx': 'x',
    '.budget.xlsx': 'x',
    'old.pdf/in.txt': 'x',
  });
  mkdirSync(join(folder, 'documents2'));
  for (const name of ['secret.txt', 'documents2/near.txt', 'program.exe'])
    writeFileSync(join(folder, name), 'secret');
  if (!WIN) {
    symlinkSync(join(folder, 'secret.txt'), path('link.txt'));
    symlinkSync(folder, path('linked'));
    symlinkSync(path('photo.png'), path('picture.txt'));
    symlinkSync(put('inner.txt'), path('alias.txt'));
    assert.equal((await library.readText(path('alias.txt'))).ok, true);
  }
  assert.equal((await library.readText(path('a.TXT'))).ok, true);
  assert.equal((await library.readText(path('old.pdf/../a.TXT'))).ok, true);

  for (const [given, error] of [
    [undefined, 'denied'],
    [7, 'denied'],
    ['', 'denied'],
    [`${path('a.TXT')}\0`, 'denied'],
    [documents, 'denied'],
    ...['photo.png', 'notes', '~$a.docx', '.budget.xlsx', 'old.pdf'].map(name => [path(name), 'denied']),
    [join(folder, 'secret.txt'), 'denied'],
    [join(folder, 'documents2/near.txt'), 'denied'],
    [`${documents}/../secret.txt`, 'denied'],
    [path('missing.txt'), 'notFound'],
    ...(WIN
      ? [[path('con.txt'), 'notFound']] // a plain name there, and no device
      : [
          [path('a.TXT/x.txt'), 'denied'],
          [path('link.txt'), 'denied'],
          [path('linked/secret.txt'), 'denied'],
          [path('picture.txt'), 'denied'],
        ]),
  ] as const) {
    const touching = [library.readText, library.stat, library.open, library.reveal, library.listVersions];
    for (const touch of [...touching, (file: unknown) => library.writeText(file, 'new', 1)]) {
      const answer = await touch(given);
      assert.equal(!answer.ok && answer.error, error, `${given}`);
    }
    assert.equal(await library.locate(given), null);
  }
  assert.equal(readFileSync(join(folder, 'secret.txt'), 'utf8'), 'secret');
});

test('a file that becomes a link between two calls stays closed', {
  skip: WIN && 'Wine knows no links',
}, async t => {
  const { library, folder, path } = openLibrary(t, { 'a.txt': 'mine', 'sub/b.txt': 'mine' });
  writeFileSync(join(folder, 'b.txt'), 'secret');
  const read = await library.readText(path('a.txt'));
  assert.ok(read.ok);
  renameSync(path('a.txt'), path('c.txt'));
  symlinkSync(join(folder, 'b.txt'), path('a.txt'));
  renameSync(path('sub'), path('sub2'));
  symlinkSync(folder, path('sub'));
  for (const name of ['a.txt', 'sub/b.txt']) {
    const written = await library.writeText(path(name), 'new', read.mtimeMs);
    assert.equal(!written.ok && written.error, 'denied');
    assert.equal((await library.readText(path(name))).ok, false);
  }
  assert.equal(readFileSync(join(folder, 'b.txt'), 'utf8'), 'secret');
});

test('a root around the program’s own folder doesn’t open that', async t => {
  const desk = openLibrary(t, { 'a.txt': 'x' });
  const { library } = desk;
  await library.setRootEnabled('documents', true); // writes the list of roots
  const around = desk.open({ builtinRoots: () => [{ id: 'documents', path: desk.folder }] });
  assert.equal((await around.readText(desk.path('a.txt'))).ok, true);
  const own = await around.writeText(join(desk.dataDir, 'fm-roots.json'), '{}', 1);
  assert.equal(!own.ok && own.error, 'denied');
});

test('Windows finds a document in any letter case', { skip: !WIN }, async t => {
  const { library, path } = openLibrary(t, { 'Kế hoạch.txt': 'x' });
  const other = path('Kế hoạch.txt').toUpperCase();
  assert.equal((await library.readText(other)).ok, true);
  assert.equal((await library.locate(other))!.path, path('Kế hoạch.txt'));
  await library.scan();
  assert.equal((await library.scan({ force: true })).files[0]!.id, (await library.locate(other))!.id);
});
