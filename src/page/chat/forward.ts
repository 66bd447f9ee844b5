import type { StoredMessage } from '../../shared/messages/kinds.ts';
import { takesFiles } from '../people.ts';
import { API, findChat, quietly } from '../state.ts';
import { t } from '../ui/texts.ts';
import { appToast } from '../ui/toast.ts';
import { pickChats } from './list/choose.ts';
import { albumPhotos } from './log.ts';
import { pushSentMessages, tellSentTo } from './sent.ts';

/** Lets the user choose chats, and sends copies of the message to them. */
export async function openForwardModal(message: StoredMessage) {
  const { length: count } = albumPhotos(findChat(message.peerId), message.albumId);
  const chatIds = await pickChats({
    title: t('forward.modalTitle'),
    hint: count > 1 ? t('forward.onePhoto', { count }) : t('forward.selectChats'),
    action: t('forward.send'),
    takes: takesFiles,
  });
  if (!chatIds?.length) return;
  const copies = await quietly(API.forwardMessage(message.id, chatIds));
  pushSentMessages(copies ?? []);
  if ((copies?.length ?? 0) < chatIds.length) appToast(t('forward.failed'));
  else tellSentTo(chatIds);
}
