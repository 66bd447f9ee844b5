import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { mock, test } from 'node:test';
import { eventually } from '../../../../test/kit/eventually.ts';
import { temporaryFolder } from '../../../../test/kit/temporary-folder.ts';
import { UNWATCHED } from './watch.ts';
import { watchRemote } from './watch-remote.ts';

test('a server is watched by a process of its own, which may hang', async t => {
  const root = temporaryFolder();
  const told: (string | undefined)[] = [];
  const watching = { onChange: (path?: string) => told.push(path), onFailure: () => told.push('failure') };
  const worker = join(process.env.TALVERO_BUILD!, 'main/watch-worker.js');
  const watch = await watchRemote(worker, root, watching);
  t.after(watch.stop);
  assert.notEqual(watch, UNWATCHED);
  writeFileSync(join(root, 'a.txt'), '');
  await eventually(() => assert.ok(told.includes(join(root, 'a.txt'))));

  const hanging = join(root, 'hanging.mjs');
  writeFileSync(hanging, 'setInterval(() => {}, 1000)');
  const wait = globalThis.setTimeout;
  mock.method(globalThis, 'setTimeout', (work: () => void, ms = 0) => wait(work, ms / 50));
  assert.equal(await watchRemote(hanging, root, watching), UNWATCHED);
  assert.ok(!told.includes('failure'));
});
