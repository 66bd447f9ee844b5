import assert from 'node:assert/strict';
import {
  chmodSync,
  chownSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { holdFile, limitFiles, lockFolder } from '../../../test/kit/disk.ts';
import { namesIn, openLibrary } from '../../../test/kit/library.ts';
import { MOTW_TEXT } from '../disk/mark-of-the-web.ts';
import { PIECE } from './open.ts';
import { WIN } from './paths.ts';

type Library = ReturnType<typeof openLibrary>['library'];
const PACKAGE = Buffer.concat([Buffer.from('PK\x03\x04'), Buffer.alloc(30, 1)]);
const MAX_TEXT = 5_242_880;

async function timeOf(library: Library, path: string): Promise<number> {
  const now = await library.stat(path);
  assert.ok(now.ok);
  return now.mtimeMs;
}
/** Writes over what is there now. */
const save = async (library: Library, path: string, text: string) =>
  library.writeText(path, text, await timeOf(library, path));

async function versionsOf(library: Library, path: string): Promise<string[]> {
  const listed = await library.listVersions(path);
  assert.ok(listed.ok);
  const read = await Promise.all(listed.versions.map(({ id }) => library.readVersion(path, id)));
  return read.map(version => (version.ok && version.kind === 'text' ? version.text : 'unreadable'));
}

test('a text keeps its byte order mark and line ends', async t => {
  const marked = '\ufeffMột\r\nHai\nBa\rBốn';
  const { library, path, put } = openLibrary(t, { 'windows.txt': marked, 'plain.md': 'a\nb' });
  const read = await library.readText(path('windows.txt'));
  assert.ok(read.ok);
  assert.equal(read.text, 'Một\nHai\nBa\rBốn');
  assert.equal((await library.writeText(path('windows.txt'), 'A\r\nB\nC', read.mtimeMs)).ok, true);
  assert.equal(readFileSync(path('windows.txt'), 'utf8'), '\ufeffA\r\nB\r\nC');
  assert.equal((await save(library, path('plain.md'), 'A\r\nB')).ok, true);
  assert.equal(readFileSync(path('plain.md'), 'utf8'), 'A\nB');

  // Long files are read and written in pieces: one ends between these line ends, another within a letter.
  put('long.txt', `${'x'.repeat(PIECE - 1)}\r\n`);
  const long = `a${'😀'.repeat(PIECE / 3)}\n`;
  assert.equal((await save(library, path('long.txt'), long)).ok, true);
  assert.ok(readFileSync(path('long.txt'), 'utf8') === long.replace('\n', '\r\n'));
});

test('documents behind long paths are documents like others', {
  skip: WIN && 'Wine can’t resolve them',
}, async t => {
  const { library, path, documents } = openLibrary(t, {
    [`${'Hồ sơ khách hàng miền Nam/'.repeat(8)}${'a'.repeat(150)}.txt`]: '0',
  });
  const [name] = namesIn(documents, await library.scan());
  assert.ok(path(name!).length > 350);
  assert.equal((await save(library, path(name!), '1')).ok, true);
  assert.deepEqual(await versionsOf(library, path(name!)), ['0']);
  assert.equal((await library.rename(path(name!), 'b.txt')).ok, true);
});

test('a write over a file that has changed is refused', async t => {
  const { library, path, dataDir } = openLibrary(t, { 'a.txt': 'first' });
  const read = await library.readText(path('a.txt'));
  assert.ok(read.ok);
  writeFileSync(path('a.txt'), 'by another program');
  utimesSync(path('a.txt'), 1e9, 1e9);
  for (const expected of [read.mtimeMs, undefined, NaN, '1', 1e12 + 2]) {
    const written = await library.writeText(path('a.txt'), 'mine', expected);
    assert.equal(!written.ok && written.error, 'conflict', `${expected}`);
  }
  assert.equal(readFileSync(path('a.txt'), 'utf8'), 'by another program');
  assert.throws(() => readdirSync(join(dataDir, 'fm-backup'))); // nothing was copied for nothing
  assert.equal((await library.writeText(path('a.txt'), 'mine', 1e12 + 1)).ok, true);
});

test('a document whose folder was renamed is written anew where it lay, and over nothing', async t => {
  const { library, path, documents, folder } = openLibrary(t, { 'Kho/a.csv': 'số', 'Kho/b.docx': PACKAGE });
  renameSync(path('Kho'), path('Kho cũ'));
  const written = await library.writeText(path('Kho/a.csv'), 'số 2', null);
  assert.deepEqual(written, { ok: true, mtimeMs: await timeOf(library, path('Kho/a.csv')) });
  assert.equal(readFileSync(path('Kho/a.csv'), 'utf8'), '\ufeffsố 2', 'for a spreadsheet');
  assert.equal((await library.writeBinary(path('Kho/b.docx'), PACKAGE, null)).ok, true);
  for (const [where, error] of [
    [path('Kho/a.csv'), 'conflict'],
    [join(folder, 'c.txt'), 'denied'],
    [join(documents, '../data/c.txt'), 'denied'],
  ] as const) {
    const refused = await library.writeText(where, 'x', null);
    assert.equal(!refused.ok && refused.error, error);
  }
});

test('every content that was written over is among the versions', async t => {
  const { library, path } = openLibrary(t, { 'a.txt': '0', 'other/a.txt': 'other 0' });
  await save(library, path('other/a.txt'), 'other 1');
  // Two that both saw the same file: the first one's text must not be lost.
  const before = await timeOf(library, path('a.txt'));
  const both = await Promise.all(['1', '2'].map(text => library.writeText(path('a.txt'), text, before)));
  assert.ok(both.every(({ ok }) => ok));
  for (let i = 3; i <= 24; i++) assert.equal((await save(library, path('a.txt'), `${i}`)).ok, true);
  const newest = Array.from({ length: 20 }, (_, at) => `${23 - at}`);
  assert.deepEqual(await versionsOf(library, path('a.txt')), newest);
  assert.deepEqual(await versionsOf(library, path('other/a.txt')), ['other 0']);

  const listed = await library.listVersions(path('a.txt'));
  assert.ok(listed.ok);
  const oldest = listed.versions.at(-1)!;
  const restored = await library.restoreVersion(path('a.txt'), oldest.id, listed.current.mtimeMs);
  assert.ok(restored.ok);
  assert.equal(readFileSync(path('a.txt'), 'utf8'), '4');
  assert.equal((await versionsOf(library, path('a.txt')))[0], '24');
  assert.equal(restored.mtimeMs, await timeOf(library, path('a.txt')));

  for (const [id, error] of [
    [`../fm-backup/${oldest.id}`, 'invalid'],
    [7, 'invalid'],
    ['20200101-000000-a.txt', 'notFound'],
    [((await library.listVersions(path('other/a.txt'))) as any).versions[0].id, 'notFound'],
  ] as const) {
    const read = await library.readVersion(path('a.txt'), id);
    assert.equal(!read.ok && read.error, error, `${id}`);
  }
});

test('versions go with a document that gets another name, and not to the next one of the old name', async t => {
  const { library, path, put } = openLibrary(t, { 'a.txt': '0', 'other/b.txt': 'x', 'third/a.txt': 'z' });
  for (const text of ['1', '2']) await save(library, path('a.txt'), text);
  for (const name of ['other/b.txt', 'third/a.txt']) await save(library, path(name), 'y'); // in the same second
  const renamed = await Promise.all(
    ['a.txt', 'third/a.txt'].map(name => library.rename(path(name), 'b.txt')),
  );
  assert.ok(renamed.every(({ ok }) => ok));
  put('a.txt', 'new');
  assert.deepEqual(await versionsOf(library, path('b.txt')), ['1', '0']);
  assert.deepEqual(await versionsOf(library, path('other/b.txt')), ['x']);
  assert.deepEqual(await versionsOf(library, path('third/b.txt')), ['z']);
  assert.deepEqual(await versionsOf(library, path('a.txt')), []);
});

test('a long name that is cut within an emoji has its versions, too', async t => {
  const name = `x${'😀'.repeat(60)}.txt`;
  const { library, path } = openLibrary(t, { [name]: '0' });
  await save(library, path(name), '1');
  assert.deepEqual(await versionsOf(library, path(name)), ['0']);
});

test('the old text is kept, whatever becomes of the new file', async t => {
  const { library, path, put } = openLibrary(t, { 'a.txt': 'old' });
  let isSaving = true;
  // Another program sorts new files away as soon as it sees them.
  const sortAway = () => {
    if (readFileSync(path('a.txt'), 'utf8') === 'new') renameSync(path('a.txt'), path('sorted.txt'));
    else if (isSaving) setImmediate(sortAway);
  };
  for (let saves = 0; saves < 20; ) {
    isSaving = true;
    setImmediate(sortAway);
    const saved = await save(library, path('a.txt'), 'new');
    isSaving = false;
    const isRefused = !saved.ok && saved.error === 'busy'; // on Windows while the other one looks into the file
    if (!isRefused) saves++;
    put('a.txt', 'old');
    assert.equal((await versionsOf(library, path('a.txt'))).length, saves);
  }
});

test('copies that a wrong clock has dated ahead don’t push out new ones', async t => {
  const { library, path, dataDir } = openLibrary(t, { 'a.txt': '0' });
  await save(library, path('a.txt'), '1');
  for (let i = 10; i < 35; i++) writeFileSync(join(dataDir, `fm-backup/209901${i}-000000-a.txt`), 'ahead');
  for (let i = 2; i <= 4; i++) await save(library, path('a.txt'), `${i}`);
  const kept = await versionsOf(library, path('a.txt'));
  assert.equal(kept.length, 20);
  assert.deepEqual(
    kept.filter(text => text !== 'ahead'),
    ['3', '2', '1', '0'],
  );
});

test('a file that can’t be replaced stays whole, and costs no version', async t => {
  const { library, path, documents } = openLibrary(t, { 'sub/a.txt': '0' });
  await save(library, path('sub/a.txt'), '1');
  const before = await timeOf(library, path('sub/a.txt'));
  const release = holdFile(path('sub/a.txt'));
  if (!release) return t.skip('only root can hold a file here');
  try {
    for (let i = 0; i < 3; i++) {
      const written = await library.writeText(path('sub/a.txt'), '2', before);
      assert.equal(!written.ok && written.error, 'busy');
    }
  } finally {
    release();
  }
  assert.deepEqual(namesIn(documents, await library.scan()), ['sub/a.txt']);
  assert.deepEqual(readdirSync(path('sub')), ['a.txt']); // nothing half written lies beside it
  assert.equal(readFileSync(path('sub/a.txt'), 'utf8'), '1');
  assert.deepEqual(await versionsOf(library, path('sub/a.txt')), ['0']);
});

test('a full disk leaves the file as it was and no half ones', async t => {
  const { library, path } = openLibrary(t, { 'a.txt': '0', 'big.txt': 'x'.repeat(200_000) });
  const big = await timeOf(library, path('big.txt'));
  if (!limitFiles(100_000)) return t.skip('no limit can be set here');
  try {
    const written = await save(library, path('a.txt'), 'y'.repeat(200_000));
    assert.equal(!written.ok && written.error, 'failed');
    // Here only the copy of what is replaced finds no room.
    const replaced = await library.writeText(path('big.txt'), 'small', big);
    assert.equal(!replaced.ok && replaced.error, 'failed');
  } finally {
    limitFiles('unlimited');
  }
  assert.equal(readFileSync(path('a.txt'), 'utf8'), '0');
  assert.equal(statSync(path('big.txt')).size, 200_000);
  assert.deepEqual(readdirSync(path('.')).sort(), ['a.txt', 'big.txt']);
  assert.deepEqual(await versionsOf(library, path('a.txt')), []);
});

test('types, sizes and forms are checked before anything is written', async t => {
  const big = Buffer.alloc(MAX_TEXT, 'x');
  const { library, path } = openLibrary(t, {
    'a.txt': 'a\r\n',
    'full.txt': big,
    'over.txt': Buffer.concat([big, Buffer.from('x')]),
    'a.docx': PACKAGE,
    'a.xlsx': PACKAGE,
    'a.pdf': 'x',
  });
  assert.equal((await library.readText(path('full.txt'))).ok, true);
  const over = await library.readText(path('over.txt'));
  assert.equal(!over.ok && over.error, 'tooBig');

  const write = async (kind: 'writeText' | 'writeBinary', name: string, content: unknown) => {
    const written = await library[kind](path(name), content, await timeOf(library, path(name)));
    return written.ok || written.error;
  };
  assert.equal(await write('writeText', 'a.txt', 7), 'invalid');
  assert.equal(await write('writeText', 'a.docx', 'x'), 'denied');
  assert.equal(await write('writeText', 'a.pdf', 'x'), 'denied');
  assert.equal(await write('writeText', 'a.txt', `x${big}`), 'tooBig');
  assert.equal(await write('writeText', 'a.txt', '\n'.repeat(MAX_TEXT / 2 + 1)), 'tooBig'); // two bytes a line there
  assert.equal(await write('writeBinary', 'a.docx', 'x'), 'invalid');
  assert.equal(await write('writeBinary', 'a.txt', PACKAGE), 'denied');
  assert.equal(await write('writeBinary', 'a.docx', Buffer.from('no package at all, only text')), 'invalid');
  assert.equal(await write('writeBinary', 'a.xlsx', Buffer.from('not looked into')), true);
  assert.equal(await write('writeBinary', 'a.docx', PACKAGE), true);
  assert.equal(readFileSync(path('a.txt'), 'utf8'), 'a\r\n');
});

test('a received document still tells Windows that it has come from elsewhere once it is saved', {
  skip: !WIN && 'only Windows has such a mark',
}, async t => {
  const { library, path } = openLibrary(t, { 'a.txt': '0' });
  writeFileSync(path('a.txt:Zone.Identifier'), MOTW_TEXT);
  await save(library, path('a.txt'), '1');
  assert.equal(readFileSync(path('a.txt:Zone.Identifier'), 'utf8'), MOTW_TEXT);
});

test('a replaced file keeps its rights', { skip: WIN && 'Windows has others' }, async t => {
  const { library, path } = openLibrary(t, { 'a.txt': '0' });
  chmodSync(path('a.txt'), 0o640);
  const group =
    process.getgroups!().find(id => id !== process.getgid!()) ?? (process.getuid!() ? undefined : 1);
  if (group !== undefined) chownSync(path('a.txt'), -1, group);
  await save(library, path('a.txt'), '1');
  const { mode, gid } = statSync(path('a.txt'));
  assert.deepEqual([mode & 0o777, gid], [0o640, group ?? gid]);
});

test('what lies where nobody may write is known before it is edited', async t => {
  const { library, path } = openLibrary(t, { 'a.txt': '0', 'Ký/b.txt': '0' });
  const unlock = lockFolder(path('Ký'));
  if (!unlock) return t.skip('only for root');
  t.after(unlock);
  const answers = await Promise.all(['a.txt', 'Ký/b.txt'].map(name => library.isReadOnly(path(name))));
  assert.deepEqual(answers, [false, true]);
});
