import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { eventually } from '../../../test/kit/eventually.ts';
import { temporaryFolder } from '../../../test/kit/temporary-folder.ts';
import { createIdleEngine, ProcessEnded } from './engine-process.ts';

/** Says who it is, or is at work and hears nothing. */
const ENGINE = `process.on('message', task => {
  while (task.isLong);
  process.send({ value: process.pid });
});
process.on('disconnect', () => process.exit());`;
const program = join(temporaryFolder(), 'engine.cjs');
writeFileSync(program, ENGINE);

test('an engine at work ends with the program, and the next task finds a new one', async t => {
  const engine = createIdleEngine<{ isLong?: boolean }, number>(program, 60_000);
  t.after(engine.dispose);
  const pid = await engine.ask({});
  assert.equal(await engine.ask({}), pid);
  const long = engine.ask({ isLong: true });
  engine.dispose();
  await assert.rejects(long, ProcessEnded);
  assert.throws(() => process.kill(pid, 0));
  assert.notEqual(await engine.ask({}), pid);
});

test('an engine that nobody asks for a while ends by itself', async t => {
  const engine = createIdleEngine<object, number>(program, 1);
  t.after(engine.dispose);
  const pid = await engine.ask({});
  await eventually(async () => assert.throws(() => process.kill(pid, 0)));
  assert.notEqual(await engine.ask({}), pid);
});
