import { AI_LANG_NAMES } from '../../../shared/assistant.ts';
import type { AiChatRequest } from '../../../shared/bridge/assistant.ts';
import { isLocale } from '../../../shared/texts.ts';
import { currentLocale } from '../../ui/texts.ts';

/** The language of the window, as a model is told. */
export const language = AI_LANG_NAMES[isLocale(currentLocale) ? currentLocale : 'en'];

export const toTranslate = (text: string): AiChatRequest => ({
  system: `Translate the user's message into ${language}. Preserve its meaning and tone. Output only the translated text, without quotes, labels or explanations.`,
  messages: [{ role: 'user', content: text }],
});
