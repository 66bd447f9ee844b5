/** A document of the open chat, beside the conversation. It is only read here. */
import { categoryOf } from '../../../shared/file-formats.ts';
import { isLocalChat } from '../../../shared/messages/chats.ts';
import type { Message } from '../../../shared/messages/kinds.ts';
import { nameApart, senderOf } from '../../people.ts';
import { API, activeChat, type ChatRecord, quietly } from '../../state.ts';
import { tellModal } from '../../ui/dialogs.ts';
import { fileBadge } from '../../ui/file-badge.ts';
import { fmtBytes, fmtReadAt } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { type IconName, icon, iconButton } from '../../ui/icons.ts';
import { openLayer } from '../../ui/layers.ts';
import { on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import type { ViewerApi, ViewerHandle } from '../../viewer/contract.ts';
import { FileViewer } from '../../viewer/viewer.ts';
import { messageById } from '../log.ts';
import { fileOf, isViewable, shelf } from './documents.ts';
import { openOutside, runFileAction } from './files.ts';
import './sheet.css';

/** False when the message has no file that can be shown here. */
export function tryOpenFileSheet(messageId: string): boolean {
  const chat = activeChat();
  const message = messageById(chat, messageId);
  if (!chat || !isViewable(message)) return false;
  void openFileSheet(chat, message);
  return true;
}

const { readText, readBinary, readDocText, stat } = API.fm.recv;
const received: ViewerApi = { readText, readBinary, readDocText, stat };

async function openFileSheet(chat: ChatRecord, message: Message<'file'>) {
  const { id } = message;
  let isOpen = true;
  let handle: ViewerHandle | undefined;
  const { element, close } = openLayer(sheetHtml(chat, message), {
    id: 'fileSheet',
    clickOutside: true,
    closed() {
      isOpen = false;
      handle?.destroy();
    },
  });
  async function reveal(show = shelf.show!) {
    const listed = await quietly(API.fm.recv.locate(id));
    const reason = listed ? '' : await whyUnlisted(id);
    if (!isOpen) return;
    advise(element, reason);
    if (!listed) return;
    close();
    await show(listed.path);
  }
  on(element, 'click', {
    '[data-do="close"]': close,
    '[data-do="open"]': () => openOutside(id),
    '[data-do="reveal"]': () => reveal(),
    '[data-do="fetch"]': () => {
      close();
      return runFileAction('accept', id);
    },
  });

  void quietly(API.fm.recv.editedTs(id)).then(ts => {
    if (isOpen && ts && !isLocalChat(chat.id)) tellEdited(element, chat, message, ts);
  });

  const body = element.querySelector<HTMLElement>('.sheet-body')!;
  const found = await quietly(stat(id));
  if (!isOpen) return;
  if (!found?.ok) {
    const isGone = found?.error === 'notFound';
    element.querySelector<HTMLElement>('.sheet-actions')!.hidden = isGone;
    return render(
      body,
      html`<p class="meta">${t(isGone ? 'fm.err.notFound' : 'fm.sheet.unavailable')}</p>
        ${isGone && !message.out && html`<button class="button solid" data-do="fetch">${icon('download', 16)}${t('file.retryDownload')}</button>`}`,
    );
  }
  element.addEventListener('keydown', event => {
    if (!(event.ctrlKey || event.metaKey) || event.key.toLowerCase() !== 'f') return;
    event.preventDefault(); // a browser finds only what is drawn, and says that the rest isn't there
    advise(element, t('fm.sheet.searchOutside'));
  });
  void shelf.noteRead?.(id);
  const { size, mtimeMs } = found;
  const file = { ...fileOf(message), size, mtimeMs };
  const mounted = await FileViewer.render(body, {
    file,
    api: received,
    onRequestOpenExternal: () => openOutside(id),
    editElsewhere: shelf.show && {
      hint: t('fm.sheet.editInDocs'),
      label: t('fm.sheet.reveal'),
      run: () => reveal(),
    },
    fillIn: shelf.fillIn && (() => reveal(shelf.fillIn)),
  });
  if (isOpen) handle = mounted;
  else mounted.destroy();
}

function advise(sheet: HTMLElement, text: string) {
  const note = sheet.querySelector<HTMLElement>('.sheet-advice')!;
  note.textContent = text;
  note.hidden = !text;
}

/** One would take it for what the sender wrote, or for what the others have. */
function tellEdited(sheet: HTMLElement, chat: ChatRecord, message: Message<'file'>, ts: number) {
  const note = sheet.querySelector<HTMLElement>('.sheet-edited')!;
  const time = fmtReadAt(ts);
  note.textContent = message.out
    ? t('fm.sheet.editedSent', { time })
    : t('fm.sheet.editedReceived', { time, name: senderOf(message) ?? nameApart(chat) });
  note.hidden = false;
}

function sheetHtml(chat: ChatRecord, message: Message<'file'>): Html {
  const { name, size } = message.file!;
  const facts = [originOf(chat, message), fmtBytes(size), t('fm.sheet.readOnly')].join(' · ');
  return html`
    <section class="sheet" role="dialog" aria-modal="true" aria-labelledby="sheetName">
      <header class="bar">
        ${fileBadge(categoryOf(name)!)}
        <div class="sheet-facts">
          <h2 class="ellipsis" id="sheetName" title="${name}">${name}</h2>
          <p class="meta ellipsis" title="${facts}">${facts}</p>
        </div>
        <div class="sheet-actions">
          ${action('open', 'external-link', t('fm.action.open'))}
          ${shelf.show && action('reveal', 'folder-open', t('fm.sheet.reveal'))}
        </div>
        ${iconButton('x', t('modal.close'), html`data-do="close"`)}
      </header>
      <p class="sheet-note sheet-edited" role="status" hidden></p>
      <p class="sheet-note sheet-advice" role="status" hidden></p>
      <div class="sheet-body" tabindex="-1" autofocus><p class="meta">${t('fm.viewer.loading')}</p></div>
    </section>`;
}

/** Where there is little room only the sign is seen. */
const action = (what: string, sign: IconName, text: string): Html =>
  html`<button class="button" data-do="${what}" title="${text}" aria-label="${text}">${icon(sign, 16)}<span>${text}</span></button>`;

function originOf(chat: ChatRecord, message: Message<'file'>): string {
  if (message.out) return t('fm.src.sentTo', { chat: nameApart(chat) });
  if (chat.kind !== 'group') return t('fm.src.from', { name: nameApart(chat) });
  return t('fm.src.fromGroup', { name: senderOf(message) ?? '?', chat: chat.name });
}

/** Comes to the message's document in the library, or says why it isn't there. */
export async function showInLibrary(messageId: string) {
  const listed = await quietly(API.fm.recv.locate(messageId));
  if (listed) await shelf.show!(listed.path);
  else await tellModal({ title: t('fm.sheet.reveal'), desc: await whyUnlisted(messageId) });
}

/** One that was moved to the bin isn't brought back by adding its folder. */
async function whyUnlisted(messageId: string): Promise<string> {
  const found = await quietly(stat(messageId));
  const isGone = found && !found.ok && found.error === 'notFound';
  return t(isGone ? 'fm.err.notFound' : 'fm.sheet.notIndexed');
}
