/** The small model that finds by meaning. Without any AI it is all that the index lacks, so it can be fetched here. */
import type { ModelProgress } from '../../../shared/bridge/assistant.ts';
import { aiState, loadAiReadiness, takeAiConfig } from '../../shell/ai-readiness.ts';
import { listen } from '../../shell/events.ts';
import { API, answerOf, quietly } from '../../state.ts';
import { signal } from '../../ui/signal.ts';
import { textOf } from '../../ui/texts.ts';

/** Why the index can't be turned on, or waits, where this model would do. */
const LACKS_MODEL: readonly unknown[] = ['aiOff', 'noModel', 'cloudNoLocal'];
export const lacksModel = (pause: string | null | undefined): boolean => LACKS_MODEL.includes(pause);

export const searchModel = {
  sizeMB: 0,
  /** How far it has come. */
  coming: null as { received: number; total: number } | null,
  /** Why it hasn't. */
  error: '',
};
export const searchModelChanged = signal();

export const followSearchModel = () =>
  listen(API.ai.onModelProgress, (progress: ModelProgress) => {
    if (progress.kind !== 'embed' || progress.done) return;
    searchModel.coming = progress;
    searchModelChanged();
  });

export async function loadSearchModel() {
  const models = await quietly(API.ai.modelStatus());
  searchModel.sizeMB = models?.find(({ kind }) => kind === 'embed')?.sizeMB ?? 0;
  searchModelChanged();
}

/** Answers whether it is here and may be used: where AI was off, that on this computer is on then. */
export async function getSearchModel(): Promise<boolean> {
  Object.assign(searchModel, { coming: { received: 0, total: 0 }, error: '' });
  searchModelChanged();
  const result = await quietly(API.ai.downloadModel('embed'));
  const error = result?.ok ? '' : (result?.error ?? 'ai.err.download');
  Object.assign(searchModel, { coming: null, error: error === 'ai.err.cancelled' ? '' : textOf(error) });
  searchModelChanged();
  if (error) return false;
  await loadAiReadiness();
  if (aiState.mode !== 'off') return true;
  const config = await answerOf(API.ai.setConfig({ mode: 'builtin' }));
  if (config) takeAiConfig(config);
  return !!config;
}
export const stopSearchModel = () => void quietly(API.ai.cancelDownload('embed'));
