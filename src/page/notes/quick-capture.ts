/** One line, written down from anywhere with the system-wide keys and filed into a note. */
import { noteChatId } from '../../shared/messages/chats.ts';
import { refreshNotes } from '../chat/own-chats.ts';
import { pushSentMessages } from '../chat/sent.ts';
import { listen } from '../shell/events.ts';
import { API, activeChat, findChat, isDemo, quietly, state } from '../state.ts';
import { askModal } from '../ui/dialogs.ts';
import { recall } from '../ui/storage.ts';
import { t } from '../ui/texts.ts';
import { appToast } from '../ui/toast.ts';
import { LAST_NOTE } from './actions.ts';

let isAsking = false;

export const setUpQuickCapture = () => listen(API.onQuickCapture, runQuickCapture);

async function runQuickCapture() {
  if (isAsking || isDemo) return;
  isAsking = true;
  try {
    let text: string | null = null;
    do {
      if (text) appToast(t('quick.failed')); // and the line is still there
      text = await askModal({
        title: t('quick.title'),
        desc: t('quick.desc'),
        placeholder: t('quick.placeholder'),
        value: text ?? '',
        act: t('modal.save'),
      });
    } while (text && !(await file(text)));
  } finally {
    isAsking = false;
  }
}

async function file(text: string): Promise<boolean> {
  const chatId = await quietly(targetNote());
  const sent = chatId && (await quietly(API.send(chatId, text)));
  if (!sent) return false;
  pushSentMessages([sent]);
  return true;
}

/** The open note, else the one used last, else the newest, else a new one. */
async function targetNote(): Promise<string> {
  const open = activeChat();
  if (open?.kind === 'note') return open.id;
  const known =
    findChat(noteChatId(recall(LAST_NOTE) ?? '')) ?? state.chats.findLast(({ kind }) => kind === 'note');
  if (known) return known.id;
  const { id } = await API.createNote(t('notes.quickCapture'));
  await refreshNotes();
  return noteChatId(id);
}
