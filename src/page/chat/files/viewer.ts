/** Shows pictures in full: one, an album, or every picture of a chat. */
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import { type ChatRecord, findChat, state } from '../../state.ts';
import { html } from '../../ui/html.ts';
import { iconButton } from '../../ui/icons.ts';
import { type Layer, openLayer } from '../../ui/layers.ts';
import { mediaChanged, mediaUrl } from '../../ui/media.ts';
import { on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { albumOf, messageById } from '../log.ts';
import { openMessageMenu } from '../menus/message.ts';
import { photosOf } from '../panel/collections.ts';
import { jumpToMsg } from '../timeline/jump.ts';
import { refreshBubble } from '../timeline/timeline.ts';
import { openOutside } from './files.ts';
import './viewer.css';

let shown: { chatId: string; ids: string[]; index: number; layer: Layer } | null = null;

const isDownloaded = (message: StoredMessage) =>
  message.kind === 'image' && !message.deleted && message.file?.fstate === 'done';

/** The picture, or the whole album it belongs to. */
export function openImageLightbox(chat: ChatRecord, message: StoredMessage) {
  if (!isDownloaded(message)) return;
  const pictures = albumOf(chat, message)?.filter(isDownloaded) ?? [message];
  showLightbox(chat.id, idsOf(pictures), message.id);
}

/** Every downloaded picture of the loaded messages, newest first. */
export const openMediaGalleryLightbox = (chat: ChatRecord, startId: string) =>
  showLightbox(chat.id, idsOf(photosOf(chat)), startId);

const idsOf = (pictures: readonly StoredMessage[]) => pictures.map(picture => picture.id);

function showLightbox(chatId: string, ids: string[], startId: string) {
  if (!ids.length) return;
  closeLightbox();
  const layer = openLayer(
    html`<div class="lightbox" role="dialog" aria-modal="true" aria-label="${t('lightbox.label')}" tabindex="-1"></div>`,
    {
      id: 'lightbox',
      closed: () => {
        shown = null;
      },
    },
  );
  shown = { chatId, ids, index: Math.max(0, ids.indexOf(startId)), layer };
  on(layer.element, 'click', {
    '#lightboxPrev': () => lightboxStep(-1),
    '#lightboxNext': () => lightboxStep(1),
    '#lightboxJump': () => {
      const id = currentId();
      closeLightbox();
      if (id) jumpToMsg(id);
    },
    '#lightboxOpenExternal': () => {
      const id = currentId()!;
      if (!outside.size) addEventListener('focus', lookAgain);
      outside.add(id);
      return openOutside(id);
    },
    img: () => {},
    '*': closeLightbox,
  });
  // Beyond the tiles of an album, a picture is seen only here.
  layer.element.addEventListener('contextmenu', event => {
    event.preventDefault();
    const chat = findChat(chatId);
    const message = messageById(chat, currentId());
    if (chat && message)
      openMessageMenu(chat, message, { x: event.clientX, y: event.clientY }, { before: closeLightbox });
  });
  layer.element.addEventListener('keydown', event => {
    if (event.key === 'ArrowLeft') lightboxStep(-1);
    if (event.key === 'ArrowRight') lightboxStep(1);
  });
  draw();
}

/** Pictures that were opened in another program, which may have drawn on them whenever the user comes back from it. */
const outside = new Set<string>();
function lookAgain() {
  for (const id of outside) {
    mediaChanged(id);
    if (state.activeId) refreshBubble(state.activeId, id);
  }
  draw();
}

const closeLightbox = () => shown?.layer.close();

const currentId = () => shown?.ids[shown.index];

/** Goes round at both ends. */
function lightboxStep(delta: number) {
  if (!shown) return;
  const count = shown.ids.length;
  shown.index = (shown.index + delta + count) % count;
  draw();
}

function draw() {
  if (!shown) return;
  const { chatId, ids, index, layer } = shown;
  const message = messageById(findChat(chatId), ids[index]);
  const address = message && isDownloaded(message) ? mediaUrl(message.id, 'file') : '';
  // Recalled or deleted while it was looked at.
  if (!address) return closeLightbox();
  const several = ids.length > 1;
  const name = message?.kind === 'image' ? message.file?.name : '';
  render(
    layer.element.firstElementChild!,
    html`
      <header>
        ${several && html`<span>${index + 1}/${ids.length}</span>`}
        <b class="ellipsis" title="${name}">${name}</b>
        ${iconButton('message-square', t('lightbox.jumpTitle'), html`id="lightboxJump"`)}
        ${iconButton('external-link', t('lightbox.openExternalTitle'), html`id="lightboxOpenExternal"`)}
        ${iconButton('x', t('lightbox.closeTitle'), html`id="lightboxClose"`)}
      </header>
      ${several && iconButton('chevron-left', t('lightbox.prevTitle'), html`id="lightboxPrev" data-steps`)}
      <img data-key="${message?.id}" src="${address}" alt="${name}">
      ${several && iconButton('chevron-right', t('lightbox.nextTitle'), html`id="lightboxNext" data-steps`)}
    `,
  );
}
