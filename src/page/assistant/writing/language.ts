import { AI_LANG_NAMES } from '../../../shared/assistant.ts';
import type { AiChatRequest } from '../../../shared/bridge/assistant.ts';
import { chunkText, TRANSLATED_AT_ONCE } from '../../../shared/chunk-text.ts';
import { isLocale } from '../../../shared/texts.ts';
import { aiState } from '../../shell/ai-readiness.ts';
import { currentLocale } from '../../ui/texts.ts';

/** The language of the window, as a model is told. */
export const language = AI_LANG_NAMES[isLocale(currentLocale) ? currentLocale : 'en'];

const system = `Translate the user's message into ${language}. Preserve its meaning and tone. Output only the translated text, without quotes, labels or explanations.`;

/** A request for each part of a text that is too long for one. The office's server may be no faster than this computer. */
export function toTranslate(text: string): AiChatRequest[] {
  const most = TRANSLATED_AT_ONCE[aiState.mode === 'cloud' ? 'server' : 'builtin'];
  const parts = text.length > most ? chunkText(text, most) : [text];
  return parts.map(content => ({ system, messages: [{ role: 'user', content }] }));
}
