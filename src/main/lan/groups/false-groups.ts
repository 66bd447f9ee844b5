import { authorOf } from '../../../shared/messages/log.ts';
import { DAY_MS } from '../../../shared/units.ts';
import type { Channel } from '../packets.ts';
import type { GroupBook } from './book.ts';

/** Anybody can call a group like a device that they have heard of, and that colleague would never appear here. */
export function createFalseGroups(
  { store, events, isColleague, now }: Channel,
  { isVouched }: Pick<GroupBook, 'isVouched'>,
) {
  return {
    /** Whether an id belongs to a group, so that no device can have it. */
    isReal(id: string): boolean {
      const group = store.getGroup(id);
      if (!group || store.hasWrittenIn(id)) return !!group;
      if (group.left) return false;
      if (isVouched(group)) return true;
      const messages = store.getMessages(id);
      // A member could call a device like the group, and whoever only reads there would lose it with all its messages. A
      // false group can be left.
      const isOld = now() - (group.joinedTs ?? 0) > DAY_MS;
      return (isOld && messages.length > 0) || messages.some(message => isColleague(authorOf(message)));
    },

    /** To be called when the device speaks that has this id. */
    giveBack(id: string): void {
      if (!store.getGroup(id)) return;
      store.deleteGroup(id);
      events.emit('group-gone', { groupId: id });
    },
  };
}
