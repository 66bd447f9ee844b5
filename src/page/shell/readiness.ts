import type { AiMode } from '../../shared/bridge/assistant.ts';
import { type Html, html } from '../ui/html.ts';

/** What AI is ready for use; loaded with the page, raised by finished model downloads, set anew by the AI settings. */
export const aiState = {
  mode: 'off' as AiMode,
  builtin: { gen: false, embed: false },
  endpoints: { localUrl: '', cloudUrl: '', cloudKeySet: false },
  /** The speech model on this device. */
  speech: false,
};

/** "gen" writes and translates, "embed" searches by meaning. */
export const aiUsable = (kind: 'gen' | 'embed'): boolean =>
  aiState.mode === 'builtin' ? aiState.builtin[kind] : aiState.mode !== 'off';
export const aiVisionUsable = (): boolean => aiState.mode === 'local' || aiState.mode === 'cloud';

/** Stands on every AI control while its data leaves the office network. */
export const aiCloudBadge = (): Html => html``;
