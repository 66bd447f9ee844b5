import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join, parse, posix, win32 } from 'node:path';
import { test } from 'node:test';
import { namesIn, openLibrary } from '../../../test/kit/library.ts';
import { extOf, forbiddenRoot } from './paths.ts';

test('the user adds, switches off and removes folders', async t => {
  let picked: string | null = null;
  const desk = openLibrary(t, { 'a.txt': 'x' }, { pickFolder: async () => picked });
  const { library, folder } = desk;
  const other = join(folder, 'Khách hàng');
  mkdirSync(join(other, 'sub'), { recursive: true });
  for (const file of ['b.txt', 'sub/c.txt']) writeFileSync(join(other, file), 'x');
  const add = async (path: string | null) => {
    picked = path;
    const added = await library.addRoot();
    return added.ok ? added.roots.slice(1).map(root => [root.label, root.enabled]) : added.error;
  };

  assert.deepEqual(await add(null), []); // the dialog was closed
  assert.equal(await add(join(folder, 'missing')), 'notFound');
  assert.equal(await add(join(other, 'b.txt')), 'invalid');
  assert.equal(await add(parse(folder).root), 'denied');
  assert.deepEqual(await add(other), [['Khách hàng', true]]);
  assert.deepEqual(await add(`${other}/sub/..`), [['Khách hàng', true]]);
  assert.deepEqual(await add(join(other, 'sub')), [
    ['Khách hàng', true],
    ['sub', true],
  ]);
  assert.deepEqual(namesIn(folder, await library.scan()), [
    'Khách hàng/b.txt',
    'Khách hàng/sub/c.txt',
    'documents/a.txt',
  ]);

  const [, own, sub] = await library.getRoots();
  const { files } = await library.scan();
  assert.equal(files.find(file => file.name === 'c.txt')!.rootId, sub!.id);
  assert.equal(files[0]!.rootId, 'documents'); // whatever is added, the standard folders find room in the list
  await library.setRootEnabled(own!.id, false);
  await library.setRootEnabled('unknown', false);
  await library.removeRoot('documents');
  assert.equal(await library.locate(join(other, 'b.txt')), null);
  assert.deepEqual(namesIn(folder, await desk.open().scan()), ['Khách hàng/sub/c.txt', 'documents/a.txt']);
  assert.equal((await library.removeRoot(own!.id)).length, 2);
  assert.deepEqual(JSON.parse(readFileSync(join(desk.dataDir, 'fm-roots.json'), 'utf8')), {
    version: 1,
    disabled: [],
    custom: [{ id: sub!.id, path: join(other, 'sub') }],
  });
});

test('a root added while a scan is under way is in the next answer', async t => {
  const files = Object.fromEntries(Array.from({ length: 2000 }, (_, at) => [`${at}.txt`, 'x']));
  const desk = openLibrary(t, files, { pickFolder: async () => join(desk.folder, 'new') });
  mkdirSync(join(desk.folder, 'new'));
  writeFileSync(join(desk.folder, 'new/a.txt'), 'x');
  const scanning = desk.library.scan();
  await desk.library.addRoot();
  assert.equal((await desk.library.scan()).files.length, 2001);
  await scanning;
});

test('roots that can’t be read now are not replaced by none', async t => {
  const { library, dataDir } = openLibrary(t);
  mkdirSync(join(dataDir, 'fm-roots.json'), { recursive: true }); // neither missing nor damaged: it can't be read
  await assert.rejects(library.setRootEnabled('documents', false), { code: 'EISDIR' });
  assert.equal((await library.getRoots())[0]!.enabled, true);
});

test('damaged roots are the standard ones', async t => {
  const { library, dataDir } = openLibrary(t);
  mkdirSync(dataDir, { recursive: true });
  for (const content of [
    '',
    '[1]',
    '{"disabled":["documents",1],"custom":[{"id":1},{"id":"u","path":"/x"}',
    'null',
  ]) {
    writeFileSync(join(dataDir, 'fm-roots.json'), content);
    assert.deepEqual(
      (await library.getRoots()).map(({ id, label, enabled }) => [id, label, enabled]),
      [['documents', 'fm.root.documents', true]],
    );
  }
});

test('system folders and whole drives are never added', () => {
  const windows = ['C:', 'C:\\', 'C:\\Windows', 'C:\\Users\\me\\AppData\\Roaming\\x', 'c:\\programdata'];
  for (const path of [...windows, 'C:\\Program Files (x86)\\App', 'D:\\backup\\windows', '\\\\srv\\share\\'])
    assert.equal(forbiddenRoot(path, win32), true, path);
  for (const path of ['D:\\Windows Apps', 'C:\\Users\\me\\Documents', '\\\\srv\\share\\Plans'])
    assert.equal(forbiddenRoot(path, win32), false, path);
  assert.equal(forbiddenRoot('/', posix), true);
  assert.equal(forbiddenRoot('/home/an', posix), false);
});

test('the extension is what follows the last dot of the name', () => {
  for (const [name, ext] of [
    ['a.tar.GZ', 'gz'],
    ['.gitignore', ''],
    ['name.', ''],
    ['folder.x/name', ''],
    [join('a', 'b.PDF'), 'pdf'],
  ] as const)
    assert.equal(extOf(name), ext, name);
});
