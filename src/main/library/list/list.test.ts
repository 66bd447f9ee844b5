/*
 * Tests the library's document list against real folders on disk. A test opens a library on a
 * small file tree, scans it once, then changes files with plain file system calls or through the
 * library itself. It then waits until the list, the notices in `changes` or the cache file agree
 * with what the disk holds. The first scan matters: later calls of `scan` without `force` return
 * the list that is already kept, so a change seen there came in through watching or polling. The
 * later tests cover what hangs on a listed document: the chat that it came from, the original of a
 * sent copy, and duplicates.
 */
import assert from 'node:assert/strict';
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative, sep } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { mountDrive } from '../../../../test/kit/disk.ts';
import { eventually } from '../../../../test/kit/eventually.ts';
import { namesIn, openLibrary, readLongAnswer } from '../../../../test/kit/library.ts';
import { until } from '../../../../test/kit/peers.ts';
import { exceptOnWine } from '../../../../test/kit/wine.ts';
import type { FmFile } from '../../../shared/bridge/library.ts';
import { isTemporary } from '../../disk/place.ts';
import type { FileOrigin } from '../deps.ts';
import { WIN } from '../paths.ts';

type Library = ReturnType<typeof openLibrary>;

/** Waits until the list holds exactly these documents, as a user who watches it would. */
const listBecomes = ({ library, documents }: Library, names: string[]) =>
  eventually(async () => assert.deepEqual(namesIn(documents, await library.scan()), names.sort()));

// Eight folders down is still listed and nine is not. Folder names to skip match in any letter
// case, as `Node_Modules` shows, while a folder called `old.pdf` is entered like any other. The
// decomposed name must come back exactly as it was stored.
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
  // Neither the linked file nor the linked folder may appear, or documents would be listed twice.
  // Both branches create `target.txt`, so one expected list serves for every platform.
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
  const { library, documents, folder, put, path } = desk;
  // Without a first scan there is no current list to keep right, and `listBecomes` would simply
  // scan the finished state.
  await library.scan();

  // Two folders come into being together with the file, so the file has to be found inside a
  // folder that nobody knew before.
  put('new/deep/d.xlsx');
  await listBecomes(desk, ['a.txt', 'plans/b.docx', 'plans/old/c.pdf', 'new/deep/d.xlsx']);

  renameSync(path('plans'), path('Kế hoạch'));
  await listBecomes(desk, ['a.txt', 'Kế hoạch/b.docx', 'Kế hoạch/old/c.pdf', 'new/deep/d.xlsx']);
  // A renamed folder is still heard, and so is a file that was replaced by another one.
  put('Kế hoạch/old/e.txt');
  if (WIN) await library.scan({ force: true }); // Wine goes on under the old name
  // Many programs save this way: they write a hidden file and rename it over the document. The
  // hidden name must not show up in the list in between.
  writeFileSync(path('.a.tmp'), 'longer');
  renameSync(path('.a.tmp'), path('a.txt'));
  await listBecomes(desk, [
    'a.txt',
    'Kế hoạch/b.docx',
    'Kế hoạch/old/c.pdf',
    'Kế hoạch/old/e.txt',
    'new/deep/d.xlsx',
  ]);
  // Writes in place to the file that has just replaced another. The text has 14 characters, all
  // ASCII, hence the size of 14 bytes.
  put('a.txt', 'longest of all');
  await eventually(async () => assert.equal((await desk.library.locate(path('a.txt')))?.size, 14));
  // Asked once and without retrying: when `locate` knows the new size, the list has to know it,
  // too.
  assert.equal((await desk.library.scan()).files.find(file => file.name === 'a.txt')?.size, 14);

  // On Windows these are the same paths as before. Wine gives no other letter case at once.
  for (const [from, to] of [
    ['a.txt', '.a.tmp'],
    ['.a.tmp', 'A.txt'],
    ['new', '.new'],
    ['.new', 'New'],
  ] as const)
    renameSync(path(from), path(to));
  await listBecomes(desk, [
    'A.txt',
    'Kế hoạch/b.docx',
    'Kế hoạch/old/c.pdf',
    'Kế hoạch/old/e.txt',
    'New/deep/d.xlsx',
  ]);

  // Moving a folder out of the library has to look the same as deleting it, which the next line
  // does to the other folder.
  renameSync(path('Kế hoạch'), join(folder, 'elsewhere'));
  rmSync(path('New'), { recursive: true });
  await listBecomes(desk, ['A.txt']);
  // The documents come back inside a renamed folder, without having been touched themselves, so
  // the folder has to be read again.
  renameSync(join(folder, 'elsewhere'), path('back'));
  await listBecomes(desk, ['A.txt', 'back/b.docx', 'back/old/c.pdf', 'back/old/e.txt']);
  // Reads the disk anew and must arrive at the same names as the list that was kept up to date
  // step by step.
  assert.deepEqual(namesIn(documents, await desk.library.scan({ force: true })), [
    'A.txt',
    'back/b.docx',
    'back/old/c.pdf',
    'back/old/e.txt',
  ]);
  // A scan that a caller forces sends no `rescan` notice. Such a reason here would mean that the
  // list gave up on single changes and scanned everything by itself.
  assert.ok(desk.changes.every(({ reason }) => reason === 'watch'));
});

test('stays right through a storm of changes, for whoever only hears the notices', async t => {
  // A copy of the list by id, fed by the notices and by a new look at the list when a notice is
  // `full`. If a notice is lost or wrong, this copy drifts from the disk.
  const shown = new Map<string, FmFile>();
  let library: Library['library'];
  // Clearing and filling happen after the wait, with nothing awaited in between, so no notice can
  // fall into a half-filled map.
  async function show(force = false) {
    const { files } = await library.scan({ force });
    shown.clear();
    for (const file of files) shown.set(file.id, file);
  }
  const desk = openLibrary(
    t,
    {},
    {
      trashItem: async path => rmSync(path),
      // A `full` notice carries no records of its own, so the whole list has to be fetched then.
      onChanged({ upserted, removed, full }) {
        for (const file of upserted) shown.set(file.id, file);
        for (const id of removed) shown.delete(id);
        if (full) void show();
      },
    },
  );
  // The callbacks above use `library` before `openLibrary` has returned it, hence the separate
  // variable that is filled here.
  ({ library } = desk);
  const { documents, folder, path, put } = desk;
  await show();
  // Gives a whole number from 0 to `count - 1`, so `any(4)` is 0 in one case of four.
  const any = (count: number) => Math.floor(Math.random() * count);
  // The empty string stands for the documents folder itself. Steps that move or delete a folder
  // replace it with a named one, so that the root stays in place.
  const somewhere = () => ['', 'a/', 'b/', 'a/b/', 'a/b.pdf/', 'c/d/'][any(6)]!;
  // `away` lies outside the documents folder, so whole trees leave the library and may return
  // under another parent.
  const moves = [
    () => renameSync(path(somewhere() || 'a'), path(`${somewhere()}e`)),
    () => renameSync(path(somewhere() || 'b'), join(folder, 'away')),
    () => renameSync(join(folder, 'away'), path(`${somewhere()}b`)),
    () => rmSync(path(`${somewhere()}e`), { recursive: true }),
  ];
  // The library's own renaming and trashing isn't awaited, so it overlaps with changes made behind
  // its back.
  const steps = [
    () => put(`${somewhere()}${any(9)}.txt`, 'x'.repeat(any(99))),
    () => renameSync(path(`${somewhere()}${any(9)}.txt`), path(`${somewhere()}${any(9)}.txt`)),
    () => rmSync(path(`${somewhere()}${any(9)}.txt`)),
    () => rmSync(path(somewhere() || 'a'), { recursive: true }),
    () => void library.rename(path(`${somewhere()}${any(9)}.txt`), `${any(9)}.txt`),
    () => void library.trash([path(`${somewhere()}${any(9)}.txt`)]),
    ...(exceptOnWine('a folder that was moved goes on under its old name') ? [] : moves),
  ];
  for (let i = 0; i < 400; i++) {
    try {
      // Two rounds of three write a file, and the rest choose among all steps. Otherwise deletions
      // would soon leave nothing to work on.
      steps[any(3) ? 0 : any(steps.length)]!();
    } catch {
      // Not everything is there to be moved.
    }
    // One round in four pauses for up to 14 ms, which makes bursts of changes with gaps between
    // them.
    if (!any(4)) await pause(any(15));
    // Happens about six or seven times in 400 rounds, so that scans run while changes keep coming
    // in.
    if (!any(60)) void show(true); // the user looks for themselves meanwhile
  }
  // Path and size go into one sorted string each, so order doesn't matter but an outdated size
  // does.
  const sizes = (files: FmFile[]) => files.map(file => `${file.path} ${file.size}`).sort();
  // Reads the disk afresh at each call, because library operations may still be finishing. A
  // relative path of nine parts is eight folders and a name. No filter by type is needed, as the
  // steps create only `.txt` documents.
  const truth = () =>
    sizes(
      readdirSync(documents, { recursive: true, withFileTypes: true })
        // A folder that is moved in the middle of a renaming takes a second name of the document along.
        .filter(entry => entry.isFile() && !isTemporary(entry.name))
        .map(entry => join(entry.parentPath, entry.name))
        .filter(file => relative(documents, file).split(sep).length <= 9) // eight folders deep
        .map(file => ({ path: file, size: statSync(file).size }) as FmFile),
    );
  await eventually(() => assert.deepEqual(sizes([...shown.values()]), truth()));
  // The notices have led to the right state; now the library's own list has to match the disk as
  // well.
  assert.deepEqual(sizes((await library.scan()).files), truth());
});

// With this many changes the batch no longer hands out single paths, so `applyBatch` scans again
// and sends one `full` notice without records.
test('very many changes at a time are told as one', async t => {
  const desk = openLibrary(t, { 'a.txt': 'x' }, { watchDebounceMs: 400 });
  await desk.library.scan();
  // The loop runs without a pause, so no timer can fire and split the changes into several
  // batches.
  for (let i = 0; i < 301; i++) desk.put(`${i}.txt`);
  await until(() => desk.changes.length);
  assert.deepEqual(desk.changes, [{ upserted: [], removed: [], full: true, reason: 'rescan' }]);
  // The 301 new files and `a.txt` make 302.
  assert.equal((await desk.library.scan()).files.length, 302);
});

test('while a scan has to wait for the next one, whatever else is new is told', async t => {
  const wait = new Int32Array(new SharedArrayBuffer(4));
  let scanMs = 0;
  // Nobody wakes this wait, so it blocks the whole thread for `scanMs`. The origins are loaded
  // again during a scan, which makes the scan last at least that long.
  const sources = () => {
    Atomics.wait(wait, 0, 0, scanMs);
    return [];
  };
  const { library, put, changes } = openLibrary(t, {}, { sources });
  const putMany = () => Array.from({ length: 301 }, (_, i) => put(`${i}.txt`));
  await library.scan();
  // A scan of 500 ms or more is followed by a rest of three times its length, so for at least 1.5
  // seconds no further scan starts by itself.
  scanMs = 500; // beside a large server it would be a minute
  putMany();
  await until(() => changes.length);
  // This second flood would need another scan but falls into the rest, so it has to wait.
  putMany();
  await pause(200);
  put('new.txt');
  // The single file must be told by name although the scan for the flood is still due.
  await until(() => changes.some(({ upserted }) => upserted.some(({ name }) => name === 'new.txt')));
  // Once the rest is over, the postponed scan runs and reports everything.
  await until(() => changes.at(-1)!.full);
});

test('a folder that comes back with its drive is found again', async t => {
  // Polling every 50 ms notices that the root itself has gone or returned.
  const desk = openLibrary(t, { 'a.txt': 'x' }, { pollMs: 50 });
  const away = join(desk.folder, 'away');
  await desk.library.scan();
  renameSync(desk.documents, away);
  await listBecomes(desk, []);
  renameSync(away, desk.documents);
  await listBecomes(desk, ['a.txt']);
  // Shows that the folder is watched again after its return, and not merely listed once.
  desk.put('b.txt');
  await listBecomes(desk, ['a.txt', 'b.txt']);

  // Whoever looks needn't wait for the next time that somebody looks for the drive.
  const builtinRoots = () => [
    { id: 'documents', path: desk.documents },
    { id: 'talvero', path: join(desk.folder, 'not yet there') },
  ];
  // The next library polls only every 100 seconds, so within this test it can learn about the
  // drive only from `findAbsentRoots`.
  desk.library.dispose();
  const library = desk.open({ builtinRoots, pollMs: 100_000 });
  await library.scan();
  renameSync(desk.documents, away);
  // `documents` counts as absent because it was listed before. `talvero` was never there, and the
  // folder above it exists, so it is taken for a standard folder not yet in use and isn't
  // reported.
  assert.deepEqual(await library.findAbsentRoots(), ['documents']);
  renameSync(away, desk.documents);
  assert.deepEqual(await library.findAbsentRoots(), []);
  assert.equal((await library.scan()).size, 2);
});

test('whoever chooses another folder for downloads finds its documents in the list', async t => {
  const desk = openLibrary(t, { 'old/a.txt': 'x', 'new/b.txt': 'x', 'usual/c.txt': 'x' });
  let name = 'old';
  // `name` is read at each call, so a new choice takes effect the next time the roots are asked
  // for.
  const builtinRoots = () => [
    { id: 'downloads', path: desk.path('usual') },
    { id: 'talvero', path: desk.path(name) },
  ];
  const library = desk.open({ builtinRoots, pollMs: 100_000 });
  await library.scan();
  for (const [chosen, listed] of [
    ['new', ['new/b.txt', 'usual/c.txt']],
    ['usual', ['usual/c.txt']], // it was listed before, and the old one no longer belongs to the library
  ] as const) {
    name = chosen;
    // Emptied in place, so that the last notice checked below belongs to this round.
    desk.changes.length = 0;
    assert.deepEqual(await library.findAbsentRoots(), []);
    assert.deepEqual(namesIn(desk.documents, await library.scan()), listed);
    assert.equal(desk.changes.at(-1)?.full, true);
  }
});

// Path and real path stay the same when a drive is mounted over the folder. The poll can tell the
// difference only by comparing the disk.
test('a drive that is mounted over a folder is noticed, and its stars outlive its absence', async t => {
  const desk = openLibrary(t, {}, { pollMs: 50 });
  await desk.library.scan();
  const unmount = mountDrive(desk.documents);
  if (!unmount) return t.skip('this user may not mount a drive');
  try {
    desk.put('a.txt');
    await listBecomes(desk, ['a.txt']);
    assert.ok((await desk.library.setStar(desk.path('a.txt'), true)).ok);
  } finally {
    // Runs even if an assertion fails, or the mounted drive would be left behind.
    unmount();
  }
  await listBecomes(desk, []);
  // Pruning happens while the starred document can't be found, and must still keep its star.
  await desk.library.pruneMeta();
  assert.equal((await desk.library.getMeta()).stars.length, 1);
});

test('the next start has the last list at once, whatever has become of the file', async t => {
  const desk = openLibrary(t, { 'a.txt': 'x', 'sub/b.docx': 'y' });
  const cachedBy = async ({ getCached }: Library['library']) => {
    const answer = await getCached();
    return answer && readLongAnswer(answer);
  };
  assert.equal(await cachedBy(desk.library), null);
  const { files, scannedAt } = await desk.library.scan();
  desk.library.dispose();
  const path = join(desk.dataDir, 'fm-cache.json');
  const cached = JSON.parse(readFileSync(path, 'utf8'));
  // The new library hasn't scanned, so its answer comes from the file and is marked as `cached`.
  assert.deepEqual(await cachedBy(desk.open()), { files, scannedAt, truncated: false, cached: true });

  const record = cached.files[0];
  // The first three keep the path of a real document but claim a false id, category, name or root.
  // None of these claims may reach the answer, and the last two aren't records at all.
  const strange = [
    { ...record, id: 'x', cat: 'x' },
    { ...record, name: 'a.exe' },
    { ...record, rootId: 'u' },
    null,
    7,
  ];
  // A record whose path lies outside the roots must be dropped.
  const outside = { ...record, path: join(desk.folder, 'c.txt') };
  writeFileSync(path, JSON.stringify({ ...cached, files: [...strange, outside] }));
  assert.deepEqual((await cachedBy(desk.open()))!.files, [record]);
  for (const damaged of [
    { ...cached, version: 2 },
    { ...cached, files: {} },
    [],
    'x',
    `${JSON.stringify(cached)}]`,
  ]) {
    // Strings are written as they are and don't parse as JSON; the others parse but have the wrong
    // version or shape. Either way the answer is null instead of an error.
    writeFileSync(path, typeof damaged === 'string' ? damaged : JSON.stringify(damaged));
    assert.equal(await cachedBy(desk.open()), null);
  }
});

test('the list is not written again for each document that somebody saves', async t => {
  const desk = openLibrary(t, { 'a.txt': 'x' }, { cacheSaveMs: 1 });
  const path = join(desk.dataDir, 'fm-cache.json');
  const names = () => JSON.parse(readFileSync(path, 'utf8')).files.map((file: FmFile) => file.name);
  await desk.library.scan();
  await eventually(() => assert.deepEqual(names(), ['a.txt']));
  desk.put('b.txt');
  await listBecomes(desk, ['a.txt', 'b.txt']);
  // Far longer than the save delay of 1 ms, so a write caused by the change would have happened by
  // now.
  await pause(50);
  assert.deepEqual(names(), ['a.txt']);
  desk.library.dispose();
  // Read without waiting: `dispose` must have finished writing when it returns.
  assert.deepEqual(names(), ['a.txt', 'b.txt']);
});

test('what a hard end has left beside a document goes after a day', async t => {
  const { library, documents, put } = openLibrary(t, { 'a.txt': 'x', '.a.txt.fm-0123abcd.tmp': 'y' });
  put('.own.tmp');
  await library.scan();
  await pause(50);
  // All three files are still there, since the leftover is too young to be removed.
  assert.equal(readdirSync(documents).length, 3);
  // 25 hours, one more than the day after which leftovers go. Only `Date.now` is moved forward, so
  // timers run as usual.
  const later = Date.now() + 25 * 3_600_000;
  t.mock.method(Date, 'now', () => later);
  await library.scan({ force: true });
  // `.own.tmp` is just as old but doesn't have the library's form of temporary name, so it stays.
  await eventually(() => assert.deepEqual(readdirSync(documents).sort(), ['.own.tmp', 'a.txt']));
});

test('documents know the chat that they belong to', async t => {
  // Shared with the library and changed during the test. `onMoved` writes the new path into the
  // first entry, as the owner of the log would have to.
  const sources: FileOrigin[] = [];
  const { library, path, changes } = openLibrary(
    t,
    { 'a.txt': 'x', 'b.txt': 'y' },
    { sources: () => sources, onMoved: ([moved]) => Object.assign(sources[0]!, { path: moved!.to }) },
  );
  const source = {
    peerId: 'binh',
    peerName: 'Bình',
    chatId: 'binh',
    chatName: 'Bình',
    direction: 'in',
    msgId: 'm1',
  } as const;
  // Two messages name the same document, and the one with the later `ts` becomes its source.
  sources.push(
    { path: path('a.txt'), ...source, ts: 2 },
    { path: path('a.txt'), ...source, ts: 1, msgId: 'm0' },
  );
  assert.deepEqual(
    (await library.scan()).files.map(file => file.source),
    [{ ...source, ts: 2 }, undefined],
  );
  // The newer entry now points to `b.txt`, so `a.txt` falls back to `m0` and `b.txt` gets `m1`.
  sources[0]!.path = path('b.txt');
  // Two calls within the delay share one timer and must lead to a single notice.
  library.originsChanged();
  library.originsChanged();
  await until(() => changes.length);
  assert.deepEqual(
    changes.map(({ reason, upserted }) => [reason, upserted.map(file => file.source?.msgId)]),
    [['sources', ['m0', 'm1']]],
  );
  const renamed = await library.rename(path('b.txt'), 'c.txt');
  assert.equal(renamed.ok && renamed.file.source?.msgId, 'm1');
  // Passed on, it still comes from its sender.
  sources.push({ path: path('c.txt'), ...source, peerId: '', direction: 'out', ts: 3, msgId: 'm2' });
  // The outgoing entry has the latest `ts` of 3, yet the received one stays the source.
  const { files } = await library.scan({ force: true });
  assert.deepEqual(
    files.map(file => file.source?.msgId),
    ['m0', 'm1'],
  );
  // So it does when another program files it away.
  mkdirSync(path('2025'));
  renameSync(path('c.txt'), path('2025/c.txt'));
  // The move was made outside the library, so the watcher has to recognise it and report it
  // through `onMoved`.
  await eventually(() => assert.equal(sources[0]!.path, path('2025/c.txt')));
  library.originsChanged();
  await eventually(async () => {
    const filed = await library.locate(path('2025/c.txt'));
    assert.equal(filed?.source?.msgId, 'm1');
  });
});

test('a sent copy leads to the document that it was made from', async t => {
  const made = {
    'Mai/Giá.txt': 'Giá.txt',
    'Hà/Giá.txt': 'Mai/Giá.txt', // the copy for Mai was passed on
    'Hà/Phí.txt': 'Tuấn/Phí.txt',
    'Hà/Cũ.txt': 'gone.txt',
    // Each of the two was deleted, and made anew from the other.
    'Mai/Tồn.txt': 'Hà/Tồn.txt',
    'Hà/Tồn.txt': 'Mai/Tồn.txt',
  };
  const chat = { peerId: '', peerName: '', chatId: 'c', chatName: 'c', ts: 1, msgId: 'm' };
  const names = [...Object.keys(made), 'Giá.txt', 'Tuấn/Phí.txt'];
  const { library, path, documents } = openLibrary(t, Object.fromEntries(names.map(name => [name, 'x'])), {
    sources: () => [
      { ...chat, path: path('Tuấn/Phí.txt'), direction: 'in' },
      ...Object.entries(made).map(([copy, original]) => ({
        ...chat,
        path: path(copy),
        original: path(original),
        direction: 'out' as const,
      })),
    ],
  });
  // Nobody has asked for the list yet.
  const originals = await Promise.all(names.map(name => library.originalOf(path(name))));
  // The answers follow the order of `names`. A copy of a copy leads to the first original, and a
  // missing original gives `gone`. The two that name each other must end in null rather than an
  // endless search, and the last two are no copies.
  assert.deepEqual(
    originals.map(file => (file instanceof Object ? relative(documents, file.path) : file)),
    ['Giá.txt', 'Giá.txt', join('Tuấn', 'Phí.txt'), 'gone', null, null, null, null],
  );
  assert.equal((originals[2] as FmFile).source?.direction, 'in');
});

test('a sent copy leads out of the library, too, but not to what another program has put aside', {
  skip: WIN && 'there the test itself lies where programs put things aside',
}, async t => {
  const opened: string[] = [];
  const { library, path, folder, put } = openLibrary(
    t,
    { 'Giá.txt': 'x', 'Thư.txt': 'x' },
    {
      sources: () =>
        ['Giá.txt', 'Thư.txt'].map((name, i) => ({
          ...{ peerId: '', peerName: '', chatId: 'c', chatName: 'c', ts: 1, msgId: 'm', direction: 'out' },
          path: path(name),
          original: join(folder, ['Kế toán', 'AppData/Temp'][i]!, name),
        })),
      async openPath(path) {
        opened.push(path);
        return '';
      },
    },
  );
  const TMPDIR = tmpdir();
  t.after(() => Object.assign(process.env, { TMPDIR }));
  // `tmpdir()` reads this variable at each call. It is pointed elsewhere so that the test's own
  // folder doesn't count as a temporary place.
  process.env.TMPDIR = join(folder, 'tmp');
  const own = put('../Kế toán/Giá.txt');
  put('../AppData/Temp/Thư.txt');
  const other = put('../Kế toán/Lương.txt');
  const found = (await library.originalOf(path('Giá.txt'))) as FmFile;
  assert.deepEqual([found.path, found.rootId], [own, '']);
  assert.equal(await library.originalOf(path('Thư.txt')), null);
  // The original may be opened because a sent copy names it. Its neighbour in the same folder is
  // refused, and `openPath` isn't even called for it.
  assert.deepEqual(
    [await library.open(own), (await library.open(other)).ok, opened],
    [{ ok: true }, false, [own]],
  );
});

test('a document that was passed on names everybody who got it, unless it was taken back there', async t => {
  const chat = { peerId: '', peerName: '' };
  const { library, path } = openLibrary(
    t,
    { 'Thư.docx': 'x', 'Giá.docx': 'x' },
    {
      // The index serves as `ts` and message id, so later rows are newer: the third row is `m2`.
      sources: () =>
        [
          ['Thư', 'Bảo'],
          ['Thư', 'Tom'],
          ['Thư', 'Bảo'],
          ['Thư', 'Hà'],
          ['Giá', 'Lan', 'in'],
          ['Giá', 'Lan'], // who gets it back corrected
          ['Giá', 'Tom'],
        ].map(([name, chatName = '', direction = 'out'], i) => ({
          ...{ ...chat, path: path(`${name}.docx`), chatId: chatName, chatName, ts: i, msgId: `m${i}` },
          direction: direction as 'in' | 'out',
          ...(chatName === 'Hà' && { isRecalled: true }),
        })),
    },
  );
  const { files } = await library.scan();
  const told = files.map(({ name, source }) => [
    name,
    source!.direction,
    source!.chatName,
    ...(source!.others ?? []).map(({ chatName, msgId }) => `${chatName} ${msgId}`),
  ]);
  // For `Thư.docx` the newest valid row is `m2` to Bảo, so Bảo is the source and isn't repeated
  // among the others. Hà's row is newer but recalled. For `Giá.docx` the received row wins, and
  // both later recipients are named, even the sender.
  assert.deepEqual(told.sort(), [
    ['Giá.docx', 'in', 'Lan', 'Lan m5', 'Tom m6'],
    ['Thư.docx', 'out', 'Bảo', 'Tom m1'],
  ]);
});

test('finds documents of equal content, the most room first', async t => {
  const files = {
    'empty1.txt': '',
    'empty2.txt': '',
    'other.txt': '987654321x',
    '1.txt': '123456789x',
    '2.txt': '123456789x',
    '3.txt': '123456789x',
    'big1.pdf': 'x'.repeat(100),
    'big2.pdf': 'x'.repeat(100),
    'sent.pdf': 'x'.repeat(100),
    'recalled.pdf': 'x'.repeat(100),
  };
  const chat = { peerId: '', peerName: '', chatId: 'binh', chatName: 'Bình', msgId: 'm1', ts: 1 };
  const { library, path } = openLibrary(t, files, {
    sources: () => [
      { ...chat, path: path('sent.pdf'), direction: 'out' },
      { ...chat, path: path('recalled.pdf'), direction: 'out', isRecalled: true },
    ],
  });
  const { groups, reclaimable } = await library.findDuplicates();
  // `other.txt` has the same size as the numbered files but other content, and empty files don't
  // count. `sent.pdf` is left out as a copy that a chat still refers to, while the recalled one is
  // included.
  assert.deepEqual(
    groups.map(group => group.map(file => file.name).sort()),
    [
      ['big1.pdf', 'big2.pdf', 'recalled.pdf'],
      ['1.txt', '2.txt', '3.txt'],
    ],
  );
  // One file of each group stays: two of 100 bytes and two of 10 bytes make 220.
  assert.equal(reclaimable, 220);
});

test('a root behind a link is a root like others', { skip: WIN && 'Wine knows no links' }, async t => {
  const desk = openLibrary(t, { 'a.txt': 'x' });
  const link = join(desk.folder, 'link');
  symlinkSync(desk.documents, link);
  const options = { builtinRoots: () => [{ id: 'documents', path: link }] };
  const library = desk.open(options);
  assert.deepEqual(namesIn(desk.documents, await library.scan()), ['a.txt']);
  // A path that goes through the link must be accepted as well.
  assert.equal((await library.readText(join(link, 'a.txt'))).ok, true);
  library.dispose();
  const cached = await desk.open(options).getCached();
  assert.deepEqual(namesIn(desk.documents, readLongAnswer(cached!)), ['a.txt']);
});
