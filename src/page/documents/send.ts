/** Sending documents of the library into chats. */
import type { FmFile } from '../../shared/bridge/library.ts';
import { pickChats } from '../chat/forward.ts';
import { pushSentMessages } from '../chat/sent.ts';
import { hasColleagues } from '../people.ts';
import { API, isDemo, state } from '../state.ts';
import { t } from '../ui/texts.ts';

/** The demo has nobody to send to. */
export const canSend = !isDemo;

/** Lets the user choose chats, and sends the documents to each. Answers how many messages that made. */
export async function sendFiles(files: readonly FmFile[]): Promise<number> {
  if (!canSend || !files.length) return 0;
  const chatIds = await pickChats({
    title: t('fm.action.sendToChat'),
    hint: t('forward.selectChats'),
    action: t('forward.send'),
    chats: state.chats.filter(chat => hasColleagues(chat) && !chat.left),
  });
  let count = 0;
  for (const id of chatIds ?? []) {
    const sent = await API.sendFiles(
      id,
      files.map(({ path }) => path),
    );
    pushSentMessages(sent);
    count += sent.length;
  }
  return count;
}
