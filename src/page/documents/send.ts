/** Sending documents of the library into chats. */
import type { FmFile } from '../../shared/bridge/library.ts';
import { pickChats } from '../chat/list/choose.ts';
import { pushSentMessages, tellSentTo } from '../chat/sent.ts';
import { nameWithCode, takesWork } from '../people.ts';
import { API, type ChatRecord, isDemo, quietly } from '../state.ts';
import { confirmModal } from '../ui/dialogs.ts';
import { fmtCount } from '../ui/format.ts';
import { t } from '../ui/texts.ts';
import { appToast, toastWhile } from '../ui/toast.ts';
import { namedApart, originText } from './facts.ts';
import { letSentMove } from './list/arrange.ts';
import { selected, selectionChanged } from './listing.ts';
import { saveBefore } from './pane/edits.ts';
import { askWhatToSend } from './pane/which.ts';
import { history } from './versions/history.ts';

/** The demo has nobody to send to. */
export const canSend = !isDemo;

let asked = 0;

/** Lets the user choose chats, and sends the documents to each. They may have said already that they mean these. */
export async function sendFiles(chosen: readonly FmFile[], areMeant = false) {
  if (!canSend) return;
  const turn = ++asked;
  const files = areMeant ? chosen : await askWhatToSend(chosen);
  if (!files?.length || !(await saveBefore(files))) return;
  if (turn !== asked) return; // pressed again while edits were saved, and then there would be two questions
  const chatIds = await pickChats({
    title: t('fm.action.sendToChat'),
    hint: [
      files.length > 1 && t('fm.drag.nFiles', { n: fmtCount(files.length) }),
      named(files),
      t('forward.selectChats'),
    ]
      .filter(Boolean)
      .join('\n'),
    action: t('forward.send'),
    takes: takesWork,
  });
  if (chatIds?.length) await send(chatIds, files, chosen);
}

/** For documents that were dropped on a chat. */
export async function sendToChat(chat: ChatRecord, chosen: readonly FmFile[]) {
  const files = await askWhatToSend(chosen);
  if (!files) return;
  const isSure = await confirmModal({
    title: t('fm.drag.confirmSend', { n: fmtCount(files.length), name: nameWithCode(chat) }),
    desc: named(files),
    act: t('forward.send'),
  });
  if (isSure && (await saveBefore(files))) await send([chat.id], files, chosen);
}

/** Nobody sends by a slip what they have taken back, or another version than they see. */
function named(files: readonly FmFile[]): string {
  const [file] = files;
  const isRecalled = files.length === 1 && file!.source?.isRecalled;
  const isOldShown = history.picked && files.some(({ id }) => id === history.file!.id);
  return [namedApart(files), isRecalled && originText(file!), isOldShown && t('fm.hist.sendsCurrent')]
    .filter(Boolean)
    .join('\n');
}

/** The back end leaves out what is empty or gone, and the user hears of it. */
async function send(chatIds: readonly string[], files: readonly FmFile[], chosen: readonly FmFile[]) {
  letSentMove();
  const paths = files.map(({ path }) => path);
  const count = await toastWhile(t('composer.preparing'), sendEach(chatIds, paths));
  if (!count) return appToast(t('fm.drag.sendFail'));
  if (count < chatIds.length * paths.length) return appToast(t('composer.filesFailed'));
  void tellSentTo(chatIds, true); // they lie behind another screen
  // What is ticked next may be for somebody else.
  for (const { id } of chosen) selected.delete(id);
  selectionChanged();
}

/** One chat after the other. */
async function sendEach(chatIds: readonly string[], paths: string[]): Promise<number> {
  let count = 0;
  for (const id of chatIds) {
    const sent = (await quietly(API.sendFiles(id, paths))) ?? [];
    pushSentMessages(sent);
    count += sent.length;
  }
  return count;
}
