import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { shellParts } from '../../../test/kit/shell-parts.ts';
import { temporaryFolder } from '../../../test/kit/temporary-folder.ts';
import { createLoginItem } from './login.ts';
import { readDeployPolicy } from './policy.ts';

function machine(policy?: string, entries: string[] = []) {
  const folder = temporaryFolder();
  mkdirSync(join(folder, 'Talvero'));
  if (policy) writeFileSync(join(folder, 'Talvero', 'policy.json'), policy);
  const on = new Set(entries);
  const platform = {
    loginItem: (args: string[]) => on.has(args.join()),
    setLoginItem: (args: string[], wanted: boolean) =>
      void (wanted ? on.add(args.join()) : on.delete(args.join())),
  };
  const { flags } = shellParts();
  const programData = [folder];
  return { programData, on, flags, login: createLoginItem({ platform, flags, programData }) };
}

test('an entry that opens the window becomes one that stays in the tray', () => {
  for (const [entries, after] of [
    [[''], ['--hidden']],
    [[], []],
    [
      ['', '--hidden'],
      ['', '--hidden'],
    ],
  ] as const) {
    const { login, on } = machine(undefined, [...entries]);
    login.migrate();
    assert.deepEqual([...on], after);
  }
});

test('the policy turns start at login on once, and the user keeps the last word', () => {
  const { login, on } = machine('\uFEFF{"autostart": true, "other": 1}');
  login.applyPolicy();
  assert.deepEqual([...on], ['--hidden']);
  assert.equal(login.set(false), false);
  login.applyPolicy();
  assert.equal(login.loginItemOn(), false);
});

test('an entry that can’t be written stays as it is, and the policy tries again', t => {
  t.mock.method(console, 'error', () => {});
  const { programData, flags, login } = machine('{"autostart": true}');
  const setLoginItem = () => {
    throw new Error('read-only');
  };
  const refused = createLoginItem({ flags, programData, platform: { loginItem: () => false, setLoginItem } });
  assert.equal(refused.set(true), false);
  refused.applyPolicy();
  login.applyPolicy();
  assert.equal(login.loginItemOn(), true);
});

test('the program can’t be pointed to a milder policy', () => {
  const [strict, mild] = ['{"cloudAi": false, "autostart": true}', '{"cloudAi": true}'];
  for (const policies of [
    [strict, mild],
    [mild, strict],
  ]) {
    const folders = policies.flatMap(policy => machine(policy).programData);
    assert.deepEqual(readDeployPolicy(folders), { cloudAi: false, autostart: true });
  }
});

test('a policy that is none asks for nothing', () => {
  for (const policy of [undefined, '{"autostart": "true"}', '{', 'null', '[]'])
    assert.deepEqual(readDeployPolicy(machine(policy).programData), {}, policy);
  const { login, flags } = machine('{"autostart": false}');
  login.applyPolicy();
  assert.equal(login.loginItemOn(), false);
  assert.equal(flags.getFlag('policy.autostartApplied'), undefined);
});
