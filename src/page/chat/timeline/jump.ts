/** Goes to a message of the open chat, and back to where somebody was reading. */
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import { activeChat, type ChatRecord } from '../../state.ts';
import { ringAround } from '../../ui/ring.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { fromTop } from '../../ui/zoom.ts';
import { messageById } from '../log.ts';
import { DRAWN_AHEAD, drawBlocksAround, list, rowWith } from './blocks.ts';
import { addOlder, fetchOlder, hasUndrawn } from './history.ts';
import { bringToMiddle, type Place, putBack, root } from './scroll.ts';
import { drawWaiting } from './timeline.ts';

/** Goes to a message of the open chat, however old it is, or says that it can't be found. */
export async function findMessage(chat: ChatRecord, messageId: string, words?: RegExp) {
  while (!messageById(chat, messageId) && (await fetchOlder(chat)));
  if (chat === activeChat() && !jumpToMsg(messageId, words)) appToast(t('chat.messageGone'));
}

/** Draws a loaded message and what will be near it in the view. */
function reveal(chat: ChatRecord, message: StoredMessage): HTMLElement | null {
  drawWaiting();
  addOlder(chat, chat.messages!.indexOf(message));
  drawBlocksAround(chat, message);
  const row = rowWith(message);
  if (!row) return null;
  // Drawing older messages on the way would stop a smooth scroll, so they come first.
  while (hasUndrawn() && fromTop(list(), row) < DRAWN_AHEAD + root().clientHeight) addOlder(chat);
  return row;
}

/** Shows what was read in the open chat before another one took its place. */
export function goBackTo({ messageId, top }: Place) {
  const chat = activeChat();
  const message = messageById(chat, messageId);
  const row = chat && message && reveal(chat, message);
  if (row) putBack(row, top);
}

/** Gives the keyboard to a drawn message, such as to answer it; letters are for the field all the same. */
export function focusMessage(message: StoredMessage | undefined): boolean {
  const row = message && rowWith(message)?.closest<HTMLElement>('.msg-row');
  row?.focus({ preventScroll: true });
  return !!row;
}

/** Scrolls to a loaded message and highlights it; answers whether it is there. */
export function jumpToMsg(messageId: string, words?: RegExp): boolean {
  const chat = activeChat();
  const message = messageById(chat, messageId);
  if (!chat || !message) return false;
  const distance = rowWith(message)?.getBoundingClientRect().top ?? Infinity;
  const isFar = Math.abs(distance) > DRAWN_AHEAD;
  const row = reveal(chat, message);
  if (!row) return false;
  bringToMiddle(message, row, isFar, words);
  const photo = row.matches('.album-tile') && row.querySelector('.photo');
  if (photo) ringAround(photo, 'inset');
  else ringAround(row.querySelector('.bubble, .service-line') ?? row);
  return true;
}
