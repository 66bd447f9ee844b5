import assert from 'node:assert/strict';
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { eventually } from '../../test/kit/eventually.ts';
import { temporaryFolder } from '../../test/kit/temporary-folder.ts';
import { createEngineProcess, createIdleEngine, ProcessEnded, performTasks } from './engine-process.ts';

type Task = { isLong?: boolean };

/** Says who it is, or is at work and hears nothing as long as its parent lives. */
const ENGINE = `const parent = Number(process.env.TALVERO_PID);
process.on('message', task => {
  while (task.isLong && process.ppid === parent);
  process.send({ value: process.pid });
});
process.on('disconnect', () => process.exit());`;
const program = join(temporaryFolder(), 'engine.cjs');
writeFileSync(program, ENGINE);

test('an engine at work ends with the program, and the next task finds a new one', async t => {
  const engine = createIdleEngine<Task, number>(program, 60_000);
  t.after(engine.dispose);
  const pid = await engine.ask({});
  assert.equal(await engine.ask({}), pid);
  const long = engine.ask({ isLong: true });
  engine.dispose();
  await assert.rejects(long, ProcessEnded);
  assert.throws(() => process.kill(pid, 0));
  assert.notEqual(await engine.ask({}), pid);
});

test('an engine that hangs is ended, and keeps nobody waiting', async t => {
  const engine = createIdleEngine<Task, number>(program, 60_000, 100);
  t.after(engine.dispose);
  await assert.rejects(engine.ask({ isLong: true }), ProcessEnded);
});

test('an engine that nobody asks for a while ends by itself', async t => {
  const engine = createIdleEngine<object, number>(program, 1);
  t.after(engine.dispose);
  const pid = await engine.ask({});
  await eventually(async () => assert.throws(() => process.kill(pid, 0)));
  assert.notEqual(await engine.ask({}), pid);
});

/** This file is also a messenger of its own, and the engine that it asks. */
const [, itself, role] = process.argv;
if (role === 'engine')
  performTasks(async ({ isLong }: Task) => {
    while (isLong);
    return process.pid;
  });
else if (role === 'messenger') {
  const { ask } = createEngineProcess<Task>(itself!, ['engine']);
  process.send!(await ask({}));
  await ask({ isLong: true });
} else
  test('an engine at work ends with a messenger that is killed', async t => {
    const messenger = fork(itself!, ['messenger']);
    t.after(() => messenger.kill('SIGKILL'));
    const [pid] = await once(messenger, 'message');
    messenger.kill('SIGKILL');
    await eventually(async () => assert.throws(() => process.kill(pid, 0)));
  });
