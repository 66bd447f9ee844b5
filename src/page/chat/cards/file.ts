/** Files and pictures, on their way and complete. */
import type { Message, StoredFile, StoredMessage } from '../../../shared/messages/kinds.ts';
import type { TextKey } from '../../../shared/texts.ts';
import { isPerson, nameNow, othersIn } from '../../people.ts';
import { type ChatRecord, findChat } from '../../state.ts';
import { fileNameHtml } from '../../ui/file-name.ts';
import { fmtBytes } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { type IconName, icon, iconButton } from '../../ui/icons.ts';
import { mediaUrl } from '../../ui/media.ts';
import { t } from '../../ui/texts.ts';
import { isDocument } from '../files/documents.ts';

export const percentOf = (file: Pick<StoredFile, 'received' | 'size'>): number =>
  file.size > 0 ? Math.min(100, Math.round((file.received / file.size) * 100)) : 0;

export const downloadText = (file: Pick<StoredFile, 'received' | 'size'>): string =>
  `${fmtBytes(file.received)} / ${fmtBytes(file.size)} · ${percentOf(file)}%`;

interface Stage {
  icon: IconName;
  act?: 'open' | 'accept';
  text: string;
}

/** Who has an own file, and who hasn't yet: the ticks beside it only tell of its message. */
function fetchedText(chat: ChatRecord | undefined, { remoteDone, fetchedBy }: StoredFile): string {
  const others = othersIn(chat);
  const known = new Set(fetchedBy);
  const missing = others.filter(({ deviceId }) => !known.has(deviceId));
  const isForOne = !!chat && isPerson(chat);
  if (isForOne ? remoteDone : fetchedBy && !missing.length) return t('file.receivedByPeer');
  if (!remoteDone) return isForOne || others.length ? t('file.notFetched') : '';
  const names = missing.map(({ deviceId, name }) => nameNow(deviceId, name)).join(', ');
  return fetchedBy ? t('file.notFetchedBy', { names }) : '';
}

/** Files are fetched from their sender's computer. */
const isSenderAway = ({ from, peerId }: StoredMessage) => findChat(from ?? peerId)?.online === false;

/** What a file's card says and does. An own file is complete from the start. */
function stageOf(message: StoredMessage, file: StoredFile): Stage {
  const { out, peerId } = message;
  const size = fmtBytes(file.size);
  const toFetch = (text: TextKey) => `${size} · ${t(isSenderAway(message) ? 'file.senderAway' : text)}`;
  switch (file.fstate) {
    case 'offered':
      return { icon: 'download', act: 'accept', text: toFetch('file.clickToDownload') };
    case 'downloading':
      return { icon: 'file', text: downloadText(file) };
    case 'failed':
      return { icon: 'rotate-cw', act: 'accept', text: toFetch('file.errorRetry') };
    case 'done': {
      const end = out ? fetchedText(findChat(peerId), file) : t('file.downloaded');
      return { icon: 'file', act: 'open', text: [size, end].filter(Boolean).join(' · ') };
    }
  }
  return { icon: 'file', text: size };
}

export const captionHtml = (text: string, meta: Html): Html | false =>
  text !== '' && html`<div class="msg-text selectable">${text}${meta}</div>`;

export function fileCardHtml(message: Message<'file'>, meta: Html): Html {
  const { file, text } = message;
  if (!file) return html`<div class="msg-text">${t('file.defaultName')}${meta}</div>`;
  const stage = stageOf(message, file);
  const name = file.name || t('file.defaultName');
  const facts = html`<span class="slip-icon">${icon(stage.icon)}</span><span class="file-facts"><b>${fileNameHtml(name)}</b><span class="file-sub" title="${stage.text}">${stage.text}</span></span>`;
  return html`<div class="file-card" ${isDocument(message) && html`draggable="true"`}>${
    stage.act
      ? html`<button class="file-main file-act" data-act="${stage.act}">${facts}</button>`
      : html`<div class="file-main">${facts}</div>`
  }${!text && meta}${
    file.fstate === 'done' &&
    iconButton('folder', t('file.openFolderTitle'), html`data-act="folder"`, { look: 'file-act', size: 18 })
  }</div>${
    file.fstate === 'downloading' &&
    html`<progress class="progress" max="100" value="${percentOf(file)}"></progress>`
  }${captionHtml(text, meta)}`;
}

/** The picture in the size of its card once it is here, else the small one of its message, else nothing. */
function pictureUrl(message: Message<'image'>): string {
  const { file, id } = message;
  return (file?.fstate === 'done' && mediaUrl(id, 'preview')) || previewUrl(message);
}
/** The small preview of a picture, or nothing where there is none. */
export const previewUrl = ({ file, id }: Message<'image'>): string => {
  if (!file?.thumb) return '';
  return file.thumb.startsWith('data:image/') ? file.thumb : mediaUrl(id, 'thumb');
};

/** The room that each single picture takes, as soon as it or its small preview has been seen: then nothing moves. */
const rooms = new Map<string, string>();
/** Of a picture, as in its styles. */
const MAX_HEIGHT = 420;
const MOST_NEED = 338;
export function keepRoom(picture: HTMLImageElement, messageId: string) {
  const { naturalWidth, naturalHeight } = picture;
  // Of a small preview only the proportions count.
  const width = picture.closest('.photo-open') ? naturalWidth : MOST_NEED;
  const highest = (MAX_HEIGHT * naturalWidth) / naturalHeight;
  const room = `width: ${Math.min(width, highest)}px; aspect-ratio: ${naturalWidth} / ${naturalHeight}`;
  rooms.set(messageId, room);
  picture.style.cssText = room;
}

/** Pictures that have been seen. Until then their small preview stands behind them: a new album takes seconds to draw. */
const seen = new Set<string>();
export function pictureSeen(button: HTMLElement) {
  seen.add(button.dataset.msg!);
  button.parentElement!.removeAttribute('style');
}

/** It isn't here yet. */
export const isWaiting = ({ file }: Message<'image'>): boolean => !!file && file.fstate !== 'done';

/** A picture in its frame, with what can be done about one that isn't here yet. */
export function photoHtml(message: Message<'image'>, extra?: Html | false, room?: string): Html {
  const { file, id } = message;
  const url = pictureUrl(message);
  const picture = url
    ? html`<img src="${url}" alt="${file?.name}" title="${file?.name}" decoding="async" ${room && html`style="${room}"`}>`
    : html`<span class="photo-empty">${icon('image')}</span>`;
  const behind = file?.fstate === 'done' && !seen.has(id) && previewUrl(message);
  const style = behind && html`style="background-image: url(${JSON.stringify(behind)})"`;
  return html`<div class="photo" ${style}>${
    file?.fstate === 'done' ? html`<button class="photo-open" data-msg="${id}">${picture}</button>` : picture
  }${extra}${isWaiting(message) && waitingHtml(message, file!)}</div>`;
}

const waitingHtml = (message: Message<'image'>, file: StoredFile): Html =>
  file.fstate === 'downloading'
    ? html`<span class="photo-wait">${percentOf(file)}%</span>`
    : fetchButton(message, 'photo-wait', t('file.downloadImage', { size: fmtBytes(file.size) }));

/** For what isn't here, though it comes by itself as a rule. */
export function fetchButton(message: Message<'image' | 'voice'>, look: string, text: string): Html {
  const [sign, label]: [IconName, string] = isSenderAway(message)
    ? ['clock', t('file.senderAway')]
    : message.file?.fstate === 'failed'
      ? ['rotate-cw', t('file.retryDownload')]
      : ['download', text];
  return html`<button class="${look} file-act" data-act="accept" title="${label}" aria-label="${label}">${icon(sign)}</button>`;
}

export const photoCardHtml = (message: Message<'image'>, meta: Html): Html =>
  html`${photoHtml(message, !message.text && meta, rooms.get(message.id))}${captionHtml(message.text, meta)}`;
