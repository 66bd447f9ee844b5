import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { test } from 'node:test';
import { openLibrary } from '../../../test/kit/library.ts';
import { exceptOnWine } from '../../../test/kit/wine.ts';
import type { FmFile, FmResult } from '../../shared/bridge/library.ts';
import { MOTW_TEXT } from '../disk/mark-of-the-web.ts';
import { checkRecv } from './gate.ts';
import { createRecords } from './list/records.ts';
import { createNewFiles, nameSuffix } from './new-files.ts';
import { metaKey, WIN } from './paths.ts';

const errorOf = (answer: FmResult) => (answer.ok ? undefined : answer.error);

test('renames within the folder, with stars and place in the list', async t => {
  const files = { 'a.docx': 'x', 'b.docx': 'y', 'c.docx': 'z' };
  // On a busy machine the news of the folder may be quicker than the answer, and takes it for another document.
  const { library, documents, path, changes } = openLibrary(t, files, { watchDebounceMs: 60_000 });
  await library.scan();
  await library.setStar(path('a.docx'), true);
  await library.touchRecent(path('a.docx'), 'open');
  const before = (await library.scan()).files.map(({ name }) => name);
  const renamed = await library.rename(path('a.docx'), ' Kế hoạch.txt ');
  assert.ok(renamed.ok);
  assert.equal(renamed.file.path, path('Kế hoạch.txt'));
  assert.deepEqual((await library.getMeta()).stars, [metaKey(path('Kế hoạch.txt'))]);
  assert.deepEqual((await library.getRecent())[0]?.path, path('Kế hoạch.txt'));
  const after = (await library.scan()).files.map(({ name }) => name);
  assert.deepEqual(
    after,
    before.map(name => (name === 'a.docx' ? 'Kế hoạch.txt' : name)),
  );

  for (const [name, error] of [
    ['c', 'exists'],
    ['c.docx', 'exists'],
    ['b.exe', 'invalid'],
    ['CON.docx', 'invalid'],
    ['x.docx.', 'invalid'],
    ['.x.docx', 'invalid'],
    ['~$x.docx', 'invalid'],
    ['sub/x.docx', 'invalid'],
    ['a:b.docx', 'invalid'],
    [`${'x'.repeat(251)}.docx`, 'invalid'],
    [7, 'invalid'],
  ] as const)
    assert.equal(errorOf(await library.rename(path('b.docx'), name)), error, `${name}`);
  assert.deepEqual(readdirSync(documents).sort(), ['Kế hoạch.txt', 'b.docx', 'c.docx']);

  // On Windows it is the same document, and not gone.
  const recased = await library.rename(path('b.docx'), 'B.docx');
  assert.ok(recased.ok && !changes.at(-1)!.removed.includes(recased.file.id));

  // Whoever types at the field's end.
  writeFileSync(path('c.pdf'), '');
  for (const [before, added, name] of [
    ['B.docx', ' mới', 'B mới.docx'],
    ['B mới.docx', '_v2', 'B mới_v2.docx'],
    ['B mới_v2.docx', '5', 'B mới_v25.docx'],
    ['c.pdf', '2', 'c2.pdf'],
  ] as const) {
    const renamed = await library.rename(path(before), before + added);
    assert.equal(renamed.ok && renamed.file.name, name);
  }
});

test('of two documents that are given one name, one gets it', async t => {
  const { library, documents, path, put } = openLibrary(t);
  for (let round = 0; round < 20; round++) {
    for (const name of ['a.txt', 'b.txt']) put(name);
    const renamed = await Promise.all(['a.txt', 'b.txt'].map(name => library.rename(path(name), 'c.txt')));
    assert.deepEqual(renamed.map(errorOf).sort(), ['exists', undefined]);
    const texts = readdirSync(documents).map(name => readFileSync(path(name), 'utf8'));
    assert.deepEqual(texts.sort(), ['a.txt', 'b.txt']);
    for (const name of readdirSync(documents)) rmSync(path(name));
  }
});

test('chat files are copied into a folder under a free name', async t => {
  let chosen: string | null = null;
  const pickFolder = async () => chosen;
  const { library, folder, path } = openLibrary(t, { 'plan.xlsx': 'old', 'sub/x.txt': '' }, { pickFolder });
  const received = join(folder, 'received');
  mkdirSync(received);
  for (const name of ['plan.xlsx', 'tool.exe', 'bill.JPG']) writeFileSync(join(received, name), 'new');
  if (WIN) writeFileSync(join(received, 'plan.xlsx:Zone.Identifier'), MOTW_TEXT);
  for (const name of ['plan (2).xlsx', 'plan (3).xlsx']) {
    const copied = await library.copyIntoRoot([join(received, 'plan.xlsx')], 'documents');
    assert.equal(copied.ok && copied.kept[0]!.file?.name, name);
    assert.equal(readFileSync(path(name), 'utf8'), 'new');
    if (WIN) assert.equal(readFileSync(path(`${name}:Zone.Identifier`), 'utf8'), MOTW_TEXT);
  }
  writeFileSync(join(received, 'plan (2).xlsx'), 'newer');
  utimesSync(join(received, 'plan (2).xlsx'), 1e9, 1e9);
  const next = await library.copyIntoRoot([join(received, 'plan (2).xlsx')], 'documents');
  assert.equal(next.ok && next.kept[0]!.name, 'plan (4).xlsx');
  assert.equal(next.ok && next.kept[0]!.file?.mtimeMs, 1e12, 'as old as what was kept');
  assert.equal(readFileSync(path('plan.xlsx'), 'utf8'), 'old');
  const itself = await library.copyIntoRoot([path('plan.xlsx')], 'documents');
  assert.deepEqual(itself, { ok: false, error: 'denied', message: 'isThere' });
  assert.equal(errorOf(await library.copyIntoRoot([join(received, 'plan.xlsx')], 'unknown')), 'denied');
  assert.equal(errorOf(await library.copyIntoRoot([join(received, 'tool.exe')], 'documents')), 'denied');
  assert.equal((await library.recv.readText(join(received, 'plan.xlsx'))).ok, true);

  // Photos, too, and into any folder that the user chooses.
  const copy = (...names: string[]) => library.copyIntoFolder(names.map(name => join(received, name)));
  assert.equal(await copy('plan.xlsx'), null);
  const photo = await library.copyIntoRoot([join(received, 'bill.JPG')], 'documents');
  assert.deepEqual(photo, { ok: true, kept: [{ name: 'bill.JPG', folder: 'documents', file: null }] });
  chosen = path('sub');
  const inSub = await copy('plan.xlsx');
  assert.equal(inSub?.ok && inSub.kept[0]!.file?.path, path('sub/plan.xlsx'));
  chosen = folder;
  // What isn't here any more keeps nothing else from being copied.
  assert.deepEqual(await copy('gone.jpg', 'bill.JPG', 'bill.JPG'), {
    ok: true,
    kept: ['bill.JPG', 'bill (2).JPG'].map(name => ({ name, folder: basename(folder), file: null })),
  });
  assert.equal(errorOf((await copy('tool.exe'))!), 'denied');
});

const skip = exceptOnWine('nothing tells the real path of a file beyond 260 characters');
test('a derived document gets the first free name that its folder takes', { skip }, async t => {
  // Of a name that is too long the end stays; it must not begin like that of a hidden file.
  const long = `${'a'.repeat(20)}. ~$${'b'.repeat(227)}`;
  const vietnamese = 'ế'.repeat(83); // 249 bytes
  const thai = `${'คุ'.repeat(40)}ก`; // 243 bytes
  const files = ['Plan', long, vietnamese, thai].map(name => [`${name}.doc`, 'x']);
  const { path } = openLibrary(t, Object.fromEntries(files));
  const listed: string[] = [];
  const add = (file: FmFile) => listed.push(file.name);
  const newFiles = createNewFiles({ toFile: createRecords(() => []).toFile, add });
  const write = async (source: string) =>
    (await newFiles.writeBeside(await checkRecv(path(source)), '(edited)', 'docx', Buffer.from('new'))).name;

  const names = await Promise.all([write('Plan.doc'), write('Plan.doc')]);
  assert.deepEqual(names.sort(), ['Plan (edited) (2).docx', 'Plan (edited).docx']);
  assert.equal(await write(`${long}.doc`), `${'b'.repeat(227)} (edited).docx`);
  assert.equal(await write(`${vietnamese}.doc`), `${'ế'.repeat(WIN ? 83 : 80)} (edited).docx`);
  assert.equal(await write(`${thai}.doc`), `${'คุ'.repeat(WIN ? 40 : 39)}ก (edited).docx`);
  assert.equal(listed.length, 5);
  assert.equal(readdirSync(path('.')).length, 9); // nothing temporary is left
});

test('the suffix of a derived document is a part of a name', () => {
  for (const [suffix, expected] of [
    [() => ' (đã/sửa:) ', '(đãsửa)'],
    [() => '  ', '(mặc định)'],
    [() => '/:*', '(fallback)'],
    [() => 'x'.repeat(50), 'x'.repeat(40)],
    [undefined, '(mặc định)'],
    [
      () => {
        throw new Error('no text');
      },
      '(mặc định)',
    ],
  ] as const)
    assert.equal(nameSuffix(suffix, '(mặc định)', '(fallback)'), expected);
});

test('opens and shows documents, and tells why one can’t be opened', async t => {
  const shown: string[] = [];
  const { library, path } = openLibrary(
    t,
    { 'a.txt': 'x' },
    {
      openPath: async file => (file.endsWith('a.txt') ? 'No program for it' : ''),
      showItem: file => shown.push(file),
    },
  );
  assert.deepEqual(await library.open(path('a.txt')), {
    ok: false,
    error: 'failed',
    message: 'No program for it',
  });
  assert.deepEqual(await library.reveal(path('a.txt')), { ok: true });
  assert.deepEqual(shown, [path('a.txt')]);
  assert.equal(WIN || (await library.locate(path('A.TXT'))) === null, true);
});
