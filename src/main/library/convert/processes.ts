import { type ChildProcess, spawn } from 'node:child_process';
import { outputOf } from '../../programs.ts';

export interface RunOptions {
  /** The child's whole environment. */
  env: NodeJS.ProcessEnv;
  cwd: string;
  timeoutMs: number;
  /** Cancels the run. */
  signal: AbortSignal;
  /** Hears of all output while the child runs. */
  onStdout?: (text: string) => void;
}
export interface ProcessResult {
  /** -1 when the child never started; nothing when it was ended or given up. */
  code: number | null;
  stdout: string;
  timedOut: boolean;
  aborted: boolean;
}

const WIN = process.platform === 'win32';
const MAX_OUTPUT = 65_536;
/** A killed child's pipes may stay open, held by something that it has started. */
const PATIENCE_AFTER_KILL_MS = 1500;
const REGISTRY_MS = 8000;

/** Runs a program without a shell and within its time. Never rejects. */
export function runProcess(
  program: string,
  args: string[],
  { env, cwd, timeoutMs, signal, onStdout }: RunOptions,
  kill: (pid: number) => void = killTreeDefault,
): Promise<ProcessResult> {
  const result: ProcessResult = { code: null, stdout: '', timedOut: false, aborted: false };
  let child: ChildProcess;
  try {
    // Off Windows its own group lets it be ended with all that it has started.
    const options = { env, cwd, detached: !WIN, windowsHide: true };
    child = spawn(program, args, { ...options, stdio: ['ignore', 'pipe', 'ignore'] });
  } catch {
    return Promise.resolve({ ...result, code: -1 });
  }
  return new Promise(resolve => {
    let giveUp: NodeJS.Timeout | undefined;
    const end = (code: number | null) => {
      clearTimeout(limit);
      clearTimeout(giveUp);
      signal.removeEventListener('abort', cancel);
      child.stdout!.destroy();
      resolve({ ...result, code });
    };
    const stop = (why: 'timedOut' | 'aborted') => {
      result[why] = true;
      if (child.pid) kill(child.pid);
      child.kill('SIGKILL');
      giveUp ??= setTimeout(end, PATIENCE_AFTER_KILL_MS, null);
    };
    const limit = setTimeout(stop, timeoutMs, 'timedOut');
    const cancel = () => stop('aborted');
    child.on('error', () => end(-1));
    child.on('close', end);
    child.stdout!.setEncoding('utf8').on('data', (text: string) => {
      if (result.stdout.length < MAX_OUTPUT) result.stdout += text.slice(0, MAX_OUTPUT);
      try {
        onStdout?.(text);
      } catch {
        // Whoever listens can't keep the run from its end.
      }
    });
    if (signal.aborted) cancel();
    else signal.addEventListener('abort', cancel, { once: true });
  });
}

/** Ends a process with all that it has started. */
export function killTreeDefault(pid: number): void {
  // As a group, number 1 would mean every process there is.
  if (!Number.isInteger(pid) || pid <= 1) return;
  if (WIN) return void outputOf('taskkill', ['/PID', `${pid}`, '/T', '/F']);
  for (const target of [-pid, pid])
    try {
      process.kill(target, 'SIGKILL');
      return;
    } catch {
      // It leads no group, or has ended.
    }
}

/** The default value of a registry key; empty when it has none, nothing when there is no such key. */
export async function regQueryDefault(key: string): Promise<string | null> {
  const output = WIN && (await outputOf('reg', ['query', key, '/ve'], REGISTRY_MS));
  return output ? (/REG_SZ[^\S\r\n]+(\S.*)/.exec(output)?.[1]?.trim() ?? '') : null;
}
