/** Windows refuses to open, read or replace a file that a scanner or a back-up holds for a moment. */
import assert from 'node:assert/strict';
import fs, { readdirSync, readFileSync, readlinkSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { PATIENCE_MS } from '../../../test/kit/eventually.ts';
import { until } from '../../../test/kit/peers.ts';
import { openStore } from '../../../test/kit/store.ts';
import { temporaryFolder } from '../../../test/kit/temporary-folder.ts';
import { IdentityStore } from '../lan/identity.ts';
import { Store } from './store.ts';

/** Another program holds the file: so many calls for it are refused. */
function hold(t: TestContext, call: 'openSync' | 'renameSync' | 'rmSync', name: string, refusals: number) {
  const real = fs[call] as (...args: unknown[]) => unknown;
  const mocked = t.mock.method(fs, call, (...args: unknown[]) => {
    if (args.some(arg => String(arg).endsWith(name)) && refusals-- > 0)
      throw Object.assign(new Error('held'), { code: 'EBUSY', syscall: call });
    return real(...args);
  });
  syncBuiltinESMExports();
  const release = () => {
    mocked.mock.restore();
    syncBuiltinESMExports();
  };
  t.after(release);
  return release;
}

test('a data file that is held at the start is waited for, and never set aside', t => {
  const { folder, add, store } = openStore(t);
  add({ id: 'a' });
  store.flush();
  hold(t, 'openSync', 'data.json', 3);
  assert.ok(new Store(folder).hasMessage('a'));
  const release = hold(t, 'openSync', 'data.json', 99);
  assert.throws(() => new Store(folder), /held/);
  release();
  assert.deepEqual(readdirSync(folder), ['data.json', 'thumbs']);
  assert.ok(new Store(folder).hasMessage('a'));
});

test('a file that is held while it should be replaced is saved a little later', async t => {
  t.mock.method(console, 'log', () => {});
  const error = t.mock.method(console, 'error', () => {});
  const folder = temporaryFolder();
  const path = join(folder, 'identity.json');
  const self = new IdentityStore(folder);
  hold(t, 'renameSync', 'identity.json', 5);
  self.setName('Ánh');
  assert.equal(JSON.parse(readFileSync(path, 'utf8')).name, 'Ánh');
  const release = hold(t, 'renameSync', 'identity.json', 99);
  self.setName('Bình');
  assert.equal(error.mock.callCount(), 1);
  release();
  await until(() => JSON.parse(readFileSync(path, 'utf8')).name === 'Bình');
});

test('the last save has its way while a scanner looks at the one before', async t => {
  const error = t.mock.method(console, 'error', () => {});
  const { folder, add, store } = openStore(t);
  add({ id: 'a', text: 'x'.repeat(3e7) }); // takes its time
  await until(() => readdirSync(folder).includes('data.json.tmp'));
  hold(t, 'rmSync', 'data.json.tmp', 3);
  add({ id: 'b' });
  store.flush();
  assert.equal(error.mock.callCount(), 0);
  assert.match(readFileSync(join(folder, 'data.json'), 'utf8'), /"id":"b"/);
});

test('a start writes nothing that has not changed', async t => {
  t.mock.method(console, 'log', () => {});
  const { folder, add, store } = openStore(t);
  add({ id: 'a' });
  store.flush();
  new IdentityStore(folder);
  const opened = t.mock.method(fs, 'openSync');
  syncBuiltinESMExports();
  t.after(syncBuiltinESMExports);
  new IdentityStore(folder);
  new Store(folder).flush();
  assert.deepEqual(
    opened.mock.calls.filter(({ arguments: [, flags] }) => flags !== 'r' && flags !== undefined),
    [],
  );
});

/** Whether this process has the file open itself. */
const isOpen = (path: string) =>
  readdirSync('/proc/self/fd').some(fd => {
    try {
      return readlinkSync(`/proc/self/fd/${fd}`) === path;
    } catch {
      return false; // the one that lists them
    }
  });

test('the search vectors are not being read while they are replaced', {
  skip: process.platform !== 'linux' && 'asks Linux what is open',
}, async t => {
  const { folder } = openStore(t);
  const path = join(folder, 'embeddings.json');
  const vector = JSON.stringify(Array(400).fill(0.123456789));
  writeFileSync(path, `{${Array.from({ length: 3_000 }, (_, i) => `"${i}":${vector}`).join(',')}}`);
  const rename = fs.promises.rename;
  const renamed: boolean[] = [];
  t.mock.method(fs.promises, 'rename', (from: string, to: string) => {
    if (to === path) renamed.push(isOpen(path));
    return rename(from, to);
  });
  syncBuiltinESMExports();
  t.after(syncBuiltinESMExports);
  const store = new Store(folder);
  void store.embeddings.load();
  await until(() => isOpen(path));
  t.mock.timers.enable({ apis: ['setTimeout'] });
  store.embeddings.delete('0'); // its message is gone, so it leaves the disk
  store.embeddings.set('new', [1, 0]);
  // However long the disk takes for the new file.
  for (const end = performance.now() + PATIENCE_MS; !renamed.length && performance.now() < end; ) {
    t.mock.timers.tick(10_000);
    await new Promise(setImmediate);
  }
  assert.deepEqual(renamed, [false], 'Windows would refuse');
  t.mock.timers.reset();
  await until(() => 'new' in JSON.parse(readFileSync(path, 'utf8')));
});
