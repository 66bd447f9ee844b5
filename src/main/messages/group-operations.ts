import type { Handlers } from '../../shared/bridge/entry.ts';
import type { groups } from '../../shared/bridge/messages.ts';
import { asText, asTexts } from '../../shared/fields.ts';
import { appointsAdmins, type GroupInfo, isGroupAdmin } from '../../shared/people.ts';
import type { MessageDeps } from './operations.ts';

/** The chat channel changes groups for anyone; here stands who may. */
export function groupOperations(
  deps: Pick<MessageDeps, 'store' | 'chat' | 'getSelf' | 'pickAvatar'>,
): Handlers<typeof groups> {
  const { store, chat } = deps;
  const own = () => deps.getSelf().deviceId;
  const groupOf = (groupId: unknown) => store.getGroup(asText(groupId));
  /** The group when this user may change it. */
  const administered = (groupId: unknown): GroupInfo | null => {
    const group = groupOf(groupId);
    return group && isGroupAdmin(group, own()) ? group : null;
  };

  return {
    getGroups: () => store.getGroups(),
    createGroup: (name, memberIds) => chat.createGroup(asText(name), asTexts(memberIds)),
    leaveGroup: groupId => chat.leaveGroup(asText(groupId)),
    addGroupMembers(groupId, memberIds) {
      const group = administered(groupId);
      return group && chat.addMembers(group.groupId, asTexts(memberIds));
    },
    removeGroupMember(groupId, memberId) {
      const group = administered(groupId);
      if (!group || memberId === group.createdBy) return null;
      return chat.removeMember(group.groupId, asText(memberId));
    },
    renameGroup(groupId, name) {
      const group = administered(groupId);
      return group && chat.renameGroup(group.groupId, asText(name));
    },
    setGroupAdmin(groupId, memberId, isAdmin) {
      const group = groupOf(groupId);
      if (!group || !appointsAdmins(group, own()) || memberId === own()) return null;
      return chat.setGroupAdmin(group.groupId, asText(memberId), !!isAdmin);
    },
    async setGroupAvatar(groupId) {
      const group = groupOf(groupId) ?? null;
      const avatar = administered(groupId) && (await deps.pickAvatar());
      return group && avatar ? chat.setGroupAvatar(group.groupId, avatar) : group;
    },
  };
}
