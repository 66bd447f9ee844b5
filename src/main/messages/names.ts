import { ANNOUNCE_CHAT_ID, isAiPeer, isNoteChat, SELF_CHAT_ID } from '../../shared/messages/chats.ts';
import type { Translate } from '../shell/localizer.ts';
import type { Store } from '../store/store.ts';

/** What people and chats are called in notices, tasks and folders. */
export function createNames(deps: {
  store: Pick<Store, 'getPeer' | 'getGroup' | 'getNotes'>;
  t: Translate;
  known?: (deviceId: string) => string | undefined;
}) {
  const { store, t, known = deviceId => store.getPeer(deviceId)?.name } = deps;

  return {
    /** What a device calls itself in a message counts only for one that isn't known. */
    peerName: (deviceId: string, claimed?: string): string =>
      known(deviceId) ?? (claimed || t('peer.unknownDevice')),

    chatName(chatId: string): string {
      if (chatId === SELF_CHAT_ID) return t('calendar.personal');
      if (chatId === ANNOUNCE_CHAT_ID) return t('announce.channelName');
      if (isAiPeer(chatId)) return t('ai.assistantName');
      const note = isNoteChat(chatId)
        ? store.getNotes().find(({ id }) => chatId === `note:${id}`)
        : undefined;
      return note?.name ?? store.getGroup(chatId)?.name ?? known(chatId) ?? chatId;
    },
  };
}
export type Names = ReturnType<typeof createNames>;
