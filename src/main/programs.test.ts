import assert from 'node:assert/strict';
import { test } from 'node:test';
import { outputOf } from './programs.ts';

test('whatever keeps a program of the system from answering, it says nothing', async () => {
  const run = (script: string, ...args: string[]) =>
    outputOf(process.execPath, ['-e', script, ...args], 10_000);
  assert.equal(await run('process.stdout.write("16 GB")'), '16 GB');
  assert.equal(await run('process.stdout.write("16 GB"); process.exitCode = 1'), '');
  assert.equal(await outputOf('no-such-program', []), '');
  assert.equal(await run('', 'x'.repeat(4_000_000)), '', 'the system refuses to start it');
});
