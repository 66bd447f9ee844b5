import { API, type ChatRecord, changeChat } from '../../state.ts';
import { confirmModal } from '../../ui/dialogs.ts';
import { t } from '../../ui/texts.ts';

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
