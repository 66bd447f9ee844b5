/*
 * Answers the page's requests about models: which are there, which one writes, and getting one by
 * download or from a picked file. Kinds and ids arrive as unknown values and are checked before
 * use. Downloads are kept in one map by key and run one at a time; those and the imports both pass
 * through announce, which tells the page of success. The chosen model is held by `builtin`, and
 * ids that aren't valid fall back to it.
 */
import type {
  AiResult,
  GenCatalog,
  ModelKind,
  ModelProgress,
  ModelStatus,
} from '../../../shared/bridge/assistant.ts';
import { createTurns } from '../../../shared/turns.ts';
import type { Platform } from '../../platform/types.ts';
import type { Flags } from '../../shell/flags.ts';
import {
  type BuiltinKind,
  fitWarning,
  GEN_MODELS,
  isGenId,
  modelSpec,
  recommendGen,
} from '../builtin/catalog.ts';
import type { BuiltinAi } from '../builtin/engine.ts';
import { failed, unlessCancelled } from '../failed.ts';
import { downloadStt, importSttDir, ORVIK_STT_SIZE_MB, sttExists, sttReady } from '../speech/model-files.ts';
import { createModelFiles } from './model-files.ts';

const GGUF = { name: 'GGUF model', extensions: ['gguf'] };

const isKind = (value: unknown): value is ModelKind =>
  value === 'gen' || value === 'embed' || value === 'stt';

/** Which models there are, which of them the user has, and how they come: the page's operations about them. */
export function createModels(deps: {
  modelsDir: string;
  builtin: BuiltinAi;
  flags: Flags;
  platform: Pick<Platform, 'fetch' | 'pickFiles' | 'pickFolder'>;
  /** Loads the model that writes before the user waits for it. */
  warmUp: () => void;
  /**
   * Gets byte counts on the way and `done` on success. A failure or a cancel shows only in the
   * answer of the call itself.
   */
  onProgress: (progress: ModelProgress) => void;
  /** A model that finds by meaning has come: messages and documents can be read now. */
  onEmbedder: () => void;
  hub?: string;
}) {
  const { modelsDir, builtin, flags, platform, onProgress } = deps;
  const { fetch, pickFiles, pickFolder } = platform;
  // Taken off their object and called without it, so they must not depend on `this`.
  const { ready, check, replace } = builtin;
  const files = createModelFiles({ modelsDir, fetch, ready, check, replace, hub: deps.hub });
  /** What was asked for and hasn't come yet. One comes after the other, or all would take as long as the last. */
  const downloads = new Map<string, { abort: AbortController; result: Promise<AiResult> }>();
  // For downloads alone. Imports of GGUF files take turns in createModelFiles, so a picked file
  // needn't wait for a long download.
  const inTurn = createTurns(1);

  const validGenId = (id: unknown) => (isGenId(id) ? id : builtin.getGenId());
  // Other kinds have one model each, so the id doesn't count for them. No id in the catalog may be
  // `embed` or `stt`, or two downloads would share a key.
  const keyOf = (kind: ModelKind, genId: string) => (kind === 'gen' ? genId : kind);
  /** What the page is told beside a kind. */
  const ofKind = (kind: ModelKind, genId: string) => (kind === 'gen' ? { kind, genId } : { kind });

  /** Whether a model can be used, and else whether that is its file's fault. */
  const stateOf = (kind: BuiltinKind, genId?: string) => ({
    ready: ready(kind, genId),
    ...(builtin.isDamaged(kind, genId) && { damaged: true as const }),
  });

  /** Tells of a model that has come. */
  function announce(result: AiResult, kind: ModelKind, genId: string): AiResult {
    if (result.ok) {
      onProgress({ ...ofKind(kind, genId), done: true });
      // Also runs when the model was there already, because such a download succeeds at once.
      if (kind === 'embed') deps.onEmbedder();
    }
    return result;
  }

  async function download(kind: ModelKind, genId: string, signal: AbortSignal): Promise<AiResult> {
    // A download cancelled while it waited has been answered long ago, but its turn still comes.
    // This keeps it from starting then.
    if (signal.aborted) return failed('cancelled');
    if (kind === 'stt') return downloadStt({ modelsDir, fetch, signal, onProgress });
    return files.downloadModel(kind, genId, signal, progress =>
      onProgress({ ...ofKind(kind, genId), ...progress }),
    );
  }

  async function genCatalog(): Promise<GenCatalog> {
    const hw = await builtin.hardware();
    return {
      hw,
      selected: builtin.getGenId(),
      recommended: recommendGen(hw),
      models: GEN_MODELS.map(model => {
        const { id, label, tier, sizeMB, experimental = false } = model;
        const warning = fitWarning(model, hw);
        return { id, label, tier, sizeMB, experimental, ...stateOf('gen', id), warning };
      }),
    };
  }

  void files.sweep();
  return {
    modelStatus: (): ModelStatus[] => [
      ...(['gen', 'embed'] as const).map(kind => {
        const { sizeMB } = modelSpec(kind, builtin.getGenId());
        return { kind, sizeMB, ...stateOf(kind) };
      }),
      ...(sttExists()
        ? [{ kind: 'stt' as const, sizeMB: ORVIK_STT_SIZE_MB, ready: sttReady(modelsDir) }]
        : []),
    ],

    async downloadModel(kind: unknown, id?: unknown): Promise<AiResult> {
      if (!isKind(kind)) return failed('download');
      const genId = validGenId(id);
      const key = keyOf(kind, genId);
      const known = downloads.get(key);
      // Returned without announce: the call that began the download tells of it, so the page hears
      // `done` once.
      if (known) return known.result;
      const abort = new AbortController();
      const { signal } = abort;
      // The entry goes as soon as the answer is out, which on a cancel is before the work has
      // ended. The same model can then be asked for anew and waits its turn behind the old work.
      const result = unlessCancelled(
        signal,
        inTurn(() => download(kind, genId, signal)),
      ).finally(() => downloads.delete(key));
      // No await lies between the lookup and this line, so two calls can't both begin the same
      // download.
      downloads.set(key, { abort, result });
      return announce(await result, kind, genId);
    },
    cancelDownload(kind: unknown, id?: unknown): true {
      // The id is resolved as in downloadModel. Without one, it is the download of the model
      // chosen now that stops, if there is any.
      if (isKind(kind)) downloads.get(keyOf(kind, validGenId(id)))?.abort.abort();
      return true;
    },

    async pickModelFile(kind: unknown, id?: unknown): Promise<AiResult> {
      if (!isKind(kind)) return failed('download');
      const genId = validGenId(id);
      const [source] = kind === 'stt' ? [await pickFolder()] : await pickFiles({ filter: GGUF });
      // Covers both pickers: null from the one for folders, an empty list from the one for files.
      if (!source) return failed('cancelled');
      const result =
        kind === 'stt'
          ? await importSttDir(source, modelsDir)
          : await files.importModelFile(kind, genId, source);
      return announce(result, kind, genId);
    },

    genCatalog,
    async setGenModel(id: unknown): Promise<GenCatalog> {
      const chosen = validGenId(id);
      // For an id that isn't valid this stores the present choice again. setGenId must come before
      // genCatalog, which reads `selected` from `builtin`.
      flags.setFlag('ai.genModel', chosen);
      builtin.setGenId(chosen);
      deps.warmUp();
      return genCatalog();
    },
  };
}
