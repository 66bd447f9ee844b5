import { randomUUID } from 'node:crypto';
import { isId } from '../../shared/fields.ts';
import { ANNOUNCE_CHAT_ID, isLocalChat } from '../../shared/messages/chats.ts';
import { ME } from '../../shared/messages/log.ts';

/**
 * Devices have a UUID of version 4, and groups one of version 8, so that nobody can call a device like a group and keep
 * that from whoever hears of it only now. Groups of versions before are called like devices.
 */
export const newGroupId = (): string => randomUUID().replace(/(?<=^.{14})4/, '8');
const isOfGroup = (id: string): boolean => /^.{8}-.{4}-8.{3}-.{4}-.{12}$/.test(id);

/**
 * Whether another device may call itself so. Device ids, group ids and the names of this device's own chats share one
 * space, so a sender named like one of them would be handed what belongs there.
 */
export const isForeignDevice = (
  id: unknown,
  { ownId, isGroup }: { ownId: string; isGroup: (id: string) => boolean },
): id is string =>
  isId(id) &&
  ![ownId, ME, ANNOUNCE_CHAT_ID].includes(id) &&
  !isLocalChat(id) &&
  !isOfGroup(id) &&
  !isGroup(id);
