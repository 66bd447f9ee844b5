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

const MOST_KEPT = 500;

/** By message. */
const translations = new Map<string, Written>();

export function setUpTranslation(timeline: HTMLElement) {
  keepBelow('translation', translations, translationHtml);
  assistance.translate = message => void translate(message);
  on(timeline, 'click', {
    '.translation-hide': thenWrite(button => {
      const { peerId, id } = messageAt(button)!;
      const translation = translations.get(id)!;
      translation.stop?.();
      if (translation.isWriting) translations.delete(id);
      else translation.isHidden = true;
      refreshBubble(peerId, id);
    }),
  });
}

async function translate({ id, peerId, text }: StoredMessage) {
  const known = translations.get(id);
  if (known?.isWriting) return;
  const translation = known && !known.error ? known : nothingYet();
  translation.isHidden = false;
  keep(translations, id, translation, MOST_KEPT);
  const redraw = () => refreshBubble(peerId, id);
  redraw();
  showBelow(id);
  if (!translation.isWriting) return;
  // Not when it was hidden meanwhile, or the message has another text by now.
  const isWanted = () => translations.get(id) === translation;
  await write(translation, toTranslate(text), everyFrame(redraw), isWanted);
  redraw();
}

function translationHtml(translation: Written): Html | false {
  if (translation.isHidden) return false;
  const hide = iconButton('x', t('translate.hide'), html``, { look: 'small translation-hide', size: 14 });
  return belowMessage(
    'languages',
    t('translate.label'),
    html`${aiCloudBadge()}${hide}`,
    writtenHtml(translation, t('translate.loading')),
  );
}
