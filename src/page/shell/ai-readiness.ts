/** Which AI features can be used now. Every AI control of the page reads this. */
import type { AiConfig, AiMode } from '../../shared/bridge/assistant.ts';
import { leavesOffice } from '../../shared/private-address.ts';
import type { TextKey } from '../../shared/texts.ts';
import { API, quietly, stateChanged } from '../state.ts';
import { html } from '../ui/html.ts';
import { icon } from '../ui/icons.ts';
import { recall, remember } from '../ui/storage.ts';
import { t } from '../ui/texts.ts';
import './ai-readiness.css';

const FAILURE = 'talvero-ai-failure';

/** Loaded with the page, raised by finished model downloads, set anew by the AI settings. */
export const aiState = {
  mode: 'off' as AiMode,
  /** The models built in: one writes and translates, one searches by meaning. */
  builtin: { gen: false, embed: false },
  endpoints: { localUrl: '', cloudUrl: '', cloudKeySet: false },
  /** Only servers of the office network may be asked. */
  isCloudForbidden: false,
  /** The speech model on this device. */
  speech: false,
  /** Why the last call of the server has failed, maybe before the program was started. The next one may not. */
  failure: null as TextKey | null,
};

/** What the back end answers to every question about the settings, and to every change of them. */
export function takeAiConfig(config: AiConfig) {
  const { mode, builtinGenReady: gen, builtinEmbReady: embed, localUrl, cloudUrl, cloudKeySet } = config;
  const endpoints = { localUrl, cloudUrl, cloudKeySet };
  Object.assign(aiState, {
    mode,
    builtin: { gen, embed },
    endpoints,
    isCloudForbidden: config.policyLockCloud,
  });
  stateChanged();
}

/** What came of a call of the server; nobody learns anything from one that was cancelled. */
export function aiHasAnswered({ ok, error }: { ok: boolean; error?: string }) {
  if (error === 'ai.err.cancelled') return;
  aiState.failure = ok ? null : (error as TextKey);
  remember(FAILURE, aiState.failure ?? '');
  stateChanged();
}

/** Without an answer every AI control stays as it is: off, at first. */
export async function loadAiReadiness() {
  const [config, models] = await Promise.all([quietly(API.ai.getConfig()), quietly(API.ai.modelStatus())]);
  aiState.failure = (recall(FAILURE) || null) as TextKey | null;
  if (models) aiState.speech = models.some(({ kind, ready }) => kind === 'stt' && ready);
  if (config) takeAiConfig(config);
}

/** "gen" writes and translates, "embed" searches by meaning. */
export const aiUsable = (kind: 'gen' | 'embed'): boolean =>
  aiState.mode === 'builtin' ? aiState.builtin[kind] : aiState.mode !== 'off';
/** What the user has to do before AI can write or translate. */
export const aiNeeded = (): string =>
  t(aiState.mode === 'builtin' ? 'settings.aiBuiltinNeedModel' : 'translate.enableHint');
export const aiVisionUsable = (): boolean => aiState.mode === 'local' || aiState.mode === 'cloud';

export const aiLeavesOffice = ({ mode, endpoints } = aiState): boolean =>
  leavesOffice({ mode, localUrl: endpoints.localUrl });

/** Stands on every AI control while that is so. */
export const aiCloudBadge = () =>
  aiLeavesOffice() &&
  html`<span class="cloud-badge" title="${t('settings.aiCloudBadgeTitle')}">${icon('cloud', 14)}</span>`;

/** Any screen may lead to the settings of AI; their area adds here how. */
export const aiSettings: { open?: () => unknown } = {};
