import assert from 'node:assert/strict';
import { mkdirSync, realpathSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { openStore } from '../../../../test/kit/store.ts';
import { temporaryFolder } from '../../../../test/kit/temporary-folder.ts';
import { fpShort } from '../../../shared/people.ts';
import { createShareLog } from '../log.ts';
import { createShareConfig } from './config-store.ts';
import { shareOperations } from './operations.ts';

const FP = 'f'.repeat(64);

function settings(t: TestContext) {
  const { store, folder: dataDir } = openStore(t);
  const home = realpathSync(temporaryFolder());
  const picks: (string | null)[] = [];
  const closed: unknown[] = [];
  const log = createShareLog({ dataDir });
  t.after(log.close);
  const share = shareOperations({
    store,
    log,
    config: createShareConfig({ dataDir, home }),
    server: {
      getPending: () => [],
      decided: () => {},
      disconnect: id => closed.push(id),
      stats: () => ({ preAuth: 0, preAuthNormal: 0, banned: 0, gets: 1, active: 2 }),
    },
    names: { peerName: id => id.toUpperCase() },
    chatFiles: async () => [join(home, 'Chung', 'Talvero')],
    platform: { pickFolder: async () => picks.shift() ?? null },
  });
  const folder = (name: string) => {
    mkdirSync(join(home, name), { recursive: true });
    return join(home, name);
  };
  return { store, share, picks, closed, log, folder };
}

test('what the page sends is taken only as it must be', async t => {
  const { share, store, picks, folder, closed } = settings(t);
  const invalid = { ok: false, error: 'invalid' };
  const before = share.get();
  for (const answer of [
    share.setEnabled('true'),
    share.setApprove(0),
    share.setLimits({ mbps: 0.05 }),
    share.setLimits({ mbps: 1_001 }),
    share.setLimits(null),
    share.setAcl({ mode: 'all' }),
    share.removeFolder('s_1'),
    share.setFolder('s_00000001', { label: 'a'.repeat(201) }),
    share.setFolder('s_00000001', undefined),
    share.decide('a b', 'deny'),
    share.decide('an', 'maybe'),
    share.revoke('a b'),
  ])
    assert.deepEqual(await answer, invalid);
  assert.deepEqual(await share.removeFolder('s_00000001'), { ok: false, error: 'notFound' });
  assert.deepEqual(await share.decide('an', 'reset'), { ok: false, error: 'notFound' });
  assert.deepEqual(await share.decide('an', 'allow'), { ok: false, error: 'untrusted' });
  assert.deepEqual(await share.addFolder({ kind: 'folder' }), { ok: false, error: 'cancelled' });
  assert.deepEqual(share.get(), before);
  assert.deepEqual(
    [await share.revoke(null), await share.revoke('an')],
    [1, 2].map(n => ({ ok: true, closed: n })),
  );
  assert.deepEqual(closed, [undefined, 'an']);

  picks.push(folder('Hợp đồng'));
  const added = await share.addFolder({ kind: 'folder', label: 'a'.repeat(201) });
  assert.equal(added.ok && added.share.label, 'Hợp đồng');

  store.setFingerprint('an', FP);
  // An's certificate was another one when the user compared the codes.
  assert.deepEqual(await share.decide('an', 'allow', fpShort('e'.repeat(64))), {
    ok: false,
    error: 'keyChanged',
  });
  assert.equal((await share.decide('an', 'allow', fpShort(FP))).ok, true);
  const chosen = await share.setAcl({ mode: 'devices', devices: ['an', 'stranger'], groups: ['none'] });
  assert.deepEqual(chosen.ok && chosen.config.acl, { mode: 'devices', devices: ['an'], groups: [] });
  const approval = () => (share.get() as typeof before & { approvals: object[] }).approvals[0];
  const { ts, ...shown } = approval() as { ts: number };
  assert.deepEqual(shown, { deviceId: 'an', state: 'allow', name: 'AN', fpShort: fpShort(FP), stale: false });
  store.deleteFingerprint('an');
  assert.equal((approval() as { stale?: boolean }).stale, true);
});

test('the figures count what colleagues find, and who came today', async t => {
  const { share, picks, folder, log } = settings(t);
  const path = folder('Chung');
  const write = (name: string) => writeFileSync(join(path, name), '');
  folder('Chung/2026/Q1');
  folder('Chung/.git');
  folder('Chung/Talvero/Bình');
  const hidden = ['a.exe', '~$a.docx', '.git/d.txt', 'Talvero/Bình/e.pdf'];
  for (const name of ['a.pdf', '2026/b.docx', '2026/Q1/c.txt', ...hidden]) write(name);
  picks.push(path, folder('Mẫu'));
  const added = [await share.addFolder({ kind: 'folder' }), await share.addFolder({ kind: 'templates' })];
  const [chung, templates] = added.map(each => (each.ok ? each.share.id : ''));
  renameSync(folder('Mẫu'), join(path, '..', 'Mẫu cũ'));

  const event = { ts: Date.now(), dir: 'served', deviceId: 'an', op: 'GET', result: 'ok' } as const;
  log.add(event);
  log.add({ ...event, op: 'STAT' });
  log.add({ ...event, deviceId: 'binh', result: 'aborted' });
  log.add({ ...event, dir: 'fetched', deviceId: 'chi' });
  log.add({ ...event, ts: event.ts - 86_400_000, deviceId: 'dung' });
  const stats = await share.stats();
  assert.deepEqual(stats, {
    files: { [chung!]: { count: 3, truncated: false }, [templates!]: null },
    today: { devices: 1, downloads: 1 },
    gets: 1,
    active: 2,
  });

  // Counted again only after a while, or when something was changed.
  write('new.pdf');
  assert.equal((await share.stats()).files[chung!]!.count, 3);
  await share.setLimits({ mbps: 5 });
  assert.equal((await share.stats()).files[chung!]!.count, 4);
});
