import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';
import '../../../../test/kit/page-texts.ts';
import type { RemoteEntry, RemoteJob } from '../../../shared/bridge/shares.ts';

/** What the page has asked for and has no answer to yet, the newest last. */
const asked: { name: string; args: unknown[]; answer: (value: unknown) => Promise<void> }[] = [];
const settle = () => new Promise<void>(settled => setImmediate(settled));
const ask =
  (name: string) =>
  (...args: unknown[]) =>
    new Promise(resolve => {
      const answer = (value: unknown) => {
        resolve(value);
        return settle();
      };
      asked.push({ name, args, answer });
    });
let tell: (job: Partial<RemoteJob>) => void = () => {};
const operations = ['peers', 'shares', 'list', 'download', 'jobs', 'cancel'];
const toasts: string[] = [];
Object.assign((globalThis as any).talvero, {
  fm: {
    remote: {
      ...Object.fromEntries(operations.map(name => [name, ask(name)])),
      onProgress: (listener: typeof tell) => {
        tell = listener;
      },
    },
  },
});
/** Takes what is told in passing. */
const element = () => ({
  children: [],
  childNodes: [],
  firstChild: null,
  append() {},
  remove() {},
  getBoundingClientRect: () => ({}),
  get content(): unknown {
    return element();
  },
  set innerHTML(text: string) {
    toasts.push(text);
  },
});
Object.assign(document, {
  createElement: element,
  getElementById: element,
  querySelector: () => null,
  querySelectorAll: () => [],
});
const { folder, readMore, searchFolder } = await import('./folder.ts');
const place = await import('./place.ts');
const { download, downloadOf, downloads, followDownloads, noteVersion } = await import('./downloads.ts');
const { library } = await import('../../documents/library.ts');

const next = (name: string) => {
  const at = asked.findIndex(one => one.name === name);
  assert.ok(at >= 0, `${name} was not asked for`);
  return asked.splice(at, 1)[0]!;
};
const isAsked = (wanted: string) => asked.some(({ name }) => name === wanted);
const peer = (name: string) => ({ deviceId: name, name, fpShort: '' });
const share = { id: 's_00000001', label: 'Contracts', kind: 'folder' } as const;
const shares = (...labels: string[]) => ({
  ok: true,
  hidden: 0,
  shares: labels.map(label => ({ ...share, label })),
});
const page = (from: number, count: number, next?: string) => ({
  ok: true,
  hidden: 0,
  entries: Array.from(
    { length: count },
    (_, i) => ({ name: `Tệp ${from + i}.txt`, kind: 'file' }) as RemoteEntry,
  ),
  ...(next && { next }),
});
const errorNow = () => place.place.refusal?.error;
const refused = (error: string, retryMs?: number) => ({ ok: false, error, retryMs });

mock.timers.enable({ apis: ['setTimeout'] });
const pass = (ms: number) => {
  mock.timers.tick(ms);
  return settle();
};
beforeEach(() => {
  place.leave();
  place.goPeers();
  place.enter();
  asked.length = 0;
  toasts.length = 0;
});

test('what a colleague shares never stands under the name of another', async () => {
  place.openPeer(peer('An'));
  const late = next('shares');
  place.goUp();
  place.openPeer(peer('Bình'));
  await late.answer(shares('of An'));
  assert.deepEqual(place.place.shares, []);
  await next('shares').answer(shares('of Bình'));
  assert.deepEqual(
    place.place.shares.map(({ label }) => label),
    ['of Bình'],
  );
});

test('a colleague who has yet to decide is asked again, one who has refused is not', async () => {
  place.openPeer(peer('An'));
  for (const [answer, ms] of [
    [refused('pending'), 6000],
    [refused('busy', 30_000), 15_000],
    [refused('busy', 500), 2000],
    [refused('busy'), 4000],
  ] as const) {
    await next('shares').answer(answer);
    await pass(ms - 1);
    assert.ok(!isAsked('shares'));
    await pass(1);
    assert.equal(errorNow(), answer.error, 'still said while asking again');
  }
  await next('shares').answer(refused('denied'));
  await pass(60_000);
  assert.ok(!isAsked('shares'));

  // The user asks sooner than this computer would, and gets the earlier answer at first.
  place.retryShares();
  await next('shares').answer(refused('denied', 8000));
  await pass(8000);
  await next('shares').answer(refused('denied'));
  await pass(60_000);
  assert.ok(!isAsked('shares'));

  place.retryShares();
  for (let tries = 0; tries <= 40; tries++) {
    await next('shares').answer(refused('pending'));
    await pass(6000);
  }
  assert.ok(!isAsked('shares'));
  place.lookAgain();
  assert.equal(errorNow(), 'pending');
  await next('shares').answer(shares('at last'));
  assert.equal(errorNow(), undefined);
});

test('what a colleague shares is as it is now for whoever comes back to it', async () => {
  const labels = () => place.place.shares.map(({ label }) => label);
  place.openPeer(peer('An'));
  await next('shares').answer(shares('Budget'));
  const leaveAndEnter = () => {
    place.leave();
    place.enter();
  };
  const openAndGoUp = () => {
    place.openShare(share);
    place.goUp();
  };
  for (const [i, comeBack] of [leaveAndEnter, openAndGoUp, place.lookAgain].entries()) {
    const before = labels();
    comeBack();
    assert.deepEqual(labels(), before, 'until the answer is there');
    await next('shares').answer(shares('Budget', `New ${i}`));
    assert.deepEqual(labels(), ['Budget', `New ${i}`]);
  }
});

test('a search reads the whole folder', async () => {
  place.openPeer(peer('An'));
  place.openShare(share);
  await next('list').answer(page(0, 200, '200'));
  void searchFolder('39 tep'); // in any order, as in one's own documents
  const second = next('list');
  assert.deepEqual(second.args, ['An', share.id, '', '200']);
  await second.answer(page(200, 200));
  assert.deepEqual([folder.entries.length, folder.visible.length, folder.next], [400, 14, null]);
  void searchFolder('xt');
  assert.equal(folder.visible.length, 0, 'not each .txt');

  place.enterFolder('2026');
  assert.deepEqual([folder.query, folder.entries.length], ['', 0]);
  const stale = next('list');
  place.goUp();
  await stale.answer(page(0, 5));
  assert.equal(folder.entries.length, 0);
  await next('list').answer(refused('busy'));
  assert.equal(folder.refusal!.error, 'busy');
});

test('an open folder is there by itself once its owner has let the user in', async () => {
  place.openPeer(peer('An'));
  place.openShare(share);
  await next('list').answer(refused('pending'));
  await pass(6000);
  assert.equal(folder.refusal!.error, 'pending', 'still said while asking again');
  await next('list').answer(refused('pending'));
  place.lookAgain();
  await next('list').answer(page(0, 3));
  assert.deepEqual([folder.refusal, folder.entries.length], [null, 3]);
  await pass(60_000);
  assert.ok(!isAsked('list'));

  place.enterFolder('2026');
  await next('list').answer(refused('busy'));
  place.leave();
  await pass(60_000);
  assert.ok(!isAsked('list'));
  place.enter();
  await next('list').answer(refused('denied'));
  await pass(60_000);
  assert.ok(!isAsked('list'));
});

test('a folder that had not answered when the user left is read when they come back', async () => {
  place.openPeer(peer('An'));
  place.openShare(share);
  place.leave();
  await next('list').answer(page(0, 3));
  assert.equal(folder.entries.length, 0);
  place.enter();
  await next('list').answer(page(0, 3));
  assert.equal(folder.entries.length, 3);
});

test('a folder is renewed for whoever comes back, as far as they have read it', async () => {
  place.openPeer(peer('An'));
  place.openShare(share);
  await next('list').answer(page(0, 200, '200'));
  void readMore();
  await next('list').answer(page(200, 200, '400'));
  void readMore();
  await next('list').answer(page(400, 200, '600'));
  folder.lastInView = 250;
  place.leave();
  place.enter();
  place.lookAgain(); // the window comes to the front with it
  await next('list').answer(page(1, 200, '200'));
  assert.deepEqual([folder.entries.length, folder.entries[0]!.name], [600, 'Tệp 0.txt']);
  await next('list').answer(page(201, 200, '400'));
  assert.deepEqual([folder.entries.length, folder.entries[0]!.name], [400, 'Tệp 1.txt']);
  assert.deepEqual([folder.next, isAsked('list')], ['400', false]);

  // What was there is worth reading while its computer is away, but not once it is shared no longer.
  place.lookAgain();
  await next('list').answer(refused('offline'));
  assert.deepEqual([folder.entries.length, folder.refusal, folder.doubt?.error], [400, null, 'offline']);
  place.lookAgain();
  await next('list').answer(refused('denied'));
  assert.equal(folder.refusal!.error, 'denied');
});

test('there is an end to what is listed, and to how deep folders go', async () => {
  place.openPeer(peer('An'));
  place.openShare(share);
  await next('list').answer(page(0, 10_001, '10001'));
  assert.deepEqual([folder.entries.length, folder.next, folder.truncated], [10_000, null, true]);
  for (let depth = 1; depth <= 17; depth++) place.enterFolder('x');
  assert.equal(place.place.path.length, 16);
  assert.deepEqual(toasts, ['Folders are nested too deeply.']);
});

test('a download is followed from whichever news comes first, and ends in the library', async () => {
  void followDownloads();
  await next('jobs').answer([{ jobId: 'old', kind: 'download', state: 'done', name: 'Old.txt' }]);
  const file = { peerId: 'An', shareId: share.id, path: 'a/b.txt', name: 'b.txt', ext: 'txt', size: 100 };
  const job = { jobId: 'dl1', kind: 'download', peerId: 'An', name: 'b.txt', total: 0 } as const;
  void download(file);
  tell({ ...job, state: 'downloading', received: 40 });
  await next('download').answer({ ok: true, jobId: 'dl1' });
  assert.equal(downloadOf(file)?.state, 'downloading');
  const saved = { id: 'f1', path: '/home/b.txt', name: 'b.txt' } as any;
  for (let i = 0; i < 2; i++) tell({ ...job, state: 'done', received: 100, total: 100, file: saved });
  assert.equal(library.files.get('f1'), saved);
  assert.deepEqual(toasts, ['Downloaded: b.txt']);
  assert.equal(downloadOf(file)?.state, 'done');
  assert.equal(downloadOf({ ...file, mtimeMs: 1 }), undefined, 'what was saved since can be fetched');

  // Who presses again while the colleague is away still has it.
  void download(file);
  await next('download').answer({ ok: true, jobId: 'dl2' });
  assert.equal(downloadOf(file)?.state, 'queued');
  tell({ ...job, jobId: 'dl2', state: 'failed', received: 0, error: 'offline' });
  assert.deepEqual(downloadOf(file)?.file, saved);

  // The colleague may have saved it after the folder was listed, and does so again.
  void download(file);
  await next('download').answer({ ok: true, jobId: 'dl3' });
  tell({ ...job, jobId: 'dl3', state: 'done', received: 200, total: 200, mtimeMs: 5_000, file: saved });
  const isOutdated = () => ['dl1', 'dl3'].map(id => downloads.get(id)!.isOutdated);
  assert.deepEqual(isOutdated(), [true, false]);
  noteVersion({ ...file, size: 200, mtimeMs: 5_000 });
  assert.deepEqual(isOutdated(), [true, false]);
  noteVersion({ ...file, size: 200, mtimeMs: 6_000 });
  assert.deepEqual(isOutdated(), [true, true]);

  void download({ ...file, name: 'c.txt', path: 'c.txt' });
  await next('download').answer(refused('noSpace'));
  assert.equal(
    toasts.at(-1),
    'Could not download c.txt: Not enough free disk space. Free some space and try again.',
  );
});
