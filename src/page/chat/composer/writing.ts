/** The text being written in the composer, and what it answers or changes. */
import type { ReplyDraft } from '../../../shared/bridge/messages.ts';
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import { takesFiles, writerOf } from '../../people.ts';
import { API, activeChat, type ChatRecord, quietly, state } from '../../state.ts';
import { html } from '../../ui/html.ts';
import { type IconName, icon, iconButton } from '../../ui/icons.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { typed } from '../../ui/typed.ts';
import { assistance } from '../assistance.ts';
import { messageById } from '../log.ts';
import { previewText } from '../preview.ts';
import { drafts } from './drafts.ts';
import { updateMentions } from './mention-list.ts';

/** What the next message answers, or which own message is being changed; never both. */
export const writing = {
  reply: null as ReplyDraft | null,
  edit: null as { id: string } | null,
};

export const field = () => document.getElementById('msgInput') as HTMLTextAreaElement;
export const composerText = (): string => typed(field());

function setText(text: string) {
  field().value = text;
  textChanged();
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
export const thenWrite = (press: (button: HTMLElement) => unknown) => (button: HTMLElement) => {
  focusComposer();
  void press(button);
};

/** Without a text, the button records one. */
export const canRecordVoice = (): boolean => !!activeChat() && takesFiles(state.activeId);

const canWrite = (chat: ChatRecord | undefined) => !!chat && !chat.left;

export function textChanged() {
  drawSendButton();
  updateMentions(composerText());
}

const TYPING_EVERY_MS = 2500;
let lastTypingSent = 0;

export function signalTyping() {
  const chatId = state.activeId;
  if (!chatId || !takesFiles(chatId) || Date.now() - lastTypingSent <= TYPING_EVERY_MS) return;
  lastTypingSent = Date.now();
  void quietly(API.sendTyping(chatId)); // only a passing sign; the next keystroke sends another
}

/** A changed message that isn't saved yet is kept behind its id, beside the draft of the next one. */
const editOf = (chatId: string) => `edit:${chatId}`;

/** Whether a message is being changed, and has another text by now. */
export const isRewritten = (): boolean =>
  !!writing.edit && composerText() !== messageById(activeChat(), writing.edit.id)?.text;

export function keepDraft(chatId: string) {
  if (!writing.edit) drafts.set(chatId, composerText());
  else drafts.set(editOf(chatId), isRewritten() ? `${writing.edit.id} ${composerText()}` : '');
}

/** Shows what was being written in the open chat. */
export function restoreDraft() {
  const chatId = state.activeId ?? '';
  const [, id, text] = /^(\S+) (.*)$/s.exec(drafts.get(editOf(chatId)) ?? '') ?? [];
  writing.edit = id ? { id } : null;
  updateComposerContext();
  setText(text ?? drafts.get(chatId) ?? '');
}

/** Empties the composer for a text that is on its way. */
export function takeText(): string {
  const text = composerText();
  drafts.delete(state.activeId ?? '');
  setText('');
  return text;
}

/** Gives back a text that couldn't be sent, in front of what was written since, and what it answered. */
export function giveBackText(chatId: string, text: string, reply: ReplyDraft | null = null) {
  const join = (later = '') => (later ? `${text}\n${later}` : text);
  if (state.activeId !== chatId || writing.edit) return void drafts.set(chatId, join(drafts.get(chatId)));
  setText(join(composerText()));
  writing.reply ??= reply;
  drawBars(activeChat());
}

export function setReply(message: StoredMessage) {
  const chat = activeChat();
  if (!chat || message.deleted) return;
  clearEdit();
  writing.reply = { id: message.id, text: previewText(message), senderName: writerOf(message, chat) };
  updateComposerContext();
  focusComposer();
}

export function clearReply() {
  writing.reply = null;
  drawBars(activeChat());
}

export function startEdit(message: StoredMessage, text = message.text) {
  if (!message.out || message.kind !== 'text' || message.deleted) return;
  // What was being written comes back when the edit ends.
  if (!writing.edit) drafts.set(message.peerId, composerText());
  writing.reply = null;
  writing.edit = { id: message.id };
  updateComposerContext();
  setText(text);
  signalTyping();
  focusComposer();
}

/** A message was taken back: it can be neither answered nor changed. What was being written for it stays. */
export function leaveMessage(id: string) {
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

/** Placeholder, bars and buttons for the open chat, a note, or an edit. */
export function updateComposerContext() {
  const chat = activeChat();
  const note = chat?.kind === 'note';
  document.getElementById('chatComposer')!.classList.toggle('note-mode', note);
  const closed = !!chat && !canWrite(chat);
  const placeholder = t(
    closed ? 'composer.closedPlaceholder' : note ? 'notes.composerPlaceholder' : 'composer.msgPlaceholder',
  );
  field().placeholder = placeholder;
  field().ariaLabel = placeholder;
  field().readOnly = closed;
  drawBars(chat);
  drawTools(chat);
  drawSendButton();
}

function drawBars(chat: ChatRecord | undefined) {
  const { reply, edit } = writing;
  const bar = (
    id: string,
    sign: IconName,
    title: string,
    text: string,
    cancel: string,
    cancelText: string,
  ) => html`
    <div class="composer-bar" id="${id}">
      ${icon(sign, 16)}<span class="ellipsis" title="${text}"><b>${title}</b> <bdi>${text}</bdi></span>
      ${iconButton('x', cancelText, html`id="${cancel}"`, { look: 'small', size: 16 })}
    </div>`;
  render(
    document.getElementById('composerBars')!,
    html`
      ${reply && bar('replyBar', 'reply', reply.senderName ?? '', reply.text, 'replyCancel', t('reply.cancelTitle'))}
      ${edit && bar('editBar', 'pencil', t('edit.editingLabel'), '', 'editCancel', t('edit.cancelTitle'))}
      ${
        chat?.kind === 'note' &&
        html`<p class="meta" id="noteComposerHint">
          <span class="ellipsis">${t(edit ? 'notes.composerEditTarget' : 'notes.composerTarget', { name: chat.name })}</span>
          · ${icon('lock', 14)} ${t('notes.composerPrivate')}
        </p>`
      }
    `,
  );
}

function drawTools(chat: ChatRecord | undefined) {
  const note = chat?.kind === 'note';
  const withFiles = canWrite(chat) && takesFiles(chat!.id);
  render(
    document.getElementById('composerTools')!,
    html`
      ${withFiles && attachButton(t(note ? 'notes.attachTitle' : 'composer.attachTitle'))}
      ${canWrite(chat) && iconButton('smile', t('composer.emojiTitle'), html`id="emojiBtn"`)}
      ${withFiles && iconButton('square-check', t('task.modalTitle'), html`id="taskBtn"`)}
      ${canWrite(chat) && chat!.kind !== 'assistant' && composeButton()}
      ${note && html`<span class="meta keys">${t(writing.edit ? 'notes.composerEditKeyboard' : 'notes.composerKeyboard')}</span>`}
    `,
  );
}

let attaching = 0;

const attachButton = (title: string) =>
  iconButton(
    attaching ? 'loader' : 'paperclip',
    title,
    html`id="attachBtn" aria-busy="${String(attaching > 0)}"`,
  );

/** Shows that files are on their way: a large one is copied for a while before its message is there. */
export async function whileAttaching<T>(sending: Promise<T>): Promise<T> {
  attaching++;
  drawTools(activeChat());
  try {
    return await sending;
  } finally {
    attaching--;
    drawTools(activeChat());
  }
}

const composeButton = () =>
  assistance.compose &&
  iconButton(
    assistance.compose.isBusy() ? 'loader' : 'sparkles',
    t('compose.title'),
    html`id="composeAiBtn" aria-haspopup="menu" aria-busy="${String(assistance.compose.isBusy())}"`,
  );

function sendButtonTitle(chat: ChatRecord | undefined, records: boolean): string {
  if (chat?.kind !== 'note') return t(records ? 'voice.recordTitle' : 'composer.sendTitle');
  if (records) return t('notes.voiceTitle');
  return t(writing.edit ? 'notes.saveEdit' : 'notes.addContent');
}

/** Sends the text; without any it records, where that is possible. */
function drawSendButton() {
  const chat = activeChat();
  const hasText = composerText().trim() !== '';
  const records = !hasText && !writing.edit && canRecordVoice();
  const title = sendButtonTitle(chat, records);
  render(
    document.getElementById('composerSend')!,
    iconButton(
      records ? 'mic' : 'send-horizontal',
      title,
      html`id="sendBtn" aria-disabled="${String(!records && !(hasText && canWrite(chat)))}"`,
      { look: hasText ? 'solid' : 'soft' },
    ),
  );
}
