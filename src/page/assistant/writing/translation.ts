/** Messages in the language of the window. A translation stands under its message as long as the page lives. */

import { keep } from '../../../shared/maps.ts';
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import { assistance } from '../../chat/assistance.ts';
import { thenWrite } from '../../chat/composer/writing.ts';
import { refreshBubble } from '../../chat/timeline/timeline.ts';
import { aiCloudBadge } from '../../shell/ai-readiness.ts';
import { type Html, html } from '../../ui/html.ts';
import { iconButton } from '../../ui/icons.ts';
import { everyFrame, on } from '../../ui/on.ts';
import { t } from '../../ui/texts.ts';
import { belowMessage, keepBelow, messageAt, showBelow } from '../below-message.ts';
import { nothingYet, type Written, write, writtenHtml } from '../written.ts';
import { toTranslate } from './language.ts';

const MAX_KEPT = 500;

/** What is on display, by message. */
const shown = new Map<string, Written>();
/** Finished ones, also when they are hidden now. */
const kept = new Map<string, Written>();

export function setUpTranslation(timeline: HTMLElement) {
  keepBelow('translation', shown, translationHtml, kept);
  assistance.translate = message => void translate(message);
  on(timeline, 'click', {
    '.translation-hide': thenWrite(button => {
      const { peerId, id } = messageAt(button)!;
      shown.get(id)?.stop?.();
      shown.delete(id);
      refreshBubble(peerId, id);
    }),
  });
}

async function translate({ id, peerId, text }: StoredMessage) {
  if (shown.get(id)?.isWriting) return;
  const translation = kept.get(id) ?? nothingYet();
  const redraw = () => refreshBubble(peerId, id);
  shown.set(id, translation);
  redraw();
  showBelow(id);
  if (!translation.isWriting) return;
  // Not when it was hidden meanwhile, or the message has another text by now.
  const isShown = () => shown.get(id) === translation;
  await write(translation, toTranslate(text), everyFrame(redraw), isShown);
  if (!isShown()) return;
  if (!translation.error) keep(kept, id, translation, MAX_KEPT);
  redraw();
}

function translationHtml(translation: Written): Html {
  const hide = iconButton('x', t('translate.hide'), html``, { look: 'small translation-hide', size: 14 });
  return belowMessage(
    'languages',
    t('translate.label'),
    html`${aiCloudBadge()}${hide}`,
    writtenHtml(translation, t('translate.loading')),
  );
}
