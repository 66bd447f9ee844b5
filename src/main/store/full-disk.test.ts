import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { mock, test } from 'node:test';
import { fileURLToPath } from 'node:url';
import { until } from '../../../test/kit/peers.ts';
import { onSmallDisk, withoutDisk } from '../../../test/kit/small-disk.ts';
import { message } from '../../../test/kit/store.ts';
import { temporaryFolder } from '../../../test/kit/temporary-folder.ts';
import { SavedFile } from '../disk/saved-file.ts';
import { IdentityStore } from '../lan/identity.ts';
import { createStorageNews } from '../shell/storage.ts';
import { openData } from './data.ts';
import { Store } from './store.ts';

/** What the next start would find. */
const countSaved = (folder: string) =>
  openData(join(folder, 'data.json')).data.messages.chat('binh').all().length;

/** What doesn't fit isn't begun again and again, which would leave no room to any other program. */
async function outgrow(folder: string): Promise<void> {
  mock.timers.enable({ apis: ['setTimeout'] });
  let tries = 0;
  let hasFailed = false;
  const onError = () => {
    hasFailed = true;
  };
  const pieces = () => {
    tries++;
    return [Buffer.alloc(300_000)];
  };
  const file = new SavedFile({ path: join(folder, 'large'), delayMs: 0, pieces, onError });
  file.changed();
  mock.timers.tick(1);
  while (!hasFailed) await new Promise(setImmediate);
  for (let minute = 0; minute < 5; minute++) {
    mock.timers.tick(60_000);
    for (let turn = 0; turn < 100; turn++) await new Promise(setImmediate);
  }
  assert.equal(tries, 1);
  mock.timers.reset();
}

/** Another process running this file, whose data folder is a small disk. */
async function work(folder: string): Promise<void> {
  await outgrow(folder);
  const news = createStorageNews();
  const self = new IdentityStore(folder, news.watch);
  const store = new Store(folder, { watch: news.watch });
  const told: unknown[] = [];
  const toPage = { onStorageNews: ({ fault }: { fault: unknown }) => void told.push(fault) };
  news.operations({ flags: store, toPage });
  const write = (id: string) => store.addMessage(message({ id, text: 'x'.repeat(2000) }));
  write('0');
  store.flush();
  assert.deepEqual([store.isSafe, told], [true, []]);

  writeFileSync(join(folder, 'filler'), Buffer.alloc(150_000));
  let count = 1;
  while (store.isSafe) write(`${count++}`);
  assert.deepEqual(told, ['full'], 'the user hears of it at once');
  self.setName('Ánh '.repeat(20));
  assert.equal(countSaved(folder), count - 1, 'what was safe is here');

  rmSync(join(folder, 'filler'));
  await until(() => told.at(-1) === null);
  assert.ok(store.isSafe);
  assert.equal(countSaved(folder), count);
  assert.match(new IdentityStore(folder).identity.name, /^Ánh /);
  assert.deepEqual(readdirSync(folder), ['data.json', 'identity.json', 'thumbs']);
}

if (process.argv[2] === 'work') {
  console.error = () => {};
  await work(process.argv[3]!);
  process.exit();
} else
  test('a full disk takes nothing that was acknowledged, and everything is saved once there is room', {
    skip: withoutDisk,
  }, () => {
    const disk = { folder: temporaryFolder(), bytes: 200_000 };
    const own = [fileURLToPath(import.meta.url), 'work', disk.folder];
    const { status, stderr } = spawnSync(...onSmallDisk(disk, process.execPath, ...own), {
      encoding: 'utf8',
      env: { ...process.env, NODE_OPTIONS: '--enable-source-maps' },
    });
    assert.equal(status, 0, stderr);
  });
