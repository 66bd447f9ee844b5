/*
 * Draws a progress bar and a line of words for a model on its way.
 */
import { downloadText, percentOf } from '../chat/cards/file.ts';
import type { Coming } from '../shell/ai-models.ts';
import { type Html, html } from '../ui/html.ts';
import { t } from '../ui/texts.ts';

/** How far a model has come, wherever it was asked for. */
export function modelProgress(coming: Coming, name: string): Html {
  // 'copied' is ruled out first, as that form has no `total`. While the total is 0 the bar stays
  // at 0.
  const isKnown = coming !== 'copied' && coming.total > 0;
  const file = isKnown && { received: coming.received, size: coming.total };
  return html`
    <progress class="progress" aria-label="${name}" max="100" value="${file ? percentOf(file) : 0}"></progress>
    <small class="meta">${file ? downloadText(file) : t(coming === 'copied' ? 'ai.copying' : 'ai.downloadWaits')}</small>`;
}
