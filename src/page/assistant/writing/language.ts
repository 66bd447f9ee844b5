import { AI_LANG_NAMES } from '../../../shared/assistant.ts';
import type { AiChatRequest } from '../../../shared/bridge/assistant.ts';
import { chunkText, TRANSLATED_AT_ONCE } from '../../../shared/chunk-text.ts';
import { isLocale, type Locale } from '../../../shared/texts.ts';
import { aiState } from '../../shell/ai-readiness.ts';
import { currentLocale } from '../../ui/texts.ts';

/** The language of the window, as a model is told. */
export const language = AI_LANG_NAMES[isLocale(currentLocale) ? currentLocale : 'en'];

/** Letters that no other of the five languages has, and small words that stand in nearly every sentence of one. */
const SIGNS: Record<Locale, RegExp> = {
  vi: /[ăơưđạảấầẩẫậắằẳẵặẹẻẽếềểễệịỉĩọỏốồổỗộớờởỡợụủũứừửữựỳỵỷỹ]/u,
  th: /\p{Script=Thai}/u,
  en: /^(the|and|of|to|in|is|are|for|on|with|that|this|be|it|you|your|we|or|by|from|please)$/,
  id: /^(yang|dan|di|ke|dari|untuk|ini|itu|dengan|tidak|pada|adalah|akan|kami|anda|atau|oleh|harap|mohon)$/,
  pt: /^(de|que|do|da|dos|das|em|um|uma|para|com|não|os|no|na|por|ou|ao|seu|sua|favor)$/,
};
/** Among the words of a text in that language; there are fewer of them in a list or a form. */
const LEAST_SHARE = 0.15;

/** Whether a text needs no translation. Of a few words nobody can tell. */
export function isInOwnLanguage(text: string, locale = currentLocale): boolean {
  const words =
    text
      .toLowerCase()
      .normalize()
      .match(/[\p{L}\p{M}]+/gu) ?? [];
  const sign = isLocale(locale) && SIGNS[locale];
  return (
    !!sign && words.length > 2 && words.filter(word => sign.test(word)).length >= LEAST_SHARE * words.length
  );
}

const system = `Translate the user's message into ${language}. Preserve its meaning and tone. Output only the translated text, without quotes, labels or explanations.`;

/** A request for each part of a text that is too long for one. The office's server may be no faster than this computer. */
export function toTranslate(text: string): AiChatRequest[] {
  const most = TRANSLATED_AT_ONCE[aiState.mode === 'cloud' ? 'server' : 'builtin'];
  const parts = text.length > most ? chunkText(text, most) : [text];
  return parts.map(content => ({ system, messages: [{ role: 'user', content }] }));
}
