import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import fs, {
  mkdirSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { eventually } from '../../../../test/kit/eventually.ts';
import { temporaryFolder } from '../../../../test/kit/temporary-folder.ts';
import { exceptOnWine } from '../../../../test/kit/wine.ts';
import { WIN } from '../../library/paths.ts';
import { SHARE_LIST_MAX, SHARE_MAX_FILE, SHARE_MAX_SEG, SHARE_RES_MAX } from '../protocol.ts';
import { countFiles } from './count-files.ts';
import { bytesOf, checkShared, openForRead } from './folder.ts';
import { createHashQueue } from './hash-queue.ts';
import { createListing } from './listing.ts';

const refuses = (code: string) => ({ code });
const linksLeadNowhere = exceptOnWine('links lead nowhere');
/** On Windows every user may make a junction, but not every one a link. */
const link = (folder: string, path: string) =>
  symlinkSync(folder, path, linksLeadNowhere ? undefined : 'junction');

function sharedFolder() {
  const outside = realpathSync(temporaryFolder());
  const root = join(outside, 'Chung');
  mkdirSync(join(root, 'Hợp đồng'), { recursive: true });
  const write = (path: string, content = '0123456789') => writeFileSync(join(root, path), content);
  return { outside, root, write };
}

test('a path leads to what stands in the folder under exactly this name', async () => {
  const { outside, root, write } = sharedFolder();
  write('Hợp đồng/a.pdf');
  write('setup.exe');
  write('../secret.pdf');
  mkdirSync(join(root, 'folder.pdf'));
  link(outside, join(root, 'up'));
  const { real, rel, size } = await checkShared(root, 'Hợp đồng/a.pdf', 'file');
  assert.deepEqual([real, rel, size], [join(root, 'Hợp đồng', 'a.pdf'), 'Hợp đồng/a.pdf', 10]);
  assert.equal((await checkShared(root, '', 'dir')).real, root);
  // Windows finds it in any letter case.
  const inCapitals = checkShared(root, 'HỢP ĐỒNG/A.PDF', 'file');
  if (WIN) assert.equal((await inCapitals).real, real);
  else await assert.rejects(inCapitals, refuses('notFound'));

  for (const [path, want, code] of [
    ['up', 'dir', linksLeadNowhere ? 'notFound' : 'denied'],
    ['up/Chung', 'dir', linksLeadNowhere ? 'notFound' : 'denied'],
    ['up/secret.pdf', 'file', linksLeadNowhere ? 'notFound' : 'denied'],
    ['../secret.pdf', 'file', 'denied'],
    ['setup.exe', 'file', 'denied'],
    ['none.exe', 'file', 'denied'],
    ['folder.pdf', 'file', 'denied'],
    ['Hợp đồng/a.pdf', 'dir', 'denied'],
    ['none.pdf', 'file', 'notFound'],
    ['Hợp đồng/a.pdf/b.pdf', 'file', 'notFound'],
  ] as const)
    await assert.rejects(checkShared(root, path, want), refuses(code), path);
});

test('names written with separate marks are found by the joined ones that colleagues see', async () => {
  const { root, write } = sharedFolder();
  const folder = 'Tiến độ'.normalize('NFD');
  mkdirSync(join(root, folder));
  write(`${folder}/${'Kế hoạch.pdf'.normalize('NFD')}`);
  const list = async (path: string) => (await createListing()(await checkShared(root, path, 'dir'))).entries;
  assert.deepEqual(
    (await list('')).map(({ n }) => n),
    ['Hợp đồng', 'Tiến độ'],
  );
  assert.equal((await list('Tiến độ'))[0]!.n, 'Kế hoạch.pdf');
  const found = await checkShared(root, 'Tiến độ/Kế hoạch.pdf', 'file');
  await (await openForRead(found)).file.close();
  await assert.rejects(checkShared(root, 'Tiến độ/Kế toán.pdf', 'file'), refuses('notFound'));
  assert.equal((await countFiles(root))?.count, 1);
});

test('names that Windows refuses are there under others', { skip: WIN && 'It has none' }, async () => {
  const { root, write } = sharedFolder();
  mkdirSync(join(root, 'Quý 1: đã ký'));
  const names = [
    'Họp 9:30.docx',
    'CON.docx',
    'a\\b.pdf',
    'a:b.pdf',
    'a?b.pdf',
    'a_b.pdf',
    'ẩn\u200b.pdf',
    '?',
  ];
  for (const name of names) write(`Quý 1: đã ký/${name}`, name);
  write('Quý 1: đã ký/:.hidden.pdf');
  write('Quý 1: đã ký/ .hidden.pdf');
  const list = async (path: string) =>
    (await createListing()(await checkShared(root, path, 'dir'))).entries.map(({ n }) => n);
  assert.deepEqual(await list(''), ['Hợp đồng', 'Quý 1_ đã ký']);
  const shown = await list('Quý 1_ đã ký');
  assert.deepEqual(shown, ['Họp 9_30.docx', '_.hidden.pdf', '_CON.docx', 'a_b.pdf', 'ẩn.pdf']);
  for (const [name, content] of [
    ['Họp 9_30.docx', 'Họp 9:30.docx'],
    ['_CON.docx', 'CON.docx'],
    ['a_b.pdf', 'a_b.pdf'],
  ]) {
    const opened = await openForRead(await checkShared(root, `Quý 1_ đã ký/${name}`, 'file'));
    assert.equal(`${await opened.file.readFile()}`, content);
    await opened.file.close();
  }
  await assert.rejects(checkShared(root, 'Quý 1_ đã ký/.hidden.pdf', 'file'), refuses('denied'));
});

test('long names stay whole, for they may differ only at their end', async () => {
  const { root, write } = sharedFolder();
  const names = ['1.pdf', '2.pdf'].map(end => 'x'.repeat(220) + end);
  for (const name of names) write(name);
  const { entries } = await createListing()(await checkShared(root, '', 'dir'));
  assert.deepEqual(entries.map(({ n }) => n).slice(-2), names);
});

test('a document that another program keeps for itself is busy, not forbidden', async t => {
  const { root, write } = sharedFolder();
  write('a.xlsx');
  const checked = await checkShared(root, 'a.xlsx', 'file');
  t.mock.method(fs.promises, 'open', async () => {
    throw Object.assign(new Error('held'), { code: 'EBUSY' });
  });
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  await assert.rejects(openForRead(checked), { code: 'busy', retryMs: 0 });
});

test('a folder whose server is silent is asked for two things at a time', async t => {
  const { root, write } = sharedFolder();
  write('a.txt');
  const look = async () => {
    await createListing()(await checkShared(root, '', 'dir'));
    await (await openForRead(await checkShared(root, 'a.txt', 'file'))).file.close();
    await countFiles(root);
  };
  for (const step of ['realpath', 'lstat', 'opendir', 'open'] as const) {
    const asked: (() => void)[] = [];
    const answer = fs.promises[step] as (...args: unknown[]) => unknown;
    const wait = async (...args: unknown[]) => {
      await new Promise<void>(speak => asked.push(speak));
      return answer(...args);
    };
    t.mock.method(fs.promises, step, wait as never);
    syncBuiltinESMExports();
    const looks = [look(), look(), look(), look()];
    await eventually(() => assert.ok(asked.length >= 2));
    await pause(20);
    assert.equal(asked.length, 2, step);
    t.mock.restoreAll();
    syncBuiltinESMExports();
    for (const speak of asked) speak();
    await Promise.all(looks);
  }
});

test('what is replaced, moved or cut after its check is not served', async () => {
  const { outside, root, write } = sharedFolder();
  write('Hợp đồng/a.pdf');
  write('../a.pdf');
  const check = () => checkShared(root, 'Hợp đồng/a.pdf', 'file');
  const opened = await openForRead(await check());
  const { size, mtimeMs } = opened;
  await opened.file.close();
  await assert.rejects(openForRead(await check(), { size, mtimeMs: mtimeMs + 1 }), refuses('changed'));

  let checked = await check();
  write('Hợp đồng/new');
  renameSync(join(root, 'Hợp đồng/new'), join(root, 'Hợp đồng/a.pdf'));
  await assert.rejects(openForRead(checked), refuses('changed'));

  // The very same file, but the way to it leads out of the folder now.
  checked = await check();
  const folder = await checkShared(root, 'Hợp đồng', 'dir');
  renameSync(join(root, 'Hợp đồng'), join(outside, 'elsewhere'));
  link(join(outside, 'elsewhere'), join(root, 'Hợp đồng'));
  await assert.rejects(openForRead(checked), refuses('changed'));
  await assert.rejects(createListing()(folder), refuses('denied'));
  rmSync(join(outside, 'elsewhere/a.pdf'));
  await assert.rejects(openForRead(checked), refuses('changed'));

  write('b.pdf');
  const shrinking = await openForRead(await checkShared(root, 'b.pdf', 'file'));
  truncateSync(join(root, 'b.pdf'), 4);
  await assert.rejects(async () => {
    for await (const bytes of bytesOf(shrinking)) assert.equal(bytes.toString(), '0123');
  }, refuses('changed'));
  await shrinking.file.close();

  truncateSync(join(root, 'b.pdf'), SHARE_MAX_FILE + 1);
  await assert.rejects(openForRead(await checkShared(root, 'b.pdf', 'file')), refuses('tooBig'));
  const { entries } = await createListing()(await checkShared(root, '', 'dir'));
  assert.deepEqual(
    entries.map(entry => [entry.n, 'big' in entry]),
    [['b.pdf', true]],
  );
});

test('a folder comes in pages, folders first, without what nobody may see', async () => {
  const { outside, root, write } = sharedFolder();
  for (const name of [
    'b.pdf',
    'B.docx',
    'a.txt',
    '.hidden.txt',
    '~$a.docx',
    'a.json',
    'run.exe',
    'desktop.ini',
  ])
    write(name);
  for (const name of ['node_modules', '.git', 'ảnh']) mkdirSync(join(root, name));
  link(outside, join(root, 'link'));
  utimesSync(join(root, 'a.txt'), 1_700_000_000.4, 1_700_000_000.4);
  utimesSync(join(root, 'b.pdf'), new Date(-5_000), new Date(-5_000));
  let time = 0;
  const listDir = createListing(() => time);
  const list = async (options = {}) => listDir(await checkShared(root, '', 'dir'), options);
  const { entries, next } = await list();
  const folders = ['Hợp đồng', 'ảnh'];
  const files = WIN ? ['a.txt', 'B.docx', 'b.pdf'] : ['B.docx', 'a.txt', 'b.pdf'];
  assert.deepEqual([entries.map(({ n }) => n), next], [[...folders, ...files], undefined]);
  assert.deepEqual(
    entries.find(({ n }) => n === 'a.txt'),
    { n: 'a.txt', t: 'f', s: 10, m: 1_700_000_000_000 },
  );
  assert.ok((entries.at(-1) as { m: number }).m >= 0);

  const page = await list({ cursor: 1, limit: 2 });
  assert.deepEqual([page.entries.map(({ n }) => n), page.next], [['ảnh', files[0]], '3']);
  assert.deepEqual(await list({ cursor: 5 }), { entries: [] });

  // Somebody who is on the second page misses nothing when a folder of the first one goes.
  const names = async (options: object) => (await list(options)).entries.map(({ n }) => n);
  assert.deepEqual(await names({ limit: 2 }), folders);
  rmSync(join(root, 'ảnh'), { recursive: true });
  assert.deepEqual(await names({ cursor: 2, limit: 2 }), files.slice(0, 2));
  time += 1_000;
  assert.deepEqual(await names({ limit: 2 }), [folders[0], files[0]]);
  // So a page never has to be cut to fit into an answer.
  assert.ok(SHARE_LIST_MAX * (6 * SHARE_MAX_SEG + 80) < SHARE_RES_MAX);
});

test('files are hashed one at a time, once each, and a crowd is sent away', async () => {
  const { root, write } = sharedFolder();
  const names = ['a.txt', 'b.txt', 'c.txt'];
  for (const name of names) write(name, name.repeat(100_000));
  const opened = await Promise.all(
    names.map(async name => openForRead(await checkShared(root, name, 'file'))),
  );
  const queue = createHashQueue({ queueMax: 3, perDevice: 2, cacheMax: 1 });
  const digest = (name: string) => createHash('sha256').update(name.repeat(100_000)).digest('hex');
  const [a, b, c] = opened as [(typeof opened)[0], (typeof opened)[0], (typeof opened)[0]];
  const first = [queue.hash(a, 'an'), queue.hash(b, 'an')];
  await assert.rejects(queue.hash(c, 'an'), refuses('busy'));
  first.push(queue.hash(c, 'binh'));
  await assert.rejects(queue.hash(c, 'chi'), refuses('busy'));
  assert.deepEqual(await Promise.all(first), names.map(digest));

  const reads = opened.map(({ file }) => {
    const { read } = file;
    let count = 0;
    file.read = ((...args: Parameters<typeof read>) => {
      count++;
      return read.apply(file, args);
    }) as typeof read;
    return () => count;
  });
  await queue.hash(c, 'an');
  assert.equal(reads[2]!(), 0);
  await queue.hash(a, 'an');
  assert.ok(reads[0]!() > 0);
  for (const { file } of opened) await file.close();
});
