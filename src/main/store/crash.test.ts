/*
 * Kills a writing process during a save, several times over, and checks what a new store finds in
 * the same folder. Started with `write`, the file is that writer; otherwise it registers the test,
 * which spawns it. The writer prints its count only while the store reports itself safe, so the
 * last number printed is the least that must be found.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { fileURLToPath } from 'node:url';
import { until } from '../../../test/kit/peers.ts';
import { message, openStore } from '../../../test/kit/store.ts';
import { Store } from './store.ts';

const KILLS = 5;

/** Another process running this file: writes numbered messages without end, and tells of each that is safe. */
if (process.argv[2] === 'write') {
  const store = new Store(process.argv[3]!);
  // Continues the numbering after a kill, so that each id stays equal to its message's index.
  let next = store.getMessages('an').length;
  setInterval(() => {
    store.addMessage(message({ id: `${next}`, peerId: 'an', text: `số ${next++}` }));
    if (store.isSafe) console.log(next);
  }, 2);
} else
  test('a process killed while it saves finds all its data again, whole and in order', async t => {
    const { folder, add, store } = openStore(t);
    const path = join(folder, 'data.json');
    // A file that takes its time.
    add(...Array.from({ length: 1000 }, (_, i) => ({ id: `${i}`, peerId: 'an', text: 'x'.repeat(3000) })));
    store.flush();
    let saved = 1000;
    for (let kill = 0; kill < KILLS; kill++) {
      const writer = spawn(process.execPath, [fileURLToPath(import.meta.url), 'write', folder], {
        stdio: ['ignore', 'pipe', 'inherit'],
        env: { ...process.env, NODE_OPTIONS: '' },
      });
      let told = '';
      writer.stdout.on('data', data => {
        told += data;
      });
      await once(writer.stdout, 'data');
      const { ino } = statSync(path);
      // A changed inode shows that the file was replaced since, and the `.tmp` file that another
      // save is under way.
      await until(() => statSync(path).ino !== ino && existsSync(`${path}.tmp`));
      writer.kill('SIGKILL');
      await once(writer, 'close');
      const after = new Store(folder);
      const messages = after.getMessages('an');
      after.flush();
      const safe = Number(told.trim().split('\n').at(-1));
      // More may be found than was told, as a save can finish before its count is printed.
      assert.ok(messages.length >= safe && safe > saved, `${messages.length} of ${safe} are here`);
      assert.ok(messages.every(({ id }, i) => id === `${i}`));
      saved = messages.length;
    }
  });
