import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { shellParts } from '../../../test/kit/shell-parts.ts';
import { createLoginItem, readDeployPolicy } from './login.ts';

function machine(t: TestContext, policy?: string, entries: string[] = []) {
  const programData = mkdtempSync(join(tmpdir(), 'talvero-policy-'));
  t.after(() => rmSync(programData, { recursive: true }));
  mkdirSync(join(programData, 'Talvero'));
  if (policy) writeFileSync(join(programData, 'Talvero', 'policy.json'), policy);
  const on = new Set(entries);
  const platform = {
    loginItem: (args: string[]) => on.has(args.join()),
    setLoginItem: (args: string[], wanted: boolean) =>
      void (wanted ? on.add(args.join()) : on.delete(args.join())),
  };
  const { flags } = shellParts();
  return { programData, on, flags, login: createLoginItem({ platform, flags, programData }) };
}

test('an entry that opens the window becomes one that stays in the tray', t => {
  for (const [entries, after] of [
    [[''], ['--hidden']],
    [[], []],
    [
      ['', '--hidden'],
      ['', '--hidden'],
    ],
  ] as const) {
    const { login, on } = machine(t, undefined, [...entries]);
    login.migrate();
    assert.deepEqual([...on], after);
  }
});

test('the policy turns start at login on once, and the user keeps the last word', t => {
  const { login, on } = machine(t, '\uFEFF{"autostart": true, "other": 1}');
  login.applyPolicy();
  assert.deepEqual([...on], ['--hidden']);
  assert.equal(login.set(false), false);
  login.applyPolicy();
  assert.equal(login.loginItemOn(), false);
});

test('an entry that can’t be written stays as it is', t => {
  t.mock.method(console, 'error', () => {});
  const login = createLoginItem({
    flags: shellParts().flags,
    platform: {
      loginItem: () => false,
      setLoginItem() {
        throw new Error('read-only');
      },
    },
  });
  assert.equal(login.set(true), false);
});

test('a policy that is none asks for nothing', t => {
  for (const policy of [undefined, '{"autostart": "true"}', '{', 'null', '[]'])
    assert.deepEqual(readDeployPolicy(machine(t, policy).programData), {}, policy);
  const { login, flags } = machine(t, '{"autostart": false}');
  login.applyPolicy();
  assert.equal(login.loginItemOn(), false);
  assert.equal(flags.getFlag('policy.autostartApplied'), undefined);
});
