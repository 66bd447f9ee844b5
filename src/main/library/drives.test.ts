import assert from 'node:assert/strict';
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import promises from 'node:fs/promises';
import { basename, join } from 'node:path';
import { mock, test } from 'node:test';
import { until } from '../../../test/kit/peers.ts';
import { temporaryFolder } from '../../../test/kit/temporary-folder.ts';

/** Those that a server which has gone will never answer. */
let questions = 0;

const failure = (code: string) => Object.assign(new Error(code), { code });

/** A USB drive, which knows no links. */
const link = async () => {
  throw failure('EPERM');
};
/** A scanner has opened every new file, and keeps it. */
const rm = async () => {
  throw failure('EBUSY');
};
/** It looks into the empty file that holds a name, and into nothing else for long. */
let scans = 0;
const rename = async (from: string, to: string) => {
  if (basename(to) === 'scanned.txt' && scans++ < 2) throw failure('EPERM');
  if (basename(to) === 'protected.txt') throw failure('EROFS');
  return promises.rename(from, to);
};
/** On Windows everything that a folder of OneDrive holds is listed as a link. */
const readdir = async (folder: string, options?: { withFileTypes: true }) => {
  if (folder.endsWith('silent')) {
    questions++;
    return new Promise<never>(() => {});
  }
  if (folder.endsWith('slow')) await new Promise(goOn => wait(goOn, 1000));
  const entries = await promises.readdir(folder, options!);
  const [no, yes] = [() => false, () => true];
  const asLink = { isFile: no, isDirectory: no, isSymbolicLink: yes };
  return options && folder.includes('OneDrive')
    ? entries.map(entry => Object.assign(entry, asLink))
    : entries;
};
const lstat = async (path: string, options?: object) => {
  if (!path.endsWith('silent.txt')) return onDisk(path, await promises.lstat(path, options));
  questions++;
  return new Promise<never>(() => {});
};
const stat = async (path: string) => onDisk(path, await promises.stat(path));
/** Another disk than the program's own. */
const onDisk = <S extends { dev: number | bigint }>(path: string, stats: S) =>
  path.includes('Far') ? Object.assign(stats, { dev: typeof stats.dev === 'bigint' ? 1n : 1 }) : stats;
const statfs = async (path: string) => ({
  ...(await promises.statfs(path)),
  ...(path.includes('Far') && { type: 0x6969 }),
});
const opendir = (folder: string) => readdir(folder, { withFileTypes: true });
const opened: string[] = [];
const open = (path: string, ...rest: [flags?: string, mode?: number]) => {
  opened.push(basename(path));
  return promises.open(path, ...rest);
};
/** A file server that has gone, whose folders nobody hears of for a minute. */
const SERVER = '/mnt/server';
function realpath(path: string): Promise<string> {
  if (!path.startsWith(SERVER)) return promises.realpath(path);
  questions++;
  return new Promise(() => {});
}
/** Here everybody's patience is shorter. */
const wait = globalThis.setTimeout;
mock.method(globalThis, 'setTimeout', (work: () => void, ms = 0) => wait(work, ms <= 1000 ? ms : ms / 20));

/** Disks that Linux has mounted below other folders. */
const mounts: string[] = [];
const readFile = async (path: string, encoding?: 'utf8') =>
  path === '/proc/self/mountinfo'
    ? mounts.map(mount => `36 35 0:40 / ${mount.replaceAll(' ', '\\040')} rw - nfs4 nas:/ rw\n`).join('')
    : promises.readFile(path, encoding);

mock.module('node:fs/promises', {
  namedExports: {
    ...promises,
    readFile,
    link,
    rm,
    rename,
    readdir,
    opendir,
    open,
    realpath,
    lstat,
    stat,
    statfs,
  },
});
const { createFirstFree } = await import('./new-files.ts');
const { countFiles } = await import('../shares/own/count-files.ts');
const { applyChanges } = await import('./list/changes.ts');
const { DocumentList } = await import('./list/document-list.ts');
const { WIN } = await import('./paths.ts');
const { createRecords } = await import('./list/records.ts');
const { UNWATCHED } = await import('./list/watch.ts');
const { namesIn, openLibrary, readLongAnswer } = await import('../../../test/kit/library.ts');

test('a new document takes no other’s place on a drive without links, and is there though a scanner holds it', async () => {
  const folder = temporaryFolder();
  writeFileSync(join(folder, 'a.txt'), 'old');
  const paths = ['a.txt', 'b.txt', 'c.txt'].map(name => join(folder, name));
  const made = await Promise.all(['1', '2', '3'].map(text => createFirstFree(paths, Buffer.from(text))));
  assert.deepEqual(made.map(path => path && basename(path)).sort(), ['b.txt', 'c.txt', null]);
  assert.deepEqual(
    readdirSync(folder).filter(name => !name.startsWith('.')),
    ['a.txt', 'b.txt', 'c.txt'],
  );
  assert.equal(readFileSync(paths[0]!, 'utf8'), 'old');
  for (const [at, path] of made.entries()) if (path) assert.equal(readFileSync(path, 'utf8'), `${at + 1}`);
});

test('a scanner that looks at the new name is waited for, a disk that can only be read is not', async t => {
  const { library, documents, path } = openLibrary(t, { 'a.txt': 'x' });
  assert.equal((await library.rename(path('a.txt'), 'scanned.txt')).ok, true);
  assert.deepEqual(readdirSync(documents), ['scanned.txt']);
  // The switch of a memory card can say so, too.
  const refused = await library.rename(path('scanned.txt'), 'protected.txt');
  assert.equal(!refused.ok && refused.error, 'busy');
});

test('documents that still lie in the cloud are listed, but not fetched to compare them', async t => {
  const { library, documents, path } = openLibrary(t, {
    'OneDrive/a.txt': '1',
    'OneDrive/Dự án/b.txt': '1',
    'OneDrive/Dự án/c.pdf': '',
    'OneDrive/Dự án/d.pdf': '',
  });
  for (const name of ['c.pdf', 'd.pdf']) truncateSync(path(`OneDrive/Dự án/${name}`), 100_000); // without content
  symlinkSync(documents, path('OneDrive/link'));
  symlinkSync(path('OneDrive/a.txt'), path('OneDrive/link.txt'));
  const names = ['Dự án/b.txt', 'Dự án/c.pdf', 'Dự án/d.pdf', 'a.txt'];
  assert.deepEqual(namesIn(path('OneDrive'), await library.scan()), names);
  assert.deepEqual(await countFiles(path('OneDrive')), { count: names.length, truncated: false });
  if (WIN) return; // only a real cloud has documents without content there
  const { groups } = await library.findDuplicates();
  assert.deepEqual(
    groups.map(group => group.map(({ name }) => name).sort()),
    [['a.txt', 'b.txt']],
  );
});

test('equal documents are read once, until they change', async t => {
  const names = ['a.txt', 'b.txt', 'c.txt'];
  const { library, put } = openLibrary(t);
  const write = (name: string, content: string) =>
    utimesSync(put(name, content), 1_700_000_000, 1_700_000_000);
  for (const name of names) write(name, 'equal');
  const find = async () => {
    opened.length = 0;
    const { groups } = await library.findDuplicates();
    return [
      groups.map(group => group.map(({ name }) => name).sort()),
      opened.filter(name => names.includes(name)).sort(),
    ];
  };
  assert.deepEqual(await find(), [[names], names]);
  assert.deepEqual(await find(), [[names], []]);
  // Some programs give a file its old time back.
  write('a.txt', 'other');
  assert.deepEqual(await find(), [[names.slice(1)], ['a.txt']]);
});

test('documents on a server are compared once somebody wants to clean up, and only with each other', {
  skip: WIN && 'Windows tells a server by its path',
}, async t => {
  const { library, open, dataDir, path } = openLibrary(t, {
    'Far/a.txt': '1',
    'Far/b.txt': '1',
    'own/c.txt': '1',
    'own/d.txt': '1',
  });
  mkdirSync(dataDir);
  const builtinRoots = () => ['Far', 'own'].map(name => ({ id: name, path: path(name) }));
  library.dispose();
  const next = open({ builtinRoots });
  const { groups, isPartial } = await next.findDuplicates();
  assert.deepEqual([groups.flat().length, isPartial], [2, true]);
  const everywhere = await next.findDuplicates(true);
  assert.deepEqual(everywhere.groups.map(group => group.map(({ name }) => name).sort()).sort(), [
    ['a.txt', 'b.txt'],
    ['c.txt', 'd.txt'],
  ]);
  assert.deepEqual(next.watchStatus().unwatched, ['Far']);
});

test('a file server that has gone keeps no other folder’s documents waiting', async t => {
  const { library, open, documents, path } = openLibrary(t, { 'a.txt': '1', 'b.txt': '1' });
  await library.scan();
  library.dispose(); // writes the list down
  const builtinRoots = () => [
    { id: 'server', path: SERVER },
    { id: 'documents', path: documents },
  ];
  const next = open({ builtinRoots });
  const names = ['a.txt', 'b.txt'];
  assert.deepEqual(namesIn(documents, readLongAnswer((await next.getCached())!)), names);
  assert.equal((await next.stat(path('a.txt'))).ok, true);
  for (const force of [false, true]) assert.deepEqual(namesIn(documents, await next.scan({ force })), names);
  const notFound = { ok: false, error: 'notFound' };
  assert.deepEqual(await next.readText(`${SERVER}/b.txt`), notFound);
  assert.deepEqual(await next.copyIntoRoot([path('a.txt')], 'server'), notFound);
  assert.equal((await next.findDuplicates()).groups.length, 1);
  const binned = await next.trash([`${SERVER}/b.txt`]);
  assert.deepEqual(binned.ok && binned.failed.map(({ error }) => error), ['notFound']);
  assert.equal(questions, 1); // each would hold a thread for as long
});

test('while a slow server is listed, what is new elsewhere is told', async t => {
  const { library, put, changes } = openLibrary(t, { 'a.txt': '', 'slow/b.txt': '' });
  await library.scan();
  let isThrough = false;
  const scan = library.scan({ force: true }).then(({ files }) => {
    isThrough = true;
    return files.length;
  });
  put('new.txt');
  await until(() => changes.length);
  assert.deepEqual([isThrough, changes[0]!.upserted.map(({ name }) => name)], [false, ['new.txt']]);
  assert.equal(await scan, 3);
});

test('a server that goes silent while it is listed is left, and asked for nothing else', {
  skip: WIN && 'Windows tells a server by its path',
}, async t => {
  const { open, documents, dataDir } = openLibrary(t, { 'a.txt': '' });
  const server = join(temporaryFolder(), 'Far');
  mkdirSync(join(server, 'silent'), { recursive: true });
  writeFileSync(join(server, 'c.txt'), '');
  mkdirSync(dataDir);
  const builtinRoots = () => [
    { id: 'Far', path: server },
    { id: 'own', path: documents },
  ];
  const library = open({ builtinRoots });
  const before = questions;
  for (const force of [false, true, true]) {
    const { files } = await library.scan({ force });
    assert.deepEqual(
      files.filter(({ rootId }) => rootId === 'own').map(({ name }) => name),
      ['a.txt'],
    );
  }
  assert.deepEqual(library.watchStatus().watching, ['own']);
  assert.equal(questions - before, 1);
});

test('a server below a folder holds up nothing there when it goes silent', {
  skip: WIN && 'Linux alone has one there',
}, async t => {
  const { library, dataDir, path } = openLibrary(t, { 'a.txt': '', 'Far away/b.txt': '', 'c/d.txt': '' });
  mkdirSync(dataDir);
  mounts.push(path('Far away'));
  t.after(() => mounts.pop());
  const names = async () => namesIn(path(''), await library.scan({ force: true }));
  assert.deepEqual(await names(), ['Far away/b.txt', 'a.txt', 'c/d.txt']);
  assert.deepEqual(library.watchStatus(), { watching: [], unwatched: ['documents'], polling: true });
  mkdirSync(path('Far away/silent'));
  assert.deepEqual(await names(), ['a.txt', 'c/d.txt']);
  assert.deepEqual(library.watchStatus().watching, ['documents']);
});

const { complete, toFile } = createRecords(() => []);
/** What a scan of one root has found. */
function scanned(real: string, isWhole: boolean) {
  const root = {
    id: 'far',
    path: real,
    real,
    disk: 1,
    isFar: true,
    isRemote: true,
    isWhole,
    watch: UNWATCHED,
  };
  return { list: new DocumentList(complete), roots: [root], unwatched: new Set<string>(), absent: [] };
}

test('a full list is made anew for a document of the folders that come first', async () => {
  const real = temporaryFolder();
  writeFileSync(join(real, 'new.txt'), '');
  const changes = new Map([[join(real, 'new.txt'), true]]);
  for (const isWhole of [true, false]) {
    const scan = scanned(real, isWhole);
    scan.list.put = () => false;
    assert.equal((await applyChanges(scan, changes, toFile)) === null, isWhole);
  }
});

test('what the user renames while other documents are looked at is told under its new name', async () => {
  const real = temporaryFolder();
  const [old, other, now] = ['a.txt', 'b.txt', 'c.txt'].map(name => join(real, name)) as [
    string,
    string,
    string,
  ];
  for (const path of [old, other]) writeFileSync(path, '');
  const scan = scanned(real, true);
  const { list } = scan;
  const renamed = toFile(now, 'far', { size: 0, mtimeMs: 1 });
  const told = await applyChanges(scan, new Map([old, other].map(path => [path, true])), (path, ...facts) => {
    const file = toFile(path, ...facts);
    if (path === other) list.rename(list.files[0]!.id, renamed);
    return file;
  });
  assert.deepEqual(
    told?.upserted.map(({ name }) => name),
    ['b.txt'],
  );
});

test('a server that goes silent after many changes is asked for one of them', async () => {
  const real = temporaryFolder();
  const scan = scanned(real, true);
  const changes = new Map(['a', 'b', 'c'].map(name => [join(real, name, 'silent.txt'), true]));
  const before = questions;
  assert.equal(await applyChanges(scan, changes, toFile), null);
  assert.equal(questions - before, 1);
});
