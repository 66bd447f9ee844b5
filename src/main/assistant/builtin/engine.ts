import { join } from 'node:path';
import type { AiChatRequest, AiText, AiVectors, HardwareInfo } from '../../../shared/bridge/assistant.ts';
import { createTurns } from '../../../shared/turns.ts';
import { ProcessEnded } from '../../engine-process.ts';
import { within } from '../../patience.ts';
import { failed, unlessCancelled } from '../failed.ts';
import { modelExists } from '../models/model-files.ts';
import { type BuiltinKind, DEFAULT_GEN_ID, genSpec, modelSpec } from './catalog.ts';
import { questionOf, withoutThoughts } from './conversation.ts';
import { describeHardware } from './hardware.ts';
import { type Model, NoModel, type Runtime } from './runtime.ts';

export interface AiCallOptions {
  signal?: AbortSignal;
  timeoutMs?: number;
}
export interface AiChatOptions extends AiChatRequest, AiCallOptions {
  /** Gets each piece of the answer while the built-in model writes it; no server sends pieces. */
  onToken?: (piece: string) => void;
}

/** The models on this computer: one writes, the other finds by meaning. No call throws. */
export interface BuiltinAi {
  getGenId(): string;
  /** An id that the catalog lacks chooses the default model. */
  setGenId(id: string): void;
  /** The model's file is there, and nothing speaks against it. `genId` names another model that writes. */
  ready(kind: BuiltinKind, genId?: string): boolean;
  /** It turned out to be damaged when the model was needed. */
  isDamaged(kind: BuiltinKind, genId?: string): boolean;
  chat(options: AiChatOptions): Promise<AiText>;
  embed(texts: unknown[], options?: AiCallOptions): Promise<AiVectors>;
  /** Loads the writing model ahead of its first use; settles when that is done or has failed. */
  warmup(): Promise<void>;
  /** Frees the memory of both models, unless one is at work: then that happens later, by itself. */
  dispose(): void;
  /** For the end of the program: ends whatever runs. */
  stop(): void;
  hardware(): Promise<HardwareInfo>;
  /** Rejects unless the file is a whole model of this kind. */
  check: Runtime['check'];
  /** Puts a new file in place of a model's while nothing reads it; Windows replaces no file that is in use. */
  replace(path: string, put: () => Promise<void>): Promise<void>;
}

const IDLE_MS = 30 * 60_000;
/** Wider than for a server: a small computer writes slowly. */
const DEFAULT_TIMEOUT = 120_000;

const KINDS: BuiltinKind[] = ['gen', 'embed'];

export function createBuiltinAi({ modelsDir, runtime }: { modelsDir: string; runtime: Runtime }): BuiltinAi {
  const loaded: { [K in BuiltinKind]?: { path: string; model: Model } } = {};
  /** A translation doesn't wait until documents are read: both models run at the same time. */
  const turns = { gen: createTurns(1), embed: createTurns(1) };
  /** Of single texts: a search comes between those of a document that is being read for minutes. */
  const textInTurn = createTurns(1);
  let genId = DEFAULT_GEN_ID;
  /** Each rests on its own: messages are embedded all day, while hours pass between two questions. */
  const atWork = { gen: 0, embed: 0 };
  const idle: { [K in BuiltinKind]?: NodeJS.Timeout } = {};
  const isBusy = () => KINDS.some(kind => atWork[kind]);
  let hardware: Promise<HardwareInfo> | undefined;

  /** The files of models that have failed, and whether they are to blame; until others take their places. */
  const suspects = new Map<string, boolean>();

  const modelPath = (kind: BuiltinKind, id = genId) => join(modelsDir, modelSpec(kind, id).file);
  const isDamaged = (kind: BuiltinKind, id?: string) => suspects.get(modelPath(kind, id)) === true;
  const ready = (kind: BuiltinKind, id = genId) => modelExists(kind, modelsDir, id) && !isDamaged(kind, id);

  async function suspect(kind: BuiltinKind, error: unknown): Promise<void> {
    const path = modelPath(kind);
    // The end of a process, such as that of the whole program, says nothing of the file.
    if (suspects.has(path) || error instanceof ProcessEnded) return;
    suspects.set(path, false);
    const isToBlame = await runtime.check(path, kind).then(
      () => false,
      error => error instanceof NoModel,
    );
    suspects.set(path, isToBlame);
  }

  const missing = (kind: BuiltinKind) => failed(isDamaged(kind) ? 'modelDamaged' : 'modelMissing');
  async function failure(kind: BuiltinKind, error: unknown, ending: AbortSignal, signal?: AbortSignal) {
    if (signal?.aborted) return failed('cancelled');
    if (!ending.aborted) await suspect(kind, error);
    return failed(isDamaged(kind) ? 'modelDamaged' : 'builtinFail');
  }

  async function run<T>(kind: BuiltinKind, task: () => Promise<T>): Promise<T> {
    atWork[kind]++;
    clearTimeout(idle[kind]);
    try {
      return await task();
    } finally {
      if (!--atWork[kind]) idle[kind] = setTimeout(release, IDLE_MS, kind).unref();
    }
  }
  const runOn = <T>(kind: BuiltinKind, task: () => Promise<T>) => turns[kind](() => run(kind, task));

  async function release(kind: BuiltinKind) {
    clearTimeout(idle[kind]);
    const known = loaded[kind];
    loaded[kind] = undefined;
    await known?.model.release();
  }
  /** It is loaded with the first thing that it is asked. */
  async function ensure(kind: BuiltinKind): Promise<Model> {
    const path = modelPath(kind);
    // Another one was chosen while the loaded one was at work.
    if (loaded[kind] && loaded[kind].path !== path) await release(kind);
    loaded[kind] ??= { path, model: runtime.open(kind, path) };
    return loaded[kind].model;
  }

  return {
    getGenId: () => genId,
    setGenId(id) {
      const chosen = genSpec(id).id;
      if (chosen === genId) return;
      genId = chosen;
      if (!atWork.gen) void release('gen');
    },
    ready,
    isDamaged,

    async chat({ signal, timeoutMs = DEFAULT_TIMEOUT, onToken, ...request }) {
      if (!ready('gen')) return missing('gen');
      return unlessCancelled(
        signal,
        runOn('gen', async () => {
          const ending = within(timeoutMs, signal);
          try {
            ending.throwIfAborted();
            const question = questionOf(request);
            if (!question) return failed('builtinFail');
            const model = await ensure('gen');
            const { text, isCut } = await model.answer(question, ending, piece => {
              try {
                if (!signal?.aborted) onToken?.(piece);
              } catch {
                // Whoever listens gets the whole answer all the same.
              }
            });
            return { ok: true, text: withoutThoughts(text), ...(isCut && { isCut }) };
          } catch (error) {
            console.error('[builtin-ai] chat lỗi:', error instanceof Error ? error.message : error);
            return failure('gen', error, ending, signal);
          }
        }),
      );
    },

    async embed(texts, { signal, timeoutMs = DEFAULT_TIMEOUT } = {}) {
      if (!ready('embed')) return missing('embed');
      if (!texts.length) return { ok: true, vectors: [] };
      const isSearch = texts.length === 1;
      async function embedAll() {
        const ending = within(timeoutMs, signal);
        const embedOne = async (text: unknown) => {
          ending.throwIfAborted();
          return (await ensure('embed')).embed(String(text) || ' ', ending);
        };
        const vectors: number[][] = [];
        try {
          for (const text of texts) vectors.push(await textInTurn(() => embedOne(text), isSearch));
          return { ok: true as const, vectors };
        } catch (error) {
          console.error('[builtin-ai] embed lỗi');
          return failure('embed', error, ending, signal);
        }
      }
      return unlessCancelled(signal, isSearch ? run('embed', embedAll) : runOn('embed', embedAll));
    },

    async warmup() {
      if (!ready('gen')) return;
      // Questions wait for their turn behind it, and a driver may hang for ever.
      const load = async () => (await ensure('gen')).load(within(DEFAULT_TIMEOUT));
      await runOn('gen', load).catch(error => suspect('gen', error)); // Of all else the first question will tell.
    },
    dispose() {
      if (!isBusy()) for (const kind of KINDS) void release(kind);
    },
    stop() {
      for (const kind of KINDS) void release(kind);
    },

    hardware() {
      // It stays the same as long as the program runs, and takes seconds to find out. A card whose driver fails is none.
      hardware ??= runtime
        .gpu()
        .catch(() => null)
        .then(gpu => describeHardware(gpu));
      return hardware;
    },

    check: runtime.check,
    async replace(path, put) {
      const kind = KINDS.find(kind => modelPath(kind) === path);
      const putInPlace = async () => {
        if (kind) await release(kind);
        await put();
        suspects.delete(path);
      };
      if (!kind) return putInPlace();
      await runOn(kind, kind === 'embed' ? () => textInTurn(putInPlace) : putInPlace);
    },
  };
}
