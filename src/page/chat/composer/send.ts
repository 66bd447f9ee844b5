/** What happens to the composer's text when it is sent. A text that couldn't be sent comes back. */
import { isPerson, nameApart } from '../../people.ts';
import { API, activeChat, type ChatRecord, quietly, state } from '../../state.ts';
import { confirmModal } from '../../ui/dialogs.ts';
import { closePopup } from '../../ui/menu.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { assistance } from '../assistance.ts';
import { messageById } from '../log.ts';
import { pushSentMessages } from '../sent.ts';
import { calledIn } from './mention-list.ts';
import { clearEdit, composerText, giveBackText, startEdit, takeText, writing } from './writing.ts';

/** Without the blanks around it, but for the tabs of a pasted table, whose first and last cells may be empty. */
function textToSend(): string {
  const text = composerText();
  const end = text.trimEnd();
  return end && end.replace(/^[^\S\t]+/, '') + /^\t*/.exec(text.slice(end.length))![0];
}

/** Sends the composer's text: as a message, as the new text of an edited one, or as an announcement. */
export async function sendMessage() {
  const chat = activeChat();
  const text = textToSend();
  if (!text || !chat || chat.left) return;
  closePopup(); // the emoji would cover the answer
  if (chat.kind === 'announce') return postAnnounceMessage();
  if (writing.edit) return saveEdit(chat, writing.edit.id, text);
  if (chat.kind === 'assistant') return assistance.ask?.();

  const { reply } = writing;
  const mentions = calledIn(chat, text);
  const written = takeText();
  const sent = await quietly(API.send(chat.id, text, reply, mentions));
  if (sent) return pushSentMessages([sent]);
  giveBackText(chat.id, written, reply);
  tellNotSent(chat);
}

async function saveEdit(chat: ChatRecord, id: string, text: string) {
  clearEdit();
  if (text === messageById(chat, id)?.text) return; // or everyone would read that it was edited
  if (await quietly(API.editMessage(id, text))) return; // the event of the change redraws it
  const message = messageById(chat, id);
  if (message && activeChat() === chat && !writing.edit) startEdit(message, text);
  else giveBackText(chat.id, text);
  appToast(t('edit.failed'));
}

/** Sends the text to every known device, once the user agreed. */
async function postAnnounceMessage() {
  const chat = activeChat();
  const text = textToSend();
  if (!text || !chat) return;
  const colleagues = state.chats.filter(isPerson);
  const agreed = await confirmModal({
    title: t('announce.confirmTitle'),
    desc: t('announce.confirmDesc', { n: colleagues.length }),
    act: t('composer.sendTitle'),
  });
  // The answer counts for the text that it was asked about.
  if (!agreed || activeChat() !== chat || textToSend() !== text) return;
  const written = takeText();
  const sent = await quietly(API.postAnnouncement(text));
  if (sent) return pushSentMessages([sent]);
  giveBackText(chat.id, written);
  tellNotSent(chat);
}

const tellNotSent = (chat: ChatRecord) =>
  appToast(
    activeChat() === chat ? t('composer.sendFailed') : t('composer.draftKept', { name: nameApart(chat) }),
  );
