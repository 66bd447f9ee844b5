/*
 * Runs real Node programs through runProcess and looks at its result: exit code, output, and
 * whether time or a cancel ended it. Further tests cover programs that can't start, the numbers
 * that killTreeDefault refuses, and regQueryDefault off Windows.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { test } from 'node:test';
import { eventually } from '../../../../test/kit/eventually.ts';
import { killTreeDefault, regQueryDefault, runProcess } from './processes.ts';

const run = (
  script: string,
  options: { timeoutMs?: number; signal?: AbortSignal; onStdout?: (text: string) => void } = {},
) =>
  runProcess(process.execPath, ['-e', script], {
    env: process.env,
    cwd: tmpdir(),
    timeoutMs: 20_000,
    signal: new AbortController().signal,
    ...options,
  });

test('a run tells how its program ended and what it said', async () => {
  const heard: string[] = [];
  // Three bytes hold "đ" and only the first half of "ư". The decoder has to keep that half until
  // the rest comes 100 ms later, or the letter would be broken.
  const cut = `const text = Buffer.from('được\\n'); process.stdout.write(text.subarray(0, 3)); setTimeout(() => { process.stdout.write(text.subarray(3)); process.exitCode = 3; }, 100)`;
  const ended = await run(cut, { onStdout: text => heard.push(text) });
  assert.deepEqual(ended, { code: 3, stdout: 'được\n', timedOut: false, aborted: false });
  assert.equal(heard.join(''), 'được\n');

  let length = 0;
  const long = await run(`process.stdout.write('x'.repeat(3_000_000))`, {
    onStdout: text => (length += text.length),
  });
  assert.equal(length, 3_000_000);
  // onStdout hears everything, but stdout takes at most 65,536 characters of a piece, and only
  // while it is shorter than that, so it ends below 131,072.
  assert.ok(long.stdout.length < 200_000);
});

test('a program that cannot start is no failure of the caller', async () => {
  // A missing program is reported by an error event, a name with a zero byte by spawn throwing at
  // once; both have to end as -1.
  for (const program of ['/no/such/program', 'a\0b'])
    assert.deepEqual(
      await runProcess(program, [], {
        env: {},
        cwd: tmpdir(),
        timeoutMs: 1000,
        signal: new AbortController().signal,
      }),
      { code: -1, stdout: '', timedOut: false, aborted: false },
    );
});

/** A process that has ended may stay in the list until somebody asks for its end. Wine can't end one with another. */
function isRunning(pid: number): boolean {
  if (process.platform === 'win32') return false;
  try {
    return !readFileSync(`/proc/${pid}/stat`, 'utf8').includes(') Z ');
  } catch {
    return false;
  }
}

test('a run ends in time, with everything that its program has started', async () => {
  // Its own child holds the output open.
  const script = `const child = require('child_process').spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'], { stdio: 'inherit' }); console.log(child.pid); setInterval(() => {}, 1000)`;
  let pid = 0;
  const cancel = new AbortController();
  const onStdout = (text: string) => {
    pid = Number(text);
    cancel.abort();
  };
  // Just one flag may be set: the cancelled run still has its 20 seconds, and the timed one gets a
  // signal that nobody aborts.
  for (const options of [{ signal: cancel.signal }, { timeoutMs: 1000 }]) {
    const ended = await run(script, { onStdout, ...options });
    assert.deepEqual([ended.aborted, ended.timedOut], 'signal' in options ? [true, false] : [false, true]);
    await eventually(() => assert.ok(pid > 0 && !isRunning(pid)));
  }
  // A signal aborted beforehand sends no further event, so runProcess has to look at its state
  // itself.
  assert.ok((await run(script, { signal: AbortSignal.abort() })).aborted);
});

test('only a process is ended, never a number that stands for many', () => {
  const { kill } = process;
  const asked: number[] = [];
  process.kill = pid => {
    asked.push(pid);
    return true;
  };
  try {
    // killTreeDefault signals the negated number first: 1 would become -1, every process, and 0
    // would mean the caller's own group.
    for (const pid of [0, -5, 1.5, 1, Number.NaN]) killTreeDefault(pid);
  } finally {
    process.kill = kill;
  }
  assert.deepEqual(asked, []);
});

test('off Windows there is no registry', { skip: process.platform === 'win32' }, async () => {
  assert.equal(await regQueryDefault('HKCR\\Word.Application\\CurVer'), null);
});
