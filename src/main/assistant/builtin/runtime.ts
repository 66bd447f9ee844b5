/**
 * Runs each model in a process of its own: whatever a crash or a lack of memory does to that, the messenger lives on, and
 * with its end all memory is free again.
 */
import { type ChildProcess, type ForkOptions, fork } from 'node:child_process';
import type { BuiltinKind } from './catalog.ts';
import type { Question } from './conversation.ts';

export interface RuntimeGpu {
  backend: 'cuda' | 'vulkan' | 'metal';
  names: string[];
  vramBytes: number;
}
/** What a model process is asked. It loads its model with the first question. */
export type ModelTask = { load: true } | { answer: Question } | { embed: string };
/** What it says: pieces of an answer, and in the end the whole of it or why there is none. */
export type ModelReply = { piece: string } | { value: unknown } | { error: string };
/** Sent to it when nobody needs the answer any longer. */
export const STOP = 'stop';

export interface Model {
  load(): Promise<unknown>;
  answer(question: Question, signal: AbortSignal, onPiece: (piece: string) => void): Promise<string>;
  embed(text: string, signal: AbortSignal): Promise<number[]>;
  /** Frees its memory and its file; settles when that has happened. */
  release(): Promise<void>;
}
/** Asked one thing at a time, each model rejects with the runtime's own message. */
export interface Runtime {
  open(kind: BuiltinKind, path: string): Model;
  gpu(): Promise<RuntimeGpu | null>;
  /** Rejects unless the file is a whole model that the runtime knows. */
  check(path: string): Promise<void>;
}

/** A model that is asked to stop does so after the piece of work it is at, which may take an old computer a while. */
const STOP_MS = 60_000;

/** `program` is where `worker.ts` was built. */
export function createRuntime(program: string, { threads = 0 } = {}): Runtime {
  const once = async <T>(...args: string[]) => {
    const asked = createModelProcess(program, [...args]);
    try {
      return await asked.ask<T>({ load: true });
    } finally {
      void asked.release();
    }
  };
  return {
    open(kind, path) {
      const { ask, release } = createModelProcess(program, [kind, path, `${threads}`]);
      return {
        load: () => ask({ load: true }),
        answer: (question, signal, onPiece) => ask({ answer: question }, signal, onPiece),
        embed: (text, signal) => ask({ embed: text }, signal),
        release,
      };
    },
    gpu: () => once('gpu'),
    check: path => once('check', path),
  };
}

function createModelProcess(program: string, args: string[]) {
  let child: ChildProcess | undefined;

  function start() {
    // Electron is Node.js when it is told so.
    const env = { ...process.env, ELECTRON_RUN_AS_NODE: '1' };
    const options: ForkOptions & { windowsHide: boolean } = {
      ...{ env, execArgv: [], serialization: 'advanced', windowsHide: true },
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    };
    const started = fork(program, args, options);
    const forget = () => {
      if (child === started) child = undefined;
    };
    started.on('exit', forget).on('error', forget);
    return started;
  }

  return {
    /** Starts the process unless it runs. Rejects when it ends before its answer. */
    ask<T>(task: ModelTask, signal?: AbortSignal, onPiece?: (piece: string) => void): Promise<T> {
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
          const said = reply as ModelReply;
          if ('piece' in said) onPiece?.(said.piece);
          else settle(() => ('error' in said ? reject(new Error(said.error)) : resolve(said.value as T)));
        };
        const fail = (error: Error) => settle(() => reject(error));
        const end = (code: number | null, killedBy: string | null) =>
          fail(new Error(`the model's process ended: ${code ?? killedBy}`));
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
