import assert from 'node:assert/strict';
import { test } from 'node:test';
import { askProgram, outputOf } from './programs.ts';

test('a program that says no is told from one that can’t do its work', async () => {
  const run = (script: string, ...args: string[]) =>
    askProgram(process.execPath, ['-e', script, ...args], 10_000);
  assert.equal(await run('process.stdout.write("16 GB")'), '16 GB');
  assert.equal(await run('process.stdout.write("16 GB"); process.exitCode = 1'), '');
  assert.equal(await run('process.exitCode = 2'), null);
  assert.equal(await askProgram('no-such-program', []), null);
  assert.equal(await run('', '\0'), null, 'it can’t even be started');
  assert.equal(await outputOf('no-such-program', []), '');
});
