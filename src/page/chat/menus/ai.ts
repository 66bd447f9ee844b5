import { aiState } from '../../shell/ai-readiness.ts';
import { t } from '../../ui/texts.ts';

/** What the user has to do before AI can write or translate. */
export const aiNeeded = (): string =>
  t(aiState.mode === 'builtin' ? 'settings.aiBuiltinNeedModel' : 'translate.enableHint');
