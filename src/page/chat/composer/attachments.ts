/** Files on their way into a chat: chosen, dropped anywhere on the window, or pasted. */
import { WITH_FOLDER } from '../../../shared/bridge/drop.ts';
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import type { TextKey } from '../../../shared/texts.ts';
import { nameApart, takesFiles } from '../../people.ts';
import { API, activeChat, type ChatRecord, quietly } from '../../state.ts';
import { firstNames } from '../../ui/format.ts';
import { html } from '../../ui/html.ts';
import { icon } from '../../ui/icons.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { appToast, toastWhile } from '../../ui/toast.ts';
import { isChatSeen } from '../reading.ts';
import { pushSentMessages } from '../sent.ts';
import { writingChanged } from './writing.ts';

let attaching = 0;
/** Files are on their way: a large one is copied for a while before its message is there. */
export const isAttaching = (): boolean => attaching > 0;

/** Shows what was sent, and says so when something of it wasn't. */
async function show(
  sending: Promise<(StoredMessage | null)[]>,
  expected = 0,
  failure: TextKey = 'composer.filesFailed',
) {
  attaching++;
  writingChanged();
  const sent = await quietly(sending);
  attaching--;
  writingChanged();
  if (sent) pushSentMessages(sent);
  if (!sent || sent.length < expected || sent.includes(null)) appToast(t(failure));
}

/** The system's file dialog, for the open chat. */
export async function attachFiles() {
  const chat = activeChat();
  if (!takesFiles(chat)) return;
  const sending = API.pickFiles(chat.id);
  // The window is back when the user has chosen.
  addEventListener('focus', () => void quietly(toastWhile(t('composer.preparing'), sending)), { once: true });
  await show(sending);
}

/** For the bulletin and the assistant, a group that was left, and a chat behind another screen. */
function whyNoFiles(): string {
  const chat = isChatSeen() ? activeChat() : undefined;
  if (!chat) return t('drop.noChatHint');
  return t(chat.left ? 'composer.closedPlaceholder' : 'composer.textOnly');
}

/**
 * Pictures in the clipboard are sent, but no other files: who presses two keys may not know any more what they copied.
 * Everything else is pasted as text, also cells, which bring a picture of them.
 */
export async function pasteFiles(event: ClipboardEvent) {
  const chat = activeChat();
  const files = [...(event.clipboardData?.files ?? [])];
  if (!files.length || event.clipboardData!.getData('text/plain').trim()) return;
  event.preventDefault();
  if (!takesFiles(chat)) return appToast(whyNoFiles());
  const pictures = files.filter(({ type }) => type.startsWith('image/'));
  const others = files.filter(file => !pictures.includes(file));
  if (others.length) appToast(t('composer.pasteFiles', { names: firstNames(others, ', ') }));
  if (pictures.length) await sendPictures(chat.id, pictures);
}

async function sendPictures(chatId: string, pictures: File[]) {
  const paths = pictures.map(pathOf);
  if (!paths.includes('')) return show(API.sendFiles(chatId, paths));
  const send = async (picture: File) => [
    await API.pasteImage(chatId, new Uint8Array(await picture.arrayBuffer())),
  ];
  // Each is shown before the next one is sent: what becomes of a message is told only once.
  for (const picture of pictures) await show(send(picture));
}

/** Where dropped files go. A chat that lies behind another screen doesn't get them: nobody would notice. */
function dropChat(): ChatRecord | undefined {
  const chat = activeChat();
  return isChatSeen() && takesFiles(chat) ? chat : undefined;
}

/** Files dropped anywhere on the window go to the open chat. */
export function setUpFileDrop() {
  const overlay = document.createElement('div');
  overlay.id = 'dropOverlay';
  overlay.hidden = true;
  document.getElementById('overlays')!.append(overlay);

  const hide = () => {
    overlay.hidden = true;
  };

  // A picture dragged within the page also counts as a file for the browser.
  let fromPage = false;
  document.addEventListener('dragstart', () => {
    fromPage = true;
  });
  document.addEventListener('dragend', () => {
    fromPage = false;
  });
  document.addEventListener('dragenter', event => {
    if (fromPage || !overlay.hidden || !event.dataTransfer?.types.includes('Files')) return;
    const chat = dropChat();
    // The overlay hides the chat, and nothing is harder to take back than a file that went to somebody else.
    render(
      overlay,
      html`<div class="drop-here ${!chat && 'closed'}">${icon('upload')}<div>${chat ? t('drop.hint') : whyNoFiles()}${
        chat && html`<p class="drop-to">${nameApart(chat)}</p>`
      }</div></div>`,
    );
    overlay.hidden = false;
    // A busy computer may tell no end of a drag, but as long as it lasts, no pointer moves.
    document.addEventListener('pointermove', hide, { once: true });
  });
  document.addEventListener('dragleave', event => {
    // Every element that the pointer leaves is told; only outside the window there is no next one.
    if (!event.relatedTarget) hide();
  });
  // Otherwise a file dropped beside a chat would replace the page.
  document.addEventListener('dragover', event => event.preventDefault());
  document.addEventListener('drop', event => {
    event.preventDefault();
    hide();
    const chat = dropChat();
    if (!fromPage && chat) void sendDropped(chat.id, event.dataTransfer);
    else if (!fromPage && event.dataTransfer?.types.includes('Files')) appToast(whyNoFiles());
    fromPage = false; // its end isn't told when the picture was redrawn meanwhile
  });
}

async function sendDropped(chatId: string, dropped: DataTransfer | null) {
  const files = [...(dropped?.items ?? [])].filter(item => item.kind === 'file');
  const isFolder = (item: DataTransferItem) => !!item.webkitGetAsEntry()?.isDirectory;
  const hasFolder = files.some(isFolder) || !!dropped?.types.includes(WITH_FOLDER);
  const paths = files
    .filter(item => !isFolder(item))
    .map(item => pathOf(item.getAsFile()))
    .filter(path => path !== '');
  const sending = paths.length ? API.sendFiles(chatId, paths) : Promise.resolve([]);
  await show(
    toastWhile(t('composer.preparing'), sending),
    files.length,
    hasFolder ? 'composer.noFolders' : 'composer.filesFailed',
  );
}

function pathOf(file: File | null): string {
  try {
    return file ? API.getPathForFile(file) : '';
  } catch {
    return ''; // not everything that is dropped or pasted lies on the disk
  }
}
