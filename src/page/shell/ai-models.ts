/** The models on this computer: which are there, which are on their way, and what went wrong with one. */
import type {
  AiResult,
  GenCatalog,
  ModelKind,
  ModelProgress,
  ModelStatus,
} from '../../shared/bridge/assistant.ts';
import { API, answerOf, quietly } from '../state.ts';
import { signal } from '../ui/signal.ts';
import { loadAiReadiness } from './ai-readiness.ts';
import { listen } from './events.ts';

/** Several models can write; those have an id. */
interface Model {
  kind: ModelKind;
  genId?: string;
}
export const keyOf = ({ kind, genId }: Model): string => (genId ? `${kind}:${genId}` : kind);

/** How far a model has come; nobody can tell that of one that is being copied. */
export type Coming = 'copied' | { received: number; total: number };

export const models = {
  status: [] as ModelStatus[],
  catalog: null as GenCatalog | null,
  coming: new Map<string, Coming>(),
  /** The keys of texts. */
  failures: new Map<string, string>(),
};
export const modelsChanged = signal();

export const followModels = () =>
  listen(API.ai.onModelProgress, (progress: ModelProgress) => {
    if (progress.done) {
      hasCome(progress);
      void loadAiReadiness();
    } else models.coming.set(keyOf(progress), progress);
    modelsChanged();
  });

/** Counts what has changed here, so that an answer from before isn't taken for the truth. */
let changes = 0;

/** Shown before the back end is asked again, which may take seconds: it looks at the computer anew each time. */
function hasCome(model: Model) {
  changes++;
  models.coming.delete(keyOf(model));
  const known =
    model.kind === 'gen'
      ? models.catalog?.models.find(({ id }) => id === model.genId)
      : models.status.find(({ kind }) => kind === model.kind);
  if (known) known.ready = true;
}

export async function loadModelStatus(): Promise<void> {
  const before = changes;
  const status = await quietly(API.ai.modelStatus());
  if (status && before === changes) models.status = status;
  modelsChanged();
}

export async function loadModels(): Promise<void> {
  const before = changes;
  const asked = quietly(API.ai.genCatalog());
  await loadModelStatus();
  const catalog = await asked;
  if (before !== changes) return loadModels();
  models.catalog = catalog ?? models.catalog;
  modelsChanged();
}

const FAILED = 'ai.err.download';

/** Downloads a model, or takes it from a file that the user chooses. Answers nothing when it is on its way already. */
export async function getModel(model: Model, how: 'download' | 'pick'): Promise<AiResult | null> {
  const { kind, genId } = model;
  const key = keyOf(model);
  if (models.coming.has(key)) return null;
  models.failures.delete(key);
  models.coming.set(key, how === 'pick' ? 'copied' : { received: 0, total: 0 });
  modelsChanged();
  const asked = how === 'pick' ? API.ai.pickModelFile(kind, genId) : API.ai.downloadModel(kind, genId);
  const result = (await quietly(asked)) ?? { ok: false, error: FAILED };
  if (!result.ok && result.error === FAILED && how === 'pick') result.error = 'ai.pickFailed';
  models.coming.delete(key);
  if (!result.ok) {
    if (result.error !== 'ai.err.cancelled') models.failures.set(key, result.error);
    modelsChanged();
    return result;
  }
  const isFirst = genId && !modelInUse()?.ready;
  hasCome(model);
  modelsChanged();
  if (isFirst) await useModel(genId);
  return result;
}

export const modelInUse = ({ catalog } = models) => catalog?.models.find(({ id }) => id === catalog.selected);

export async function cancelDownload(model: Model) {
  await API.ai.cancelDownload(model.kind, model.genId);
  models.coming.delete(keyOf(model)); // it may have begun before this page was loaded, and then nobody waits for its end
  modelsChanged();
}

/** Writes and translates with another model from now on. */
export async function useModel(id: string) {
  changes++;
  if (models.catalog) models.catalog.selected = id;
  modelsChanged();
  models.catalog = (await answerOf(API.ai.setGenModel(id))) ?? models.catalog;
  modelsChanged();
  await loadAiReadiness();
}
