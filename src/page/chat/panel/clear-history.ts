import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import { isOpenTask } from '../../../shared/messages/tasks.ts';
import { nameApart } from '../../people.ts';
import { API, type ChatRecord, messageChanged, quietly, stateChanged } from '../../state.ts';
import { confirmModal } from '../../ui/dialogs.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { stopVoicePlayback } from '../files/voice-player.ts';
import { waitingIn } from '../records.ts';
import { renderMessages } from '../timeline/history.ts';

/** What colleagues may wait for, and the user would see nowhere any more without a chat, or one message of it. */
export async function lostWith({ id }: ChatRecord, message?: StoredMessage): Promise<string> {
  const [tasks, events] = await Promise.all([quietly(API.getTasks()), quietly(API.getEvents())]);
  const isLost = ({ chatId, msgId }: { chatId: string; msgId: string }) =>
    message ? msgId === message.id : chatId === id;
  const open = tasks?.filter(task => isLost(task) && isOpenTask(task)).length;
  const coming = events?.filter(event => isLost(event) && event.at > Date.now()).length;
  const what = [open && t('rp.clearTasks', { n: open }), coming && t('rp.clearEvents', { n: coming })];
  return what.some(Boolean) ? ` ${t('rp.clearAlso', { what: what.filter(Boolean).join(', ') })}` : '';
}

/** Removes a chat's messages from this device; the others keep theirs. */
export async function clearHistory(chat: ChatRecord) {
  const sure = await confirmModal({
    title: t('rp.clearLocalConfirmTitle', { name: nameApart(chat) }),
    desc: t('rp.clearLocalConfirmDesc') + (await lostWith(chat)),
    act: t('rp.clearAct'),
    destroys: true,
  });
  if (!sure) return;
  if (!(await quietly(API.clearLocalHistory(chat.id)))) return appToast(t('rp.clearFailed'));
  chat.messages = [];
  chat.hasMoreOlder = false;
  chat.preview = null;
  Object.assign(chat, waitingIn({ unread: 0 }));
  stopVoicePlayback();
  renderMessages(chat);
  stateChanged();
  messageChanged({ peerId: chat.id });
}
