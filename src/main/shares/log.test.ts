import assert from 'node:assert/strict';
import { appendFileSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../../test/kit/temporary-folder.ts';
import type { ShareLogEntry } from '../../shared/bridge/shares.ts';
import { createShareLog } from './log.ts';

const START = 1_700_000_000_000;

function openLog(options: { maxBytes?: number } = {}) {
  const dataDir = temporaryFolder();
  const clock = { now: START };
  const log = createShareLog({ dataDir, now: () => clock.now, ...options });
  /** An event so many seconds after the start. */
  const add = (seconds: number, fields: Partial<ShareLogEntry>) => {
    clock.now = START + seconds * 1_000;
    log.add({ ts: clock.now, dir: 'served', deviceId: 'binh', op: 'GET', result: 'ok', ...fields });
  };
  const lines = (name = 'share-log.jsonl') =>
    readFileSync(join(dataDir, name), 'utf8').split('\n').slice(0, -1);
  return { dataDir, clock, log, add, lines };
}
const brief = (entries: ShareLogEntry[]) =>
  entries.map(({ ts, op, count }) => [(ts - START) / 1_000, op, count]);

test('looking through one folder again and again is one entry, and so is waiting to be let in', async () => {
  const { log, add, lines, clock } = openLog();
  const look = { op: 'LIST', share: 's', path: 'a' };
  for (const second of [0, 1, 2]) add(second, look);
  add(3, { ...look, path: 'b' });
  add(4, { ...look, result: 'denied' });
  for (const second of [5, 6]) add(second, { deviceId: null, ip: '10.0.0.9', op: '?', result: 'denied' });
  await log.flush();
  assert.equal(lines().length, 1);
  add(61, look);
  await log.flush();
  assert.deepEqual(
    lines().map(line => JSON.parse(line).count),
    [undefined, 3],
  );
  // The clock was set back by a day.
  clock.now -= 86_400_000;
  await log.flush();
  assert.equal(lines().length, 5);
  assert.deepEqual(brief(await log.read()), [
    [61, 'LIST', 1],
    [5, '?', 2],
    [4, 'LIST', undefined],
    [3, 'LIST', 1],
    [0, 'LIST', 3],
  ]);

  await log.clear();
  for (const second of [0, 6, 12]) add(second, { op: 'SHARES', result: 'pending' });
  assert.deepEqual(brief(await log.read()), [[0, 'SHARES', 3]]);
});

test('pages follow each other without a gap, whenever an entry was written', async () => {
  const { log, add } = openLog();
  add(0, { op: 'LIST' });
  for (const second of [10, 20, 30]) add(second, {});
  await log.flush();
  add(61, {});
  await log.flush();
  add(70, {});
  const first = await log.read({ limit: 2 });
  assert.deepEqual(
    brief(first).map(([second]) => second),
    [70, 61],
  );
  const second = await log.read({ before: first[1]!.ts, limit: 3 });
  assert.deepEqual(
    brief(second).map(([second]) => second),
    [30, 20, 10],
  );
  assert.deepEqual(brief(await log.read({ before: second[2]!.ts })), [[0, 'LIST', 1]]);
  assert.deepEqual(brief(await log.read({ limit: 1, op: 'LIST' })), [[0, 'LIST', 1]]);
});

test('the log stays small, outlives damage, and can be emptied', async () => {
  const { log, add, lines, dataDir } = openLog({ maxBytes: 500 });
  for (let i = 0; i < 40; i++) {
    add(i, { path: 'x'.repeat(100) });
    await log.flush();
  }
  assert.deepEqual(readdirSync(dataDir).sort(), [
    'share-log.1.jsonl',
    'share-log.2.jsonl',
    'share-log.jsonl',
  ]);
  assert.ok(lines('share-log.2.jsonl').length < 5);
  appendFileSync(join(dataDir, 'share-log.jsonl'), '{"ts":1\nnull\n');
  add(50, {});
  log.close();
  assert.equal(JSON.parse(lines().at(-1)!).ts, START + 50_000);
  add(51, {}); // of a connection that ended with the program
  assert.equal(JSON.parse(lines().at(-1)!).ts, START + 51_000);
  const found = brief(await log.read({ limit: 5_000 }));
  assert.deepEqual(
    found.slice(0, 3).map(([second]) => second),
    [51, 50, 39],
  );
  assert.ok(found.length < 20);

  add(60, { op: 'LIST' });
  await log.clear();
  assert.deepEqual([await log.read(), readdirSync(dataDir)], [[], []]);
});
