import { createEngineProcess, ProcessEnded } from '../../engine-process.ts';
import type { BuiltinKind } from './catalog.ts';
import type { Question } from './conversation.ts';

export interface RuntimeGpu {
  backend: 'cuda' | 'vulkan' | 'metal';
  names: string[];
  vramBytes: number;
}
/** What a model process is asked. It loads its model with the first question. */
export type ModelTask = { load: true } | { answer: Question } | { embed: string };
export interface ModelAnswer {
  text: string;
  /** The model had more to say than it may. */
  isCut: boolean;
}

export interface Model {
  load(signal?: AbortSignal): Promise<unknown>;
  answer(question: Question, signal: AbortSignal, onPiece: (piece: string) => void): Promise<ModelAnswer>;
  embed(text: string, signal: AbortSignal): Promise<number[]>;
  /** Frees its memory and its file; settles when that has happened. */
  release(): Promise<void>;
}
export class NoModel extends Error {}

/** Asked one thing at a time, each model rejects with the runtime's own message. */
export interface Runtime {
  open(kind: BuiltinKind, path: string): Model;
  gpu(): Promise<RuntimeGpu | null>;
  /** Rejects unless the file is a whole model of this kind that the runtime knows; with `NoModel` if the file is to blame. */
  check(path: string, kind: BuiltinKind): Promise<void>;
}

/** Each model has a process of its own. `program` is where `worker.ts` was built. */
export function createRuntime(program: string, { threads = 0 } = {}): Runtime {
  /** The driver of an old graphics card may crash with any model. From then on the processor does its work. */
  let mayUseCard = true;

  const once = async <T>(...args: string[]) => {
    const engine = createEngineProcess<ModelTask>(program, args);
    try {
      return await engine.ask<T>({ load: true });
    } finally {
      await engine.release(); // It holds the file, which Windows then doesn't let us rename.
    }
  };
  return {
    open(kind, path) {
      let usesCard = mayUseCard;
      const create = () =>
        createEngineProcess<ModelTask>(program, [kind, path, `${threads}`, usesCard ? 'card' : 'processor']);
      let engine = create();

      async function ask<T>(task: ModelTask, signal?: AbortSignal, onPiece?: (piece: string) => void) {
        let hasBegun = false;
        const hear = (piece: string) => {
          hasBegun = true;
          onPiece?.(piece);
        };
        try {
          return await engine.ask<T>(task, signal, hear);
        } catch (error) {
          // We end processes by this signal, and so does a system without memory.
          const hasCrashed = error instanceof ProcessEnded && error.by !== 'SIGKILL';
          if (!hasCrashed || !usesCard) throw error;
          usesCard = mayUseCard = false;
          engine = create();
          if (hasBegun || signal?.aborted) throw error;
          return engine.ask<T>(task, signal, onPiece);
        }
      }
      return {
        load: signal => ask({ load: true }, signal),
        answer: (question, signal, onPiece) => ask({ answer: question }, signal, onPiece),
        embed: (text, signal) => ask({ embed: text }, signal),
        release: () => engine.release(),
      };
    },
    gpu: () => once('gpu'),
    async check(path, kind) {
      const found = await once<BuiltinKind | null>('check', path, '', 'processor');
      if (found !== kind) throw new NoModel(found ? 'a model for something else' : 'no whole model');
    },
  };
}
