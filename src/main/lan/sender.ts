import { isId } from '../../shared/fields.ts';
import { ANNOUNCE_CHAT_ID, isLocalChat } from '../../shared/messages/chats.ts';
import { ME } from '../../shared/messages/log.ts';

/**
 * Whether another device may call itself so. Device ids, group ids and the names of this device's own chats share one
 * space, so a sender named like one of them would be handed what belongs there.
 */
export const isForeignDevice = (
  id: unknown,
  { ownId, isGroup }: { ownId: string; isGroup: (id: string) => boolean },
): id is string =>
  isId(id) && id !== ownId && id !== ME && id !== ANNOUNCE_CHAT_ID && !isLocalChat(id) && !isGroup(id);
