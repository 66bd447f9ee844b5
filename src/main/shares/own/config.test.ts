import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, realpathSync, rmdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../../../test/kit/temporary-folder.ts';
import { aclAllows, approvalState, defaultShareConfig, sanitizeShareConfig } from './config.ts';
import { createShareConfig } from './config-store.ts';

const FP = 'f'.repeat(64);

test('whatever the file holds, a sound and careful record comes of it', () => {
  const path = join(temporaryFolder(), 'Chung');
  const share = (i: number) => ({ id: `s_0000000${i.toString(16)}`, path });
  const { shares } = sanitizeShareConfig({
    shares: [
      { ...share(0), label: ' ', enabled: 0, kind: 'x' },
      { ...share(0), label: 'again' },
      null,
      { id: 's_x', path },
      { ...share(1), path: 'relative' },
      ...Array.from({ length: 12 }, (_, i) => share(i)),
    ],
  });
  assert.equal(shares.length, 10);
  assert.deepEqual(shares[0], { ...share(0), label: 'Chung', enabled: true, kind: 'folder' });

  const usual = defaultShareConfig();
  for (const odd of [null, 5, 'x', [], { enabled: 'true', approve: 0, revision: -1, limits: { mbps: 0.05 } }])
    assert.deepEqual(sanitizeShareConfig(odd), usual);
  assert.deepEqual(
    [usual.enabled, usual.approve, usual.acl.mode, usual.limits.mbps],
    [false, true, 'known', 30],
  );
  const { acl, approvals, limits } = sanitizeShareConfig({
    acl: { mode: 'devices', devices: ['an', 'an', 'b c', 5], groups: ['g:1'] },
    approvals: { an: { state: 'deny' }, binh: { state: 'maybe' }, 'a b': { state: 'allow' }, constructor: 1 },
    limits: { mbps: '5' },
  });
  assert.deepEqual(acl, { mode: 'devices', devices: ['an'], groups: ['g:1'] });
  assert.deepEqual([...approvals], [['an', { state: 'deny', ts: 0, fp: '' }]]);
  assert.equal(limits.mbps, 5);
});

test('the chosen ones are let in, and consent holds for one certificate', () => {
  const facts = {
    isKnownPeer: (id: string) => id !== 'stranger',
    groupMembers: (id: string) => (id === 'g1' ? ['an'] : null),
  };
  for (const [acl, allowed] of [
    [{ mode: 'known' }, ['an', 'binh']],
    [{ mode: 'devices', devices: ['binh'] }, ['binh']],
    [{ mode: 'groups', groups: ['g0', 'g1'] }, ['an']],
  ] as const) {
    const config = sanitizeShareConfig({ acl });
    assert.deepEqual(
      ['an', 'binh', 'stranger'].filter(id => aclAllows(config, id, facts)),
      allowed,
    );
  }
  const config = sanitizeShareConfig({
    approvals: { an: { state: 'allow', fp: FP }, binh: { state: 'deny' }, chi: { state: 'allow' } },
  });
  const states = ['an', 'binh', 'chi', 'constructor'].map(id => approvalState(config, id, FP));
  assert.deepEqual(states, ['allow', 'deny', 'none', 'none']);
  assert.equal(approvalState(config, 'an', 'another'), 'none');
});

test('every change is saved and told, and a folder is shared once', async () => {
  const home = realpathSync(temporaryFolder());
  const folder = (path: string) => {
    mkdirSync(join(home, path), { recursive: true });
    return join(home, path);
  };
  const dataDir = folder('settings/Talvero');
  let changes = 0;
  const open = () =>
    createShareConfig({ dataDir, home, extraForbidden: [folder('program')], onChange: () => changes++ });
  const config = open();
  const documents = folder('Tài liệu');
  writeFileSync(join(documents, 'a.pdf'), '');

  const added = await config.addFolder(documents, { kind: 'templates' });
  assert.deepEqual(added, {
    ok: true,
    share: { ...config.get().shares[0], label: 'Tài liệu', path: documents, kind: 'templates' },
  });
  for (const [path, error] of [
    [documents, 'exists'],
    [join(documents, 'a.pdf'), 'invalid'],
    [join(home, 'none'), 'invalid'],
    ['a\0b', 'invalid'],
    [home, 'denied'],
    [join(home, '..'), 'denied'],
    [dataDir, 'denied'],
    [folder('settings'), 'denied'],
    [folder('settings/Talvero/fm'), 'denied'],
    [folder('program/plugins'), 'denied'],
    [folder('AppData/x'), 'denied'],
  ] as const)
    assert.deepEqual(await config.addFolder(path), { ok: false, error }, path);
  const more = await Promise.all(Array.from({ length: 10 }, (_, i) => config.addFolder(folder(`more/${i}`))));
  assert.deepEqual(
    more.filter(({ ok }) => !ok),
    [{ ok: false, error: 'limit' }],
  );

  const { id } = config.get().shares[0]!;
  assert.equal(config.setFolder(id, { label: 'a'.repeat(100), enabled: false }), true);
  assert.equal(config.get().shares[0]!.label.length, 60);
  assert.equal(config.setFolder(id, { label: ' ' }), true);
  assert.equal(config.setFolder(id, { label: 'Tài liệu' }), false);
  assert.equal(config.decide('an', 'allow'), false);
  assert.equal(config.decide('an', 'allow', FP), true);
  assert.equal(config.decide('binh', 'deny'), true);
  assert.equal(config.decide('chi', 'reset'), false);
  config.set({ enabled: true });
  config.set({ enabled: true });
  const { revision } = config.get();
  assert.deepEqual([changes, revision], [15, 15]);
  assert.equal(JSON.parse(readFileSync(join(dataDir, 'share.json'), 'utf8')).approvals.an.fp, FP);
  assert.deepEqual(open().get(), config.get());
});

test('settings that another program holds at the start come a little later, and no change replaces them', t => {
  t.mock.method(console, 'error', () => {});
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const dataDir = temporaryFolder();
  const path = join(dataDir, 'share.json');
  mkdirSync(path); // as unreadable as a file that is held
  const config = createShareConfig({ dataDir, home: dataDir });
  assert.equal(config.get().enabled, false);
  t.mock.timers.tick(5_000);
  assert.throws(() => config.decide('an', 'deny'));
  rmdirSync(path);
  writeFileSync(path, '{"enabled": true, "revision": 7}');
  config.decide('an', 'deny');
  t.mock.timers.tick(5_000);
  const { enabled, revision, approvals } = JSON.parse(readFileSync(path, 'utf8'));
  assert.deepEqual([enabled, revision, approvals.an.state], [true, 8, 'deny']);
});

test('damaged settings are set aside', () => {
  const dataDir = temporaryFolder();
  const path = join(dataDir, 'share.json');
  const moved: string[] = [];
  const watch = { saved() {}, failed() {}, setAside: (from: string, to: string) => moved.push(from, to) };
  writeFileSync(path, '{"enabled": true, "appro');
  const config = createShareConfig({ dataDir, home: dataDir, watch });
  config.set({ enabled: true });
  assert.equal(moved[0], path);
  assert.equal(readFileSync(moved[1]!, 'utf8'), '{"enabled": true, "appro');
});
