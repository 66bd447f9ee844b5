import { fileOf, type StoredMessage } from '../../shared/messages/kinds.ts';
import { takesFiles } from '../people.ts';
import { API, findChat, quietly } from '../state.ts';
import { fmtReadAt } from '../ui/format.ts';
import { inTime } from '../ui/in-time.ts';
import { inAllLanguages, t } from '../ui/texts.ts';
import { appToast } from '../ui/toast.ts';
import { shelf } from './files/documents.ts';
import { pickChats } from './list/choose.ts';
import { albumPhotos } from './log.ts';
import { pushSentMessages, tellSentTo } from './sent.ts';

/** A large file, or one on a silent drive, keeps nobody waiting. */
const PATIENCE_MS = 1_000;
/** When somebody has worked on the file of a message since; null where that isn't known. */
export const editedTs = (id: string) =>
  inTime(PATIENCE_MS, quietly(API.fm.recv.editedTs(id))).catch(() => null);

/** Whoever gets a text from a note wants to know what it is about. */
function titleOf({ peerId, kind }: StoredMessage): string | undefined {
  const chat = findChat(peerId);
  const isNamed = chat?.kind === 'note' && !inAllLanguages('notes.quickCapture').includes(chat.name);
  return isNamed && kind === 'text' ? chat.name : undefined;
}

/** Lets the user choose chats, and sends copies of the message to them. */
export async function openForwardModal(message: StoredMessage) {
  if (message.kind === 'file' && message.out && (await shelf.useOriginal?.(message.id, 'send'))) return;
  const { length: count } = albumPhotos(findChat(message.peerId), message.albumId);
  const edited = message.kind === 'file' && (await editedTs(message.id));
  const title = titleOf(message);
  const hint = count > 1 ? t('forward.onePhoto', { count }) : t('forward.selectChats');
  const chatIds = await pickChats({
    title: t('forward.modalTitle'),
    hint: [
      edited && t('forward.editedFile', { time: fmtReadAt(edited) }),
      title && t('forward.withTitle', { title }),
      hint,
    ]
      .filter(Boolean)
      .join('\n'),
    action: t('forward.send'),
    takes: takesFiles,
  });
  if (!chatIds?.length) return;
  const copies = await quietly(API.forwardMessage(message.id, chatIds, title));
  pushSentMessages(copies ?? []);
  const isFile = fileOf(message) && copies?.length === 0;
  if ((copies?.length ?? 0) < chatIds.length) appToast(t(isFile ? 'forward.fileFailed' : 'forward.failed'));
  else await tellSentTo(chatIds, message.kind === 'file');
}
