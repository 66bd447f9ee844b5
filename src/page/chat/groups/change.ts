import type { GroupInfo } from '../../../shared/people.ts';
import { nameNow } from '../../people.ts';
import { API, type ChatRecord, quietly } from '../../state.ts';
import { confirmModal } from '../../ui/dialogs.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { lostWith } from '../panel/clear-history.ts';

/** A change comes back as an event before it is answered. The user is told of one that was refused. */
export async function changeGroup(asked: Promise<GroupInfo | null>): Promise<boolean> {
  const isChanged = !!(await quietly(asked));
  if (!isChanged) appToast(t('group.changeFailed'));
  return isChanged;
}

/** One click does it, so the user hears whom it was, and the way back. */
export async function removeMember(chat: ChatRecord, memberId: string) {
  const name = nameNow(memberId, chat.members?.find(({ deviceId }) => deviceId === memberId)?.name);
  if (await changeGroup(API.removeGroupMember(chat.id, memberId)))
    appToast(t('member.removed', { name: name ?? '', act: t('group.addMembers') }));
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
