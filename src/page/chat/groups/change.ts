import type { GroupInfo, GroupMember } from '../../../shared/people.ts';
import { nameNow, othersIn } from '../../people.ts';
import { API, type ChatRecord, findChat, quietly } from '../../state.ts';
import { confirmModal, tellModal } from '../../ui/dialogs.ts';
import { firstNames } from '../../ui/format.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { lostWith } from '../panel/clear-history.ts';

/** A change comes back as an event before it is answered. The user is told of one that was refused. */
export async function changeGroup(asked: Promise<GroupInfo | null>): Promise<boolean> {
  const isChanged = !!(await quietly(asked));
  if (!isChanged) appToast(t('group.changeFailed'));
  return isChanged;
}

/** One click does it, so the user hears whom it was, and the way back. And who still writes to them, unknowing. */
export async function removeMember(chat: ChatRecord, memberId: string) {
  const members = othersIn(chat);
  const nameOf = (member?: GroupMember) => nameNow(member?.deviceId, member?.name) ?? '';
  const name = nameOf(members.find(({ deviceId }) => deviceId === memberId));
  if (!(await changeGroup(API.removeGroupMember(chat.id, memberId)))) return;
  const told = t('member.removed', { name, act: t('group.addMembers') });
  const away = members.filter(({ deviceId }) => deviceId !== memberId && !findChat(deviceId)?.online);
  if (!away.length) return appToast(told);
  const others = firstNames(
    away.map(member => ({ name: nameOf(member) })),
    ', ',
  );
  await tellModal({ title: t('member.remove'), desc: `${told} ${t('member.notTold', { others, name })}` });
}

/** The group's history stays on this device. */
export async function leaveGroup(chat: ChatRecord) {
  const sure = await confirmModal({
    title: t('group.leaveConfirmTitle', { name: chat.name }),
    desc: t('group.leaveConfirmDesc') + (await lostWith(chat)),
    act: t('group.leave'),
    destroys: true,
  });
  if (sure) await API.leaveGroup(chat.id);
}
