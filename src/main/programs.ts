/** Starts other programs: parts of the messenger that run in a process of their own, and what the system has. */
import { type ChildProcess, execFile, type ForkOptions, fork } from 'node:child_process';
import { Worker } from 'node:worker_threads';

/** For a part of the messenger. Electron is Node.js when it is told so. */
export const ownEnvironment = (): NodeJS.ProcessEnv => ({
  ...process.env,
  ELECTRON_RUN_AS_NODE: '1',
  TALVERO_PID: `${process.pid}`,
});

/** Starts such a part, with a channel to it. `program` is where it was built. */
export function startPart(program: string, args: string[], options?: ForkOptions): ChildProcess {
  const hidden = { windowsHide: true };
  return fork(program, args, { ...options, ...hidden, env: ownEnvironment(), execArgv: [] });
}

const GUARD = `const { workerData } = require('node:worker_threads');
setInterval(() => {
  if (process.ppid !== Number(process.env.TALVERO_PID) || process.memoryUsage.rss() > workerData.mostBytes)
    process.kill(process.pid, 'SIGKILL');
}, 100)`;

/**
 * Ends this process when the messenger is gone or the memory is full. Its main thread may be at work for minutes without
 * hearing of anything. On Windows the parent's id stays, but the system itself ends a process with its parent.
 */
export const guardProcess = ({ mostBytes = Infinity } = {}): Worker =>
  new Worker(GUARD, { eval: true, workerData: { mostBytes } });

/**
 * What a program of the system says: an empty text when it ends with a plain "no", as one that finds nothing does. Null
 * when it couldn't do its work: it is missing, forbidden, fails or takes too long.
 */
export const askProgram = (
  program: string,
  args: string[],
  timeout = 0,
  env = process.env,
): Promise<string | null> =>
  new Promise<string | null>(resolve => {
    execFile(program, args, { timeout, env, windowsHide: true }, (error, output) => {
      if (error) resolve(error.code === 1 ? '' : null);
      else resolve(output);
    });
  }).catch(() => null); // what the system doesn't let begin, such as by an office's rules, fails at once

/** The same, but an empty text also when the program couldn't do its work. */
export const outputOf = async (...asked: Parameters<typeof askProgram>): Promise<string> =>
  (await askProgram(...asked)) ?? '';
