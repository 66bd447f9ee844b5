/** Which AI features can be used now. Every AI control of the page reads this. */
import type { AiMode } from '../../shared/bridge/assistant.ts';
import { API, quietly } from '../state.ts';
import { html } from '../ui/html.ts';
import { icon } from '../ui/icons.ts';
import { t } from '../ui/texts.ts';

/** Loaded with the page, raised by finished model downloads, set anew by the AI settings. */
export const aiState = {
  mode: 'off' as AiMode,
  /** The models built in: one writes and translates, one searches by meaning. */
  builtin: { gen: false, embed: false },
  endpoints: { localUrl: '', cloudUrl: '', cloudKeySet: false },
  /** The speech model on this device. */
  speech: false,
};

export async function loadAiReadiness() {
  const config = await quietly(API.ai.getConfig()); // without an answer every AI control stays off
  if (!config) return;
  const { mode, builtinGenReady: gen, builtinEmbReady: embed, localUrl, cloudUrl, cloudKeySet } = config;
  Object.assign(aiState, { mode, builtin: { gen, embed }, endpoints: { localUrl, cloudUrl, cloudKeySet } });
}

/** "gen" writes and translates, "embed" searches by meaning. */
export const aiUsable = (kind: 'gen' | 'embed'): boolean =>
  aiState.mode === 'builtin' ? aiState.builtin[kind] : aiState.mode !== 'off';
export const aiVisionUsable = (): boolean => aiState.mode === 'local' || aiState.mode === 'cloud';

/** Stands on every AI control while what it is given leaves the office network. */
export const aiCloudBadge = () =>
  aiState.mode === 'cloud' &&
  html`<span class="cloud-badge" title="${t('settings.aiCloudBadgeTitle')}">${icon('cloud', 14)}</span>`;
