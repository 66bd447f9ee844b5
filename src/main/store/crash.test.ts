import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { message, openStore } from '../../../test/kit/store.ts';
import { Store } from './store.ts';

const WRITERS = 4;
const KILLS = 4;

/** Another process running this file: writes numbered messages without end. */
if (process.argv[2] === 'write') {
  const store = new Store(process.argv[3]!);
  let next = store.getMessages('an').length;
  setInterval(() => {
    store.addMessage(message({ id: `${next}`, peerId: 'an', text: `số ${next++}` }));
  }, 2);
  console.log('writing');
} else
  test('a process killed at any moment finds its data again, whole and in order', async t => {
    const size = (folder: string) =>
      existsSync(join(folder, 'data.json'))
        ? JSON.parse(readFileSync(join(folder, 'data.json'), 'utf8')).messages.an.length
        : 0;

    async function killAgainAndAgain(): Promise<void> {
      const { folder, add, store } = openStore(t);
      // A file that takes its time, so that many kills hit a write.
      add(...Array.from({ length: 1000 }, (_, i) => ({ id: `${i}`, peerId: 'an', text: 'x'.repeat(3000) })));
      store.flush();
      for (let kill = 0; kill < KILLS; kill++) {
        const writer = spawn(process.execPath, [fileURLToPath(import.meta.url), 'write', folder], {
          stdio: ['ignore', 'pipe', 'inherit'],
          env: { ...process.env, NODE_OPTIONS: '' },
        });
        await once(writer.stdout, 'data');
        await pause(250 + Math.random() * 200);
        const savedBefore = size(folder);
        writer.kill('SIGKILL');
        await once(writer, 'exit');
        const messages = new Store(folder).getMessages('an');
        assert.ok(messages.length >= savedBefore && savedBefore >= 1000);
        assert.ok(messages.every(({ id }, i) => id === `${i}`));
      }
      assert.ok(size(folder) > 1000, 'something was saved');
    }
    await Promise.all(Array.from({ length: WRITERS }, killAgainAndAgain));
  });
