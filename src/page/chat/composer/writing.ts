/** The text being written in the composer, and what it answers or changes. */
import type { ReplyDraft } from '../../../shared/bridge/messages.ts';
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import { takesFiles, writerOf } from '../../people.ts';
import { API, activeChat, quietly, state } from '../../state.ts';
import { signal } from '../../ui/signal.ts';
import { typed } from '../../ui/typed.ts';
import { messageById } from '../log.ts';
import { quoteText } from '../preview.ts';
import { drafts } from './drafts.ts';
import { hideMentionList, updateMentions } from './mention-list.ts';

/** What the next message answers, or which own message is being changed; never both. */
export const writing = {
  reply: null as ReplyDraft | null,
  edit: null as { id: string } | null,
};

/** There is another text, or it answers or changes something else. */
export const writingChanged = signal();

export const field = () => document.getElementById('msgInput') as HTMLTextAreaElement;
export const composerText = (): string => typed(field());

function setText(text: string) {
  field().value = text;
  textChanged();
  hideMentionList(); // nobody is typing a name
}

/** Puts something at the end, in place of the last signs there. The user can undo it, unlike a new value of the field. */
export function insertAtEnd(text: string, replaced = 0) {
  const { length } = field().value;
  focusComposer();
  field().setSelectionRange(length - replaced, length);
  document.execCommand('insertText', false, text);
}
export const focusComposer = () => field().focus({ preventScroll: true });
/** Whoever writes on after a click would press the same button again with the next blank. */
export const thenWrite =
  (press: (button: HTMLElement, event: MouseEvent) => unknown) =>
  (button: HTMLElement, event: MouseEvent) => {
    focusComposer();
    void press(button, event);
  };

export function textChanged() {
  writingChanged();
  updateMentions(composerText());
}

const TYPING_EVERY_MS = 2500;
let lastTypingSent = 0;

export function signalTyping() {
  const chat = activeChat();
  if (!takesFiles(chat) || Date.now() - lastTypingSent <= TYPING_EVERY_MS) return;
  lastTypingSent = Date.now();
  void quietly(API.sendTyping(chat.id)); // only a passing sign; the next keystroke sends another
}

/** A changed message that isn't saved yet is kept behind its id, beside the draft of the next one. */
const editOf = (chatId: string) => `edit:${chatId}`;
/** Beside the draft, what it answers. */
const replyOf = (chatId: string) => `reply:${chatId}`;
const keepReply = (chatId: string, reply: ReplyDraft | null) =>
  drafts.set(replyOf(chatId), reply ? JSON.stringify(reply) : '');
const keptReply = (chatId: string): ReplyDraft | null => JSON.parse(drafts.get(replyOf(chatId)) || 'null');

/** Whether a message is being changed, and has another text by now. */
export const isRewritten = (): boolean =>
  !!writing.edit && composerText() !== messageById(activeChat(), writing.edit.id)?.text;

export function keepDraft(chatId: string) {
  if (writing.edit)
    return void drafts.set(editOf(chatId), isRewritten() ? `${writing.edit.id} ${composerText()}` : '');
  drafts.set(chatId, composerText());
  keepReply(chatId, writing.reply);
}

/** The next message of a chat, as far as it is written. */
export const draftOf = (chatId: string): string =>
  chatId === state.activeId && !writing.edit ? composerText() : (drafts.get(chatId) ?? '');

/** Shows what was being written in the open chat. */
export function restoreDraft() {
  const chatId = state.activeId ?? '';
  const [, id, text] = /^(\S+) (.*)$/s.exec(drafts.get(editOf(chatId)) ?? '') ?? [];
  writing.edit = id ? { id } : null;
  writing.reply = id ? null : keptReply(chatId);
  setText(text ?? drafts.get(chatId) ?? '');
}

/** Empties the composer for a text that is on its way. */
export function takeText(): string {
  const text = composerText();
  writing.reply = null;
  setText('');
  keepDraft(state.activeId!);
  return text;
}

/** Gives back a text that couldn't be sent, in front of what was written since, and what it answered. */
export function giveBackText(chatId: string, text: string, reply: ReplyDraft | null = null) {
  const join = (later = '') => (later ? `${text}\n${later}` : text);
  if (state.activeId !== chatId || writing.edit) {
    drafts.set(chatId, join(drafts.get(chatId)));
    return void keepReply(chatId, keptReply(chatId) ?? reply);
  }
  writing.reply ??= reply;
  setText(join(composerText()));
}

export function setReply(message: StoredMessage) {
  const chat = activeChat();
  if (!chat || message.deleted) return;
  clearEdit();
  writing.reply = { id: message.id, text: quoteText(message), senderName: writerOf(message, chat) };
  writingChanged();
  focusComposer();
}

export function clearReply() {
  writing.reply = null;
  writingChanged();
}

export function startEdit(message: StoredMessage, text = message.text) {
  if (!message.out || message.kind !== 'text' || message.deleted) return;
  // What was being written comes back when the edit ends.
  if (!writing.edit) keepDraft(message.peerId);
  writing.reply = null;
  writing.edit = { id: message.id };
  setText(text);
  signalTyping();
  focusComposer();
}

/** A message was taken back: it can be neither answered nor changed. What was being written for it stays. */
export function leaveMessage({ peerId, id }: Pick<StoredMessage, 'peerId' | 'id'>) {
  if (keptReply(peerId)?.id === id) keepReply(peerId, null);
  if (writing.reply?.id === id) clearReply();
  if (writing.edit?.id !== id) return;
  const text = composerText();
  clearEdit();
  if (text) giveBackText(state.activeId!, text);
}

export function clearEdit() {
  if (!writing.edit) return;
  drafts.delete(editOf(state.activeId ?? ''));
  restoreDraft();
}
