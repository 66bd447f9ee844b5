/** Messages in the language of the window. A translation stands under its message as long as the page lives. */
import type { AiChatRequest } from '../../../shared/bridge/assistant.ts';
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import { addBlock, assistance, textGone } from '../../chat/assistance.ts';
import { refreshBubble, rowOf } from '../../chat/timeline.ts';
import { aiCloudBadge } from '../../shell/readiness.ts';
import { API, quietly } from '../../state.ts';
import { type Html, html } from '../../ui/html.ts';
import { iconButton } from '../../ui/icons.ts';
import { on } from '../../ui/on.ts';
import { t, textOf } from '../../ui/texts.ts';
import { belowMessage } from '../below-message.ts';
import { extractedText } from '../extracted/extracted.ts';
import { keep } from '../kept.ts';
import { streamed } from '../streams.ts';
import { language } from './language.ts';

const MAX_KEPT = 500;

interface Translation {
  text: string;
  isWriting: boolean;
  error?: string;
}
/** What is on display, by message. */
const shown = new Map<string, Translation>();
/** Finished ones, also when they are hidden now. */
const kept = new Map<string, string>();

const request = (text: string): AiChatRequest => ({
  system: `Translate the user's message into ${language}. Preserve its meaning and tone. Output only the translated text, without quotes, labels or explanations.`,
  messages: [{ role: 'user', content: text }],
});

export function setUpTranslation(timeline: HTMLElement) {
  addBlock('translation', ({ id }) => {
    const translation = shown.get(id);
    return translation && translationHtml(translation);
  });
  assistance.translate = message => void translate(message);
  extractedText.translate = text => API.ai.chat(request(text));
  textGone.on(id => {
    shown.delete(id);
    kept.delete(id);
  });
  on(timeline, 'click', {
    '.translation-hide': button => {
      const row = button.closest<HTMLElement>('.msg-row')!;
      shown.delete(row.dataset.id!);
      button.closest('.below')!.remove();
    },
  });
}

async function translate({ id, peerId, text }: StoredMessage) {
  if (shown.get(id)?.isWriting) return;
  const translation: Translation = { text: kept.get(id) ?? '', isWriting: !kept.has(id) };
  shown.set(id, translation);
  refreshBubble(peerId, id);
  if (!translation.isWriting) return;
  const take = (piece: string) => {
    translation.text += piece;
    if (shown.get(id) === translation) showPiece(peerId, id, translation);
  };
  const answer = await quietly(streamed('tr', take, streamId => API.ai.chatStream(streamId, request(text))));
  translation.isWriting = false;
  if (answer?.ok) translation.text = answer.text.trim() || translation.text;
  else translation.error = textOf(answer?.error ?? 'ai.err.network');
  // Hidden meanwhile, or the message has another text by now.
  if (shown.get(id) !== translation) return;
  if (answer?.ok) keep(kept, id, translation.text, MAX_KEPT);
  refreshBubble(peerId, id);
}

/** Only the text is drawn anew for each piece, the bubble for the first one. */
function showPiece(chatId: string, id: string, { text }: Translation) {
  const place = rowOf(id)?.querySelector('.translation-text');
  if (place) place.textContent = text;
  else refreshBubble(chatId, id);
}

function translationHtml({ text, isWriting, error }: Translation): Html {
  const hide = iconButton('x', t('translate.hide'), html``, { look: 'small translation-hide', size: 14 });
  const content = error
    ? html`<p class="below-note" role="alert">${error}</p>`
    : isWriting && !text
      ? html`<p class="below-note" role="status">${t('translate.loading')}</p>`
      : html`<div class="below-text selectable"><span class="translation-text">${text}</span>${isWriting && html`<i class="writing"></i>`}</div>`;
  return belowMessage('languages', t('translate.label'), html`${aiCloudBadge()}${hide}`, content);
}
