/** Messages in the language of the window. A translation stands under its message as long as the page lives. */
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import { assistance } from '../../chat/assistance.ts';
import { thenWrite } from '../../chat/composer/writing.ts';
import { refreshBubble } from '../../chat/timeline/timeline.ts';
import { aiCloudBadge } from '../../shell/ai-readiness.ts';
import { type Html, html } from '../../ui/html.ts';
import { iconButton } from '../../ui/icons.ts';
import { everyFrame, on } from '../../ui/on.ts';
import { t } from '../../ui/texts.ts';
import { type Asked, belowMessage, keepBelow, messageAt, showAsked } from '../below-message.ts';
import { nothingYet, write, writtenHtml } from '../written.ts';
import { toTranslate } from './language.ts';

const MOST_KEPT = 500;

/** By message. */
const translations = new Map<string, Asked>();

export function setUpTranslation(timeline: HTMLElement) {
  keepBelow('translation', translations, translationHtml);
  assistance.translate = message => void translate(message);
  on(timeline, 'click', {
    '.translation-hide': thenWrite(button => {
      const { peerId, id } = messageAt(button)!;
      const translation = translations.get(id)!;
      translation.text.stop?.();
      if (translation.text.isWriting) translations.delete(id);
      else translation.isHidden = true;
      refreshBubble(peerId, id);
    }),
  });
}

async function translate(message: StoredMessage) {
  const translation = showAsked(translations, MOST_KEPT, message, () => ({ text: nothingYet() }));
  if (!translation) return;
  const { id, peerId, text } = message;
  const redraw = () => refreshBubble(peerId, id);
  // Not when it was hidden meanwhile, or the message has another text by now.
  const isWanted = () => translations.get(id) === translation;
  await write(translation.text, toTranslate(text), everyFrame(redraw), isWanted);
  redraw();
}

function translationHtml({ text, isHidden }: Asked): Html | false {
  if (isHidden) return false;
  const hide = iconButton('x', t('translate.hide'), html``, { look: 'small translation-hide', size: 14 });
  return belowMessage(
    'languages',
    t('translate.label'),
    html`${aiCloudBadge()}${hide}`,
    writtenHtml(text, t('translate.loading')),
  );
}
