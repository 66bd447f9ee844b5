import { isLocalChat } from '../../shared/messages/chats.ts';
import type { MessageExtras, MessageKind, StoredMessage } from '../../shared/messages/kinds.ts';
import type { Chat } from '../lan/chat.ts';
import type { Store } from '../store/store.ts';

/** Bytes: no device takes a longer text, and it would wait for ever. */
const MAX_TEXT = 4_000_000;

/**
 * Stores a new message in its chat and begins to deliver it. Rejects for a group that this device has left, and a text
 * that nobody could receive.
 */
export type SendStructured = (
  chatId: string,
  kind: MessageKind,
  text: string,
  extras?: MessageExtras & Partial<Pick<StoredMessage, 'ts'>>,
) => Promise<StoredMessage>;

/** Whatever users share goes this way: kept here in local chats, else to the group or the peer. */
export function createSender(deps: {
  store: Pick<Store, 'getGroup'>;
  chat: Pick<Chat, 'write' | 'sendRich' | 'sendGroupRich'>;
}): SendStructured {
  const { store, chat } = deps;
  return async (chatId, kind, text, extras) => {
    if (isLocalChat(chatId)) return chat.write(chatId, kind, text, { ...extras, state: 'read' });
    const group = store.getGroup(chatId);
    // The page may not know yet that this device was removed.
    if (group?.left) throw new Error('The group was left');
    if (Buffer.byteLength(JSON.stringify(text)) > MAX_TEXT) throw new Error('The text is too long');
    return chat[group ? 'sendGroupRich' : 'sendRich'](chatId, kind, text, extras);
  };
}
