/**
 * The timeline's rows stand in blocks, and only the blocks near what is seen have any: the others keep their height.
 * So a history costs the same however long it is.
 */
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import { placeTs } from '../../../shared/messages/log.ts';
import { activeChat, type ChatRecord } from '../../state.ts';
import { dayLabel } from '../../ui/format.ts';
import { html } from '../../ui/html.ts';
import { append, render } from '../../ui/render.ts';
import { pageZoom } from '../../ui/zoom.ts';
import { messageById } from '../log.ts';
import { buildRenderUnits, isShown, unitsHtml } from './units.ts';

/** Pixels above and below the view within which rows are drawn. */
export const DRAWN_AHEAD = 1500;

/** The messages of each block that can be seen. */
const contents = new WeakMap<Element, StoredMessage[]>();
let nearView: IntersectionObserver;

export const list = () => document.getElementById('messageList')!;
export const messagesOf = (block: Element | null | undefined): StoredMessage[] =>
  (block && contents.get(block)) ?? [];

export const drawnRows = () => [...list().querySelectorAll<HTMLElement>('.msg-row')];
/** The drawn row of a message, or the tile of a picture in an album. */
export const rowOf = (messageId: string): HTMLElement | null => document.getElementById(`m:${messageId}`);
/** The same, or the album that has no tile for the picture. */
export const rowWith = ({ id, albumId }: StoredMessage): HTMLElement | null =>
  rowOf(id) ?? (albumId ? document.getElementById(`album:${albumId}`) : null);

export function watchBlocks(timeline: Element) {
  nearView = new IntersectionObserver(
    entries => {
      const chat = activeChat();
      for (const { target, isIntersecting, boundingClientRect } of entries) {
        if (!chat || !target.isConnected) continue;
        if (isIntersecting) {
          if (!target.hasChildNodes()) drawBlock(chat, target);
          continue;
        }
        // Behind another screen nothing has a height, and whoever comes back finds the place where they were.
        const { height } = boundingClientRect;
        if (height && target.nextElementSibling && !isInUse(target))
          clear(target as HTMLElement, height / pageZoom());
      }
    },
    { root: timeline, rootMargin: `${DRAWN_AHEAD}px 0px` },
  );
}

/** Somebody reads it with the keyboard, or is selecting text through it. */
const isInUse = (block: Element): boolean =>
  block.contains(document.activeElement) || !!getSelection()?.containsNode(block, true);

function clear(block: HTMLElement, height: number) {
  render(block, html``);
  block.style.height = `${height}px`;
}

export const clearBlocks = () => render(list(), html``);

export function openBlock(messages: readonly StoredMessage[], where: 'start' | 'end'): HTMLElement {
  append(list(), html`<div class="msg-block"></div>`, where);
  const block = (where === 'end' ? list().lastElementChild : list().firstElementChild) as HTMLElement;
  contents.set(block, messages.filter(isShown));
  nearView.observe(block);
  return block;
}

export function drawBlock(chat: ChatRecord, block: Element) {
  const messages = messagesOf(block);
  const above = messagesOf(block.previousElementSibling).at(-1);
  const [below] = messagesOf(block.nextElementSibling);
  render(block, unitsHtml(buildRenderUnits(chat, messages), above ? dayLabel(placeTs(above)) : '', below));
  (block as HTMLElement).style.height = '';
}

export function redrawBlocks(chat: ChatRecord) {
  for (const block of list().children) if (block.hasChildNodes()) drawBlock(chat, block);
}

/** Redraws the blocks of some messages and of their albums, whose rows stand where the first pictures do. */
export function redrawAround(chat: ChatRecord, changed: readonly StoredMessage[]) {
  const isChanged = new Set<unknown>(changed.flatMap(one => [one, one.albumId ?? one]));
  for (const block of list().children) {
    const messages = messagesOf(block);
    if (!messages.some(one => isChanged.has(one) || isChanged.has(one.albumId))) continue;
    contents.set(
      block,
      messages.filter(one => messageById(chat, one.id)),
    );
    if (block.hasChildNodes() || !block.nextElementSibling) drawBlock(chat, block);
  }
}

/** Draws the rows of a message that stands out of sight, and whatever will be near it in the view. */
export function drawBlocksAround(chat: ChatRecord, message: StoredMessage) {
  const blocks = [...list().children];
  const at = blocks.findIndex(block => messagesOf(block).includes(message));
  for (const block of blocks.slice(Math.max(0, at - 2), at + 3))
    if (!block.hasChildNodes()) drawBlock(chat, block);
}
