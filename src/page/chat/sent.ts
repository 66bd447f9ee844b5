import type { StoredMessage } from '../../shared/messages/kinds.ts';
import type { TextKey } from '../../shared/texts.ts';
import { activeChat, findChat, messageChanged, quietly, stateChanged } from '../state.ts';
import { t } from '../ui/texts.ts';
import { appToast } from '../ui/toast.ts';
import { messageById } from './log.ts';
import { appendMessage, renderMessages } from './timeline/timeline.ts';

/**
 * Takes messages that this device has just made into their chats: loaded list, preview, timeline, chat list.
 * A chat that was never opened stays unloaded, so that its history still comes with the first opening.
 */
export function pushSentMessages(messages: readonly (StoredMessage | null | undefined)[]) {
  const open = activeChat();
  const toDraw: StoredMessage[] = [];
  for (const message of messages) {
    const chat = message && findChat(message.peerId);
    if (!chat) continue;
    chat.preview = message;
    // The newest page may have been asked for while the message was on its way, and holds it then.
    if (!chat.messages || messageById(chat, message.id)) continue;
    chat.messages.push(message);
    if (chat === open) toDraw.push(message);
  }
  if (!messages.some(message => message)) return;
  if (open && toDraw.some(message => message.albumId)) renderMessages(open);
  else if (open) for (const message of toDraw) appendMessage(open, message);
  stateChanged();
  for (const message of messages) if (message) messageChanged(message);
}

/**
 * Shows what is being sent, or says that it wasn't. As the answer of a dialog's button, false keeps the dialog open with
 * everything that was typed.
 */
export async function showSent(
  asked: Promise<StoredMessage | null>,
  failure: TextKey = 'composer.createFailed',
): Promise<boolean> {
  const sent = await quietly(asked);
  pushSentMessages([sent]);
  if (!sent) appToast(t(failure));
  return !!sent;
}
