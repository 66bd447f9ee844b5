/** What every process needs that the messenger starts with a program of its own. */
import { Worker } from 'node:worker_threads';

/** Electron is Node.js when it is told so. */
export const ownEnvironment = (): NodeJS.ProcessEnv => ({
  ...process.env,
  ELECTRON_RUN_AS_NODE: '1',
  TALVERO_PID: `${process.pid}`,
});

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
