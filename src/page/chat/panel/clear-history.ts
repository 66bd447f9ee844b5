import { API, type ChatRecord, messageChanged, quietly, stateChanged } from '../../state.ts';
import { confirmModal } from '../../ui/dialogs.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { updatePinBar } from '../pins.ts';
import { renderMessages } from '../timeline.ts';
import { stopVoicePlayback } from '../voice-player.ts';

/** Removes a chat's messages from this device; the others keep theirs. */
export async function clearHistory(chat: ChatRecord) {
  const sure = await confirmModal({
    title: t('rp.clearLocalConfirmTitle'),
    desc: t('rp.clearLocalConfirmDesc'),
    act: t('rp.clearAct'),
    destroys: true,
  });
  if (!sure) return;
  if (!(await quietly(API.clearLocalHistory(chat.id)))) return appToast(t('rp.clearFailed'));
  chat.messages = [];
  chat.hasMoreOlder = false;
  chat.preview = null;
  stopVoicePlayback();
  renderMessages(chat);
  void updatePinBar(chat);
  stateChanged();
  messageChanged({ peerId: chat.id });
}
