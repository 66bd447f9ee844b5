import { randomUUID } from 'node:crypto';
import type { ToPage } from '../../shared/bridge/index.ts';
import { isLocalChat } from '../../shared/messages/chats.ts';
import type { MessageExtras, MessageKind, StoredMessage } from '../../shared/messages/kinds.ts';
import type { Chat } from '../lan/chat.ts';
import type { Store } from '../store/store.ts';

/**
 * Stores a new message in its chat at once, and settles after the first attempt to deliver it. Rejects for a group that
 * this device has left.
 */
export type SendStructured = (
  chatId: string,
  kind: MessageKind,
  text: string,
  extras?: MessageExtras,
) => Promise<StoredMessage>;

/** Whatever users share goes this way: kept here in local chats, else to the group or the peer. */
export function createSender(deps: {
  store: Pick<Store, 'addMessage' | 'applyMessageEffects' | 'getGroup'>;
  chat: Pick<Chat, 'sendRich' | 'sendGroupRich'>;
  toPage: Pick<ToPage, 'onPinned'>;
  now: () => number;
}): SendStructured {
  const { store, chat } = deps;
  return async (chatId, kind, text, extras) => {
    if (!isLocalChat(chatId)) {
      const group = store.getGroup(chatId);
      if (!group) return chat.sendRich(chatId, kind, text, extras);
      // The page may not know yet that this device was removed.
      if (group.left) throw new Error('The group was left');
      return chat.sendGroupRich(chatId, kind, text, extras);
    }
    const message = {
      id: randomUUID(),
      peerId: chatId,
      out: true,
      ts: deps.now(),
      kind,
      text,
      state: 'read',
      ...extras,
    } as StoredMessage;
    store.addMessage(message);
    const { pinChanged } = store.applyMessageEffects(message);
    if (pinChanged) deps.toPage.onPinned(pinChanged);
    return message;
  };
}
