import type { GroupInfo } from '../../../shared/people.ts';
import { API, type ChatRecord, quietly } from '../../state.ts';
import { confirmModal } from '../../ui/dialogs.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { lostWith } from '../panel/clear-history.ts';

/** A change comes back as an event before it is answered. The user is told of one that was refused. */
export async function changeGroup(asked: Promise<GroupInfo | null>) {
  if (!(await quietly(asked))) appToast(t('group.changeFailed'));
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
