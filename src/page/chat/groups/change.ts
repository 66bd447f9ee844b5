import type { GroupInfo } from '../../../shared/people.ts';
import { syncGroupFields } from '../../people.ts';
import { API, type ChatRecord, changeChat, quietly, stateChanged } from '../../state.ts';
import { confirmModal } from '../../ui/dialogs.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';

/** Shows what a change has made of a group. One that was refused leaves the group as it is, and the user is told. */
export async function changeGroup(chat: ChatRecord, asked: Promise<GroupInfo | null>) {
  const changed = await quietly(asked);
  if (!changed) appToast(t('group.changeFailed'));
  syncGroupFields(chat, changed);
  stateChanged();
}

/** The group's history stays on this device. */
export async function leaveGroup(chat: ChatRecord) {
  const sure = await confirmModal({
    title: t('group.leaveConfirmTitle', { name: chat.name }),
    desc: t('group.leaveConfirmDesc'),
    act: t('group.leave'),
    destroys: true,
  });
  if (!sure) return;
  await API.leaveGroup(chat.id);
  changeChat(chat.id, { left: true });
}
