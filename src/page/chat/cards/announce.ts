import { ANNOUNCE_CHAT_ID } from '../../../shared/messages/chats.ts';
import type { Message } from '../../../shared/messages/kinds.ts';
import { announceSeenSet } from '../../../shared/messages/tallies.ts';
import { findChat } from '../../state.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon } from '../../ui/icons.ts';
import { t } from '../../ui/texts.ts';
import { messagesAbout } from '../log.ts';
import { renderText } from '../timeline/format.ts';
import { slipFoot } from './parts.ts';

export function announceCardHtml(message: Message<'announce'>, meta: Html): Html {
  const content = (end: Html | false) =>
    html`<div class="slip-head"><span class="slip-icon">${icon('megaphone')}</span><div class="msg-text selectable">${renderText(message)}${end}</div></div>`;
  if (!message.out) return content(meta);
  const { announceId } = message.announce;
  const seen = announceSeenSet(messagesAbout(findChat(ANNOUNCE_CHAT_ID), announceId), announceId).size;
  const recipients = Object.keys(message.delivery ?? {}).length;
  const unseen =
    recipients > 0 &&
    html`<button class="button small text" data-announce="${announceId}">${t('announce.viewUnseen')}</button>`;
  return html`${content(false)}${slipFoot(
    html`<span class="announce-seen">${t('announce.seenCount', { n: seen, m: recipients })}</span>${unseen}${meta}`,
  )}`;
}
