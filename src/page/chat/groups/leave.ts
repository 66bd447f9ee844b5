import { API, activeChat, type ChatRecord } from '../../state.ts';
import { confirmModal } from '../../ui/dialogs.ts';
import { t } from '../../ui/texts.ts';
import { updateComposerContext } from '../composer.ts';
import { updateHeaderStatus } from '../header.ts';
import { renderChatList } from '../list.ts';

/** The group's history stays on this device. */
export async function leaveGroup(chat: ChatRecord) {
  const sure = await confirmModal({
    title: t('group.leaveConfirmTitle', { name: chat.name }),
    desc: t('group.leaveConfirmDesc'),
  });
  if (!sure) return;
  await API.leaveGroup(chat.id);
  chat.left = true;
  updateHeaderStatus(chat);
  if (activeChat() === chat) updateComposerContext(chat);
  renderChatList();
}
