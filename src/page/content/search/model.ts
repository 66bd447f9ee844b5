/** The small model that finds by meaning. Without any AI it is all that the index lacks, so it can be fetched here. */
import { getModel } from '../../shell/ai-models.ts';
import { aiState, loadAiReadiness, takeAiConfig } from '../../shell/ai-readiness.ts';
import { API, answerOf } from '../../state.ts';

/** Why the index can't be turned on, or waits, where this model would do. */
const LACKS_MODEL: readonly unknown[] = ['aiOff', 'noModel', 'cloudNoLocal'];
export const lacksModel = (pause: string | null | undefined): boolean => LACKS_MODEL.includes(pause);

/** Answers whether it is here and may be used: where AI was off, that on this computer is on then. */
export async function getSearchModel(): Promise<boolean> {
  const result = await getModel({ kind: 'embed' }, 'download');
  if (!result?.ok) return false;
  await loadAiReadiness();
  if (aiState.mode !== 'off') return true;
  const config = await answerOf(API.ai.setConfig({ mode: 'builtin' }));
  if (config) takeAiConfig(config);
  return !!config;
}
