import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { RemoteJob, ShareRequest } from '../../shared/bridge/shares.ts';
import { shareAnswers } from './shares.ts';
import { remoteAnswers } from './shares-remote.ts';
import { DIRECTOR, OFFICE, SECRETARY } from './shares-sample.ts';

const found = <T extends { ok: boolean }>(answer: T) => {
  assert.ok(answer.ok, JSON.stringify(answer));
  return answer as Extract<T, { ok: true }>;
};
const errorOf = (answer: object) => (answer as { error?: string }).error;

test('one visitor asks to look at the folders, and is decided about', async t => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const visits: ShareRequest[] = [];
  const share = shareAnswers({ onRequest: request => visits.push(request), onActivity() {} });
  for (const on of [true, false, true]) await share.setEnabled(on);
  t.mock.timers.tick(2500);
  assert.deepEqual([visits.length, (await share.getPending()).length], [1, 1]);
  const { approvals } = found(await share.decide('8', 'allow')).config;
  assert.deepEqual([approvals.at(-1)!.name, approvals.at(-1)!.state], [visits[0]!.name, 'allow']);
  assert.deepEqual(await share.getPending(), []);
  assert.equal(errorOf(await share.decide('9', 'reset')), 'notFound');
  await share.setEnabled(false);
  await share.setEnabled(true);
  t.mock.timers.tick(2500);
  assert.equal(visits.length, 1);
});

test('there is a folder that is missing, a limit to each setting, and a log of three days', async () => {
  const share = shareAnswers({ onRequest() {}, onActivity() {} });
  assert.equal((await share.stats()).files.s_0a1b2c3e, null);
  for (let n = 4; n <= 10; n++) found(await share.addFolder({ kind: 'folder' }));
  assert.equal(errorOf(await share.addFolder({ kind: 'folder' })), 'limit');
  for (const [mbps, error] of [
    [0.05, 'invalid'],
    [0.1, undefined],
    [1000, undefined],
    [2000, 'invalid'],
  ] as const)
    assert.equal(errorOf(await share.setLimits({ mbps })), error, String(mbps));

  const log = await share.readLog({ limit: 1000 });
  const count = (field: 'op' | 'dir' | 'result', value: string) =>
    log.filter(entry => entry[field] === value).length;
  assert.deepEqual(
    [count('op', 'GET'), count('op', 'LIST'), count('op', 'STAT'), count('dir', 'served')],
    [45, 23, 22, 68],
  );
  assert.deepEqual(
    [count('result', 'ok'), count('result', 'denied'), count('result', 'pending')],
    [74, 10, 6],
  );
  assert.deepEqual(await share.readLog({ before: log[39]!.ts, limit: 2 }), log.slice(40, 42));
});

test('colleagues answer as slowly and as moodily as real ones', async t => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const events: RemoteJob[] = [];
  const remote = remoteAnswers({ onProgress: event => events.push(event) });
  const after = async <T>(answer: T) => {
    t.mock.timers.tick(500);
    return answer;
  };
  const shares = async (peerId: string) => errorOf(await after(remote.shares(peerId)));
  assert.deepEqual(
    [await shares(DIRECTOR), await shares(DIRECTOR), await shares(DIRECTOR), await shares(SECRETARY)],
    ['pending', 'pending', undefined, 'busy'],
  );

  const list = async (folder: string, cursor?: string) =>
    found(await after(remote.list(OFFICE, 's_a0000001', folder, cursor)));
  const { entries, hidden } = await list('');
  assert.equal(hidden, 2);
  const longest = entries.find(({ name }) => name.length === 136)!.name;
  assert.equal(errorOf(await after(remote.list(OFFICE, 's_a0000001', longest))), 'notFound');
  let pages = 0;
  for (let next: string | undefined = '0'; next; pages++) {
    const page = await list('Chứng từ lớn', next);
    assert.equal(page.entries.length, 500);
    next = page.next;
  }
  assert.equal(pages, 20);

  const preview = async (name: string) =>
    after(remote.preview(OFFICE, 's_a0000001', `Hợp đồng/2026/${name}`));
  assert.deepEqual(await preview('Q2.xlsx'), { ok: false, error: 'busy', retryMs: 3000 });
  assert.equal(errorOf(await preview('HD-001 Alpha.docx')), 'changed');
  const { token } = found(await preview('Danh muc.csv'));
  assert.ok((await remote.readText(token)).ok && (await remote.closePreview(token)));
  assert.equal(errorOf(await remote.readText(token)), 'denied');

  /** Lets time pass as it does, so that whatever waits for one timer can set the next. */
  const pass = async (ms: number) => {
    for (let at = 0; at < ms; at += 50) {
      t.mock.timers.tick(50);
      await new Promise(resolve => setImmediate(resolve));
    }
  };
  const download = async (name: string) => after(remote.download(OFFICE, 's_a0000001', name));
  assert.equal(errorOf(await download('HD-002 Beta.docx')), 'noSpace');
  const { jobId } = found(await download('Ghi chu.txt'));
  assert.deepEqual(await download('Ghi chu.txt'), { ok: true, jobId, existing: true });
  await pass(5000);
  assert.equal(
    events.map(({ state }) => state).join(' '),
    `queued ${'downloading '.repeat(12)}verifying done`,
  );
  assert.equal(events.at(-1)!.file!.rootId, 'r3');

  events.length = 0;
  found(await download('Cu.doc'));
  const cancelled = found(await download('Huong dan.md')).jobId;
  assert.equal(await remote.cancel(cancelled), true);
  assert.equal(await remote.cancel(cancelled), false);
  await pass(3000);
  const failed = events.find(({ state }) => state === 'failed')!;
  assert.deepEqual([failed.error, failed.received / failed.total], ['integrity', 5 / 12]);
  assert.equal(events.filter(event => event.jobId === cancelled).at(-1)!.error, 'cancelled');
});
