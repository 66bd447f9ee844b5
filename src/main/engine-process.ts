/**
 * Both ends of an engine in a process of its own: whatever a crash or a lack of memory does to that, the messenger lives on,
 * and with its end all memory is free again.
 */
import type { ChildProcess } from 'node:child_process';
import { constants, setPriority } from 'node:os';
import { createTurns } from '../shared/turns.ts';
import { guardProcess, startPart } from './programs.ts';

/** Sent to the process when nobody needs the answer any longer. */
const STOP = 'stop';
/** What it says: pieces of an answer, and in the end the whole of it or why there is none. */
type Reply = { piece: string } | { value: unknown } | { error: string };

/** An engine that is asked to stop does so after the piece of work it is at, which may take an old computer a while. */
const STOP_MS = 60_000;
const MAX_MESSAGE = 200;

/** The process came to its end before it answered. */
export class ProcessEnded extends Error {
  /** The system's code, or the signal that ended it. */
  constructor(readonly by: number | string | null) {
    super(`the engine's process ended: ${by}`);
  }
}

/** `program` is where the other end was built. It is asked one thing at a time. */
export function createEngineProcess<Task extends object>(program: string, args: string[] = []) {
  let child: ChildProcess | undefined;

  function start() {
    const started = startPart(program, args, {
      serialization: 'advanced',
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    });
    // Calls and typing go first. Once it has several threads, Linux would do this to only one of them.
    if (started.pid) setPriority(started.pid, constants.priority.PRIORITY_BELOW_NORMAL);
    const forget = () => {
      if (child === started) child = undefined;
      // What was still on its way there would hold the channel open.
      if (started.connected) started.disconnect();
    };
    started.on('exit', forget).on('error', forget);
    return started;
  }

  return {
    /** Starts the process unless it runs. Rejects when it ends before its answer. */
    ask<T>(task: Task, signal?: AbortSignal, onPiece?: (piece: string) => void): Promise<T> {
      child ??= start();
      const asked = child;
      return new Promise<T>((resolve, reject) => {
        let patience: NodeJS.Timeout | undefined;
        const stop = () => {
          asked.send(STOP, () => {});
          patience = setTimeout(() => asked.kill('SIGKILL'), STOP_MS);
        };
        const settle = (then: () => void) => {
          clearTimeout(patience);
          signal?.removeEventListener('abort', stop);
          asked.off('message', hear).off('exit', end).off('error', fail);
          then();
        };
        const hear = (reply: unknown) => {
          const said = reply as Reply;
          if ('piece' in said) onPiece?.(said.piece);
          else settle(() => ('error' in said ? reject(new Error(said.error)) : resolve(said.value as T)));
        };
        const fail = (error: Error) => settle(() => reject(error));
        const end = (code: number | null, killedBy: string | null) =>
          fail(new ProcessEnded(code ?? killedBy));
        asked.on('message', hear).on('exit', end).on('error', fail);
        asked.send(task, error => error && fail(error));
        if (signal?.aborted) stop();
        else signal?.addEventListener('abort', stop);
      });
    },

    release: () =>
      new Promise<void>(resolve => {
        const ended = child;
        child = undefined;
        if (!ended || ended.exitCode !== null || ended.signalCode !== null) return resolve();
        ended.once('exit', () => resolve()).once('error', () => resolve());
        ended.kill('SIGKILL');
      }),
  };
}

/** The engine's own end. `perform` may say pieces of its answer on the way; what it throws is told. */
export function performTasks<Task>(
  perform: (task: Task, signal: AbortSignal, say: (piece: string) => void) => Promise<unknown>,
  limits?: { mostBytes: number },
): void {
  const reply = (reply: Reply) => process.send!(reply);
  let current = new AbortController();
  guardProcess(limits);
  process.on('message', async message => {
    if (message === STOP) return current.abort();
    current = new AbortController();
    try {
      reply({ value: await perform(message as Task, current.signal, piece => reply({ piece })) });
    } catch (error) {
      reply({ error: (error instanceof Error ? error.message : String(error)).slice(0, MAX_MESSAGE) });
    }
  });
}

/** No picture and no document takes an old computer so long: the engine hangs, and all others would wait for ever. */
const HANGS_MS = 10 * 60_000;

/** An engine that is needed now and then: it answers in the order asked, and ends once nobody has asked for a while. */
export function createIdleEngine<Task extends object, Answer>(
  program: string,
  idleMs: number,
  hangsMs = HANGS_MS,
) {
  const inTurn = createTurns(1);
  const { ask, release } = createEngineProcess<Task>(program);
  const end = () => void release();
  let idle: NodeJS.Timeout | undefined;

  return {
    /** After any failure the next task finds a fresh process. So it does after this one was called off. */
    ask: (task: Task, signal?: AbortSignal): Promise<Answer> =>
      inTurn(async () => {
        signal?.throwIfAborted();
        clearTimeout(idle);
        signal?.addEventListener('abort', end);
        const patience = setTimeout(end, hangsMs);
        try {
          return await ask<Answer>(task);
        } catch (error) {
          end();
          throw error;
        } finally {
          clearTimeout(patience);
          signal?.removeEventListener('abort', end);
          idle = setTimeout(end, idleMs).unref();
        }
      }),
    /** For the end of the program: an engine at work wouldn't notice that for minutes, and would hold the program's files. */
    dispose: end,
  };
}
