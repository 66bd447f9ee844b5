import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';
import '../../../test/kit/page-texts.ts';
import type { FmChange, FmFile, FmScan } from '../../shared/bridge/library.ts';

let tell: (change: Partial<FmChange>) => void = () => {};
/** What the page has asked for and has no answer to yet. */
const asked: { name: string; answer: (value: unknown) => Promise<void> }[] = [];
const ask = (name: string) => () =>
  new Promise(resolve => {
    const answer = (value: unknown) => {
      resolve(value);
      return new Promise<void>(settled => setImmediate(settled));
    };
    asked.push({ name, answer });
  });
Object.assign((globalThis as any).talvero, {
  fm: {
    onChanged: (listener: typeof tell) => {
      tell = change => listener({ upserted: [], removed: [], ...change });
    },
    onProgress() {},
    scan: ask('scan'),
    getCached: ask('getCached'),
    findDuplicates: ask('findDuplicates'),
    getMeta: async () => ({}),
    getRecent: async () => [],
    findAbsentRoots: async () => [],
  },
});
const { changeFiles, library } = await import('./library.ts');
const { selected } = await import('./listing.ts');
const { opened } = await import('./opened.ts');
const { loadRecent, marks, touchRecent } = await import('./marks.ts');
const { findAbsent, followLibrary, refresh, scan } = await import('./scanning.ts');
const { clean } = await import('./cleanup/cleaning.ts');
const { state } = await import('../state.ts');

const file = (id: string, size = 1): FmFile => ({ id, path: `/d/${id}.txt`, name: id, size }) as FmFile;
const listOf = (...files: FmFile[]): FmScan => ({ files, scannedAt: 1, truncated: false });
const ids = () => [...library.files.keys()].join(' ');
const next = (name: string) => {
  const at = asked.findIndex(one => one.name === name);
  assert.ok(at >= 0, `${name} was not asked for`);
  return asked.splice(at, 1)[0]!;
};

mock.timers.enable({ apis: ['setTimeout'] });
followLibrary();
beforeEach(() => {
  mock.timers.tick(5000);
  asked.length = 0;
  state.railMode = 'files';
});

test('the last list is shown until the scan is through, and never after it', async () => {
  tell({ upserted: [file('early')] });
  const shown = refresh(Promise.resolve());
  tell({ upserted: [file('late')] }); // while a long list is on its way
  await next('getCached').answer(listOf(file('old')));
  await shown;
  assert.deepEqual([ids(), library.from], ['old', 'cache']);
  await next('scan').answer(listOf(file('a'), file('b')));
  assert.deepEqual([ids(), library.from, library.found], ['a b', 'scan', null]);
  await refresh(Promise.resolve());
  assert.equal(asked.filter(({ name }) => name !== 'findDuplicates').length, 0);
  mock.timers.tick(150);
  assert.equal(ids(), 'a b late');
  changeFiles({ gone: ['late'] });
});

test('changes are gathered: in one notice a removal counts, of several the last', () => {
  tell({ upserted: [file('c'), file('b', 2)], removed: ['c'] });
  tell({ removed: ['a'] });
  tell({ upserted: [file('a', 3)] });
  assert.equal(library.files.get('b')!.size, 1, 'not at once');
  mock.timers.tick(150);
  assert.deepEqual([ids(), library.files.get('a')!.size, library.files.get('b')!.size], ['a b', 3, 2]);
});

test('what changes during a scan is applied after it, without waiting for more', async () => {
  opened.file = library.files.get('a')!;
  selected.add('b');
  void scan();
  tell({ removed: ['b'] });
  mock.timers.tick(1000);
  assert.equal(ids(), 'a b');
  await next('scan').answer(listOf(file('a'), file('b')));
  mock.timers.tick(150);
  assert.deepEqual([ids(), selected.size, opened.file.size], ['a', 0, 3]);
});

test('of two scans the later one counts', async () => {
  void scan({ force: true });
  void scan({ force: true });
  const [first, second] = [next('scan'), next('scan')];
  await first.answer(listOf(file('x')));
  assert.deepEqual([ids(), library.found], ['a', 0]);
  await second.answer(listOf(file('y')));
  assert.equal(ids(), 'y');
});

test('a change makes the search for equal files start anew', async () => {
  const found = { groups: [[file('y'), file('z')]], reclaimable: 1 };
  void scan();
  await next('scan').answer(listOf(file('y'), file('z')));
  const search = next('findDuplicates');
  tell({ upserted: [file('z', 2)] });
  mock.timers.tick(150);
  await search.answer(found);
  assert.notEqual(library.duplicates, found);
  mock.timers.tick(1500);
  await next('findDuplicates').answer(found);
  assert.equal(library.duplicates, found);
  changeFiles({ put: [file('own')] }); // by the page itself
  assert.equal(library.duplicates, found);
  // Until the next search has ended, the hints to clean up tell what is still so.
  tell({ upserted: [file('new')] });
  mock.timers.tick(150);
  assert.equal(library.duplicates, found);
  mock.timers.tick(1500);
  await next('findDuplicates').answer(found);
  tell({ removed: ['z'] }); // until it is looked for again, the back end takes the other one for the last copy
  mock.timers.tick(150);
  mock.timers.tick(1500);
  await next('findDuplicates').answer({ groups: [], reclaimable: 0 });
});

test('a new scan of the back end is fetched at once, or when somebody looks', async () => {
  tell({ full: true });
  await next('scan').answer(listOf(file('n')));
  state.railMode = 'chat';
  tell({ full: true });
  assert.equal(asked.filter(({ name }) => name === 'scan').length, 0);
  state.railMode = 'files';
  void refresh(Promise.resolve());
  tell({ upserted: [file('gone')] }); // while a long list is on its way
  tell({ full: true });
  await next('scan').answer(listOf(file('m')));
  assert.equal(ids(), 'm');
  await next('scan').answer(listOf(file('k')));
  mock.timers.tick(150);
  assert.equal(ids(), 'k');
});

test('while somebody looks, a drive that has come back is found soon', async () => {
  const { fm } = (globalThis as any).talvero;
  fm.findAbsentRoots = ask('findAbsentRoots');
  for (const hidden of [true, false]) {
    Object.assign(document, { hidden });
    void findAbsent();
    await next('findAbsentRoots').answer(['usb']);
    mock.timers.tick(5000);
    assert.equal(asked.length, Number(!hidden), 'a minimised window asks no server all night');
  }
  await next('findAbsentRoots').answer([]);
  assert.deepEqual(library.absent, []);
  mock.timers.tick(60_000);
  assert.equal(asked.length, 0);
  fm.findAbsentRoots = async () => [];
});

test('copies on other computers are looked for once somebody cleans up, also while a search runs', async () => {
  const done = scan();
  await next('scan').answer(listOf(file('a')));
  await done;
  clean({ tab: 'dups' });
  await next('findDuplicates').answer({ groups: [], reclaimable: 0, isPartial: true });
  await next('findDuplicates').answer({ groups: [], reclaimable: 0 });
  assert.equal(library.duplicates?.isPartial, undefined);
  clean({ tab: null });
});

test('what is opened while the screen still asks for the recent documents is one of them', async t => {
  t.mock.timers.enable({ apis: ['Date'], now: 1 });
  Object.assign((globalThis as any).talvero.fm, {
    getRecent: ask('getRecent'),
    touchRecent: ask('touchRecent'),
  });
  void loadRecent();
  void touchRecent(file('a'), 'open');
  await next('getRecent').answer([]);
  await next('touchRecent').answer({ ok: true, recent: [{ path: '/d/a.txt', ts: 1, kind: 'open' }] });
  assert.deepEqual([...marks.used.values()], [1]);

  // The answer to what was done before it takes nothing back.
  t.mock.timers.setTime(2);
  void touchRecent(file('b'), 'edit');
  t.mock.timers.setTime(3);
  void touchRecent(file('a'), 'open');
  const recent = [
    { path: '/d/b.txt', ts: 2, kind: 'edit' },
    { path: '/d/a.txt', ts: 1, kind: 'open' },
  ];
  await next('touchRecent').answer({ ok: true, recent });
  assert.deepEqual([...marks.used.values()], [2, 3]);
});
