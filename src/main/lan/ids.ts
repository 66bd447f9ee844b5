import { randomUUID } from 'node:crypto';
import { isId } from '../../shared/fields.ts';
import { isWithOthers } from '../../shared/messages/chats.ts';
import { ME } from '../../shared/messages/log.ts';

/**
 * Devices have a UUID of version 4, and groups one of version 8: so no device can take the id of a group, not even
 * where that group isn't known yet. Groups that an older version has made have version 4, too.
 */
export const newGroupId = (): string => randomUUID().replace(/(?<=^.{14})4/, '8');
const isOfGroup = (id: string): boolean => /^.{8}-.{4}-8.{3}-.{4}-.{12}$/.test(id);

/**
 * Whether another device may have this id. Each chat is kept by the id of its device or group, or by a name of its own:
 * a sender with such an id would get what belongs there.
 */
export const isForeignDevice = (
  id: unknown,
  { ownId, isGroup }: { ownId: string; isGroup: (id: string) => boolean },
): id is string =>
  isId(id) && id !== ownId && id !== ME && isWithOthers(id) && !isOfGroup(id) && !isGroup(id);
