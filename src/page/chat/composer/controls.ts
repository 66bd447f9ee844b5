/** What stands around the text: its hint, the bars above it, and the buttons beside it. */
import { takesFiles } from '../../people.ts';
import { activeChat, type ChatRecord } from '../../state.ts';
import { html } from '../../ui/html.ts';
import { type IconName, icon, iconButton } from '../../ui/icons.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { assistance } from '../assistance.ts';
import { isAttaching } from './attachments.ts';
import { composerText, field, writing } from './writing.ts';

const canWrite = (chat: ChatRecord | undefined) => !!chat && !chat.left;

/** For the open chat, a note, or an edit. */
export function drawControls() {
  const chat = activeChat();
  const note = chat?.kind === 'note';
  document.getElementById('chatComposer')!.classList.toggle('note-mode', note);
  const closed = !!chat?.left;
  const placeholder = t(
    closed ? 'composer.closedPlaceholder' : note ? 'notes.composerPlaceholder' : 'composer.msgPlaceholder',
  );
  // Set anew with each letter, it would have Ctrl+Z take back a single one.
  if (field().placeholder !== placeholder) field().placeholder = placeholder;
  field().ariaLabel = placeholder;
  field().readOnly = closed;
  drawBars(chat);
  drawTools(chat);
  drawSendButton(chat);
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
  const withFiles = takesFiles(chat);
  render(
    document.getElementById('composerTools')!,
    html`
      ${withFiles && attachButton(t(note ? 'notes.attachTitle' : 'composer.attachTitle'))}
      ${canWrite(chat) && iconButton('smile', t('composer.emojiTitle'), html`id="emojiBtn"`)}
      ${withFiles && iconButton('square-check', t('task.modalTitle'), html`id="taskBtn"`)}
      ${canWrite(chat) && chat!.kind !== 'assistant' && composeButton()}
      ${note && html`<span class="meta ellipsis keys">${t(writing.edit ? 'notes.composerEditKeyboard' : 'notes.composerKeyboard')}</span>`}
    `,
  );
}

const attachButton = (title: string) =>
  iconButton(
    isAttaching() ? 'loader' : 'paperclip',
    title,
    html`id="attachBtn" aria-busy="${String(isAttaching())}"`,
  );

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
function drawSendButton(chat: ChatRecord | undefined) {
  const hasText = composerText().trim() !== '';
  const records = !hasText && !writing.edit && takesFiles(chat);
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
