/**
 * The scrolling column of the open chat. The newest loaded messages are drawn at first; the others follow, from memory
 * and then from the back end, as the user scrolls up.
 */
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import { API, activeChat, answerOf, type ChatRecord } from '../../state.ts';
import { dayLabel } from '../../ui/format.ts';
import { html } from '../../ui/html.ts';
import { everyFrame, on } from '../../ui/on.ts';
import { append, render, replace } from '../../ui/render.ts';
import { messageAppended } from '../assistance.ts';
import { keepRoom, previewUrl } from '../cards/file.ts';
import { metaHtml } from '../cards/parts.ts';
import { albumPhotos, messageById, messagesAbout, refOf, subjectMessage } from '../log.ts';
import {
  clearBlocks,
  DRAWN_AHEAD,
  drawBlock,
  drawnRows,
  list,
  messagesOf,
  openBlock,
  redrawAround,
  redrawBlocks,
  rowOf,
  rowWith,
  watchBlocks,
} from './blocks.ts';
import { unfoldText } from './format.ts';
import { keysChanged } from './issue-keys.ts';
import { followEnd, keepView, root, scrollTo, scrollToEnd, stayHere, watchScrolling } from './scroll.ts';
import { albumOf, isShown, unitHtml } from './units.ts';
import './timeline.css';

/** Messages in a block. */
const BLOCK = 40;
/** Messages that the back end gives at once: this many, later as many as are here. So a few pages hold years. */
const PAGE = 300;
/** Pixels from the top at which the back end is asked for older messages. */
const NEAR_TOP = 60;

/** Loaded messages of the open chat that have no block yet; they stand above the others. */
let undrawn = 0;
export const hasUndrawn = (): boolean => undrawn > 0;

export function setUpTimeline() {
  const timeline = root();
  // At the end is drawn what isn't a message yet, such as an answer being written.
  render(timeline, html`<div id="messageList"></div><div id="timelineEnd"></div>`);
  watchBlocks(timeline);
  watchScrolling(timeline, top => {
    const chat = activeChat();
    if (chat && top <= (undrawn ? DRAWN_AHEAD : NEAR_TOP)) void loadOlderMessages(chat);
  });
  timeline.addEventListener('error', showPreview, true);
  timeline.addEventListener('load', pictureLoaded, true);
  on(timeline, 'keydown', { '#messages': (_, event) => moveFocus(event) });
  keysChanged.on(() => {
    const chat = activeChat();
    if (chat) redrawBlocks(chat);
  });
}

/** The file of a picture may have gone from the disk; its small preview is still there. */
function showPreview({ target: picture }: Event) {
  if (!(picture instanceof HTMLImageElement)) return;
  const message = messageById(activeChat(), picture.closest<HTMLElement>('[data-msg]')?.dataset.msg);
  const url = message?.kind === 'image' && previewUrl(message);
  if (url && url !== picture.getAttribute('src')) picture.src = url;
}

function pictureLoaded({ target: picture }: Event) {
  const photo = (picture as Element).closest('.bubble > .photo');
  const id = photo?.closest<HTMLElement>('.msg-row')?.dataset.id;
  if (id && picture instanceof HTMLImageElement) keepRoom(picture, id);
}

/** The arrow keys go from message to message, where the menu key opens what can be done with it. */
function moveFocus(event: KeyboardEvent) {
  const step = event.key === 'ArrowUp' ? -1 : event.key === 'ArrowDown' ? 1 : 0;
  if (!step) return;
  const rows = drawnRows();
  const at = rows.indexOf((event.target as Element).closest<HTMLElement>('.msg-row')!);
  const next = at < 0 ? rows.at(-1) : rows[at + step];
  if (!next) return;
  event.preventDefault();
  next.focus();
}

/** Draws the newest loaded messages and goes to their end. */
export function renderMessages(chat: ChatRecord) {
  if (chat !== activeChat()) return;
  const messages = chat.messages ?? [];
  undrawn = blockStart(chat, messages.length);
  clearBlocks();
  drawBlock(chat, openBlock(messages.slice(undrawn), 'end'));
  scrollToEnd();
}

/** Where the block begins that ends at a place of the loaded messages. It never cuts an album. */
function blockStart(chat: ChatRecord, end: number): number {
  const messages = chat.messages ?? [];
  const start = Math.max(0, end - BLOCK);
  const [first] = albumPhotos(chat, messages[start]?.albumId);
  return first ? Math.min(start, messages.indexOf(first)) : start;
}

/** A card shows what its votes, answers and changes add up to. */
function refreshWhatItIsAbout(chat: ChatRecord, message: StoredMessage) {
  const ref = refOf(message);
  if (ref !== undefined) refreshBubble(chat.id, subjectMessage(chat, ref)?.id ?? ref);
}

/** Redraws a message of a chat that was changed, taken back or deleted, and whatever tells of it. */
export function refreshAfterChange(chat: ChatRecord, message: StoredMessage) {
  refreshBubble(chat.id, message.id);
  refreshWhatItIsAbout(chat, message);
  if (message.kind === 'task')
    for (const { id } of messagesAbout(chat, message.task.taskId)) refreshBubble(chat.id, id);
}

/** Shows a message that has just come into the open chat. Where it stands between others, what is seen stays in place. */
export function showMessage(chat: ChatRecord, message: StoredMessage) {
  const place = chat.messages!.lastIndexOf(message);
  const isAbove = undrawn > 0 && place <= undrawn;
  if (isAbove) undrawn++;
  refreshWhatItIsAbout(chat, message);
  if (isAbove || !isShown(message)) return;
  const next = chat.messages!.slice(place + 1).find(isShown);
  const block = next && [...list().children].find(one => messagesOf(one).includes(next));
  if (block) {
    messagesOf(block).splice(messagesOf(block).indexOf(next), 0, message);
    inserted.push(message);
    return drawSoon();
  }
  appendRow(chat, message);
  followEnd();
  messageAppended(message);
}

/** After a weekend hundreds come at once, and each would draw the same rows anew. */
let inserted: StoredMessage[] = [];
const drawSoon = everyFrame(drawInserted);
export function drawInserted() {
  const messages = inserted;
  inserted = [];
  const chat = activeChat();
  if (chat && messages.length) keepView(() => redrawAround(chat, messages));
}

function appendRow(chat: ChatRecord, message: StoredMessage) {
  let block = list().lastElementChild!;
  const above = messagesOf(block).at(-1);
  const last = block.lastElementChild as HTMLElement | null;
  if (messagesOf(block).length >= BLOCK) block = openBlock([], 'end');
  messagesOf(block).push(message);
  // The first message after midnight also turns "today" above it into "yesterday".
  if (albumOf(chat, message) || !above || dayLabel(above.ts) !== dayLabel(message.ts))
    return redrawAround(chat, [message]);
  if (last?.classList.contains('out') === message.out && last.dataset.from === (message.from ?? ''))
    last.classList.remove('tail');
  append(block, unitHtml(message, true));
}

/** Redraws one message of the open chat in place; its row goes when the message is no longer loaded. */
export function refreshBubble(chatId: string, messageId: string) {
  const chat = activeChat();
  if (chat?.id !== chatId) return;
  const row = rowOf(messageId);
  const message = messageById(chat, messageId);
  // A line that was taken back becomes a bubble: then the message below it may need its name.
  const isOther = row?.classList.contains('service') && message?.deleted;
  if (message && row?.classList.contains('msg-row') && !isOther && !albumOf(chat, message)) {
    const hadFocus = row.contains(document.activeElement);
    replace(row, unitHtml(message, row.classList.contains('tail')));
    // The pressed button may have nothing more to do, and be gone.
    if (hadFocus && !row.contains(document.activeElement)) row.focus({ preventScroll: true });
    return;
  }
  const held = message ?? messagesOf(row?.closest('.msg-block')).find(one => one.id === messageId);
  const next = !message && row?.contains(document.activeElement) && besideRow(row);
  if (held && (row || !message)) redrawAround(chat, [held]);
  if (next) next.focus();
}

/** Whoever asks for the rest of a long text reads on where they are, also in the last message. */
export function showWhole(chatId: string, messageId: string) {
  stayHere();
  unfoldText(messageId);
  refreshBubble(chatId, messageId);
}

/** Where reading with the keyboard goes on when a row is gone. */
function besideRow(row: HTMLElement): HTMLElement {
  const rows = drawnRows();
  const at = rows.indexOf(row);
  return rows[at + 1] ?? rows[at - 1] ?? root();
}

/** Redraws only the time and the delivery mark of a message. */
export function updateMessageDom(message: StoredMessage) {
  const chat = activeChat();
  const meta = rowWith(message)?.closest('.msg-row')?.querySelector('.msg-meta');
  if (chat && meta) replace(meta, metaHtml(albumOf(chat, message)?.at(-1) ?? message));
}

type Load = (chat: ChatRecord) => Promise<boolean>;

/** Whoever asks again while a chat loads waits for the same answer. */
function oneAtATime(load: Load): Load {
  const running = new WeakMap<ChatRecord, Promise<boolean>>();
  return chat => {
    const answer = running.get(chat) ?? load(chat).finally(() => running.delete(chat));
    running.set(chat, answer);
    return answer;
  };
}

/** Draws older messages above the others, so that what is seen stays in place; answers whether there were any. */
const loadOlderMessages = oneAtATime(async chat => {
  while (chat === activeChat()) {
    if (!undrawn && !(await fetchOlder(chat))) return false;
    // A page may hold nothing but votes, reactions and receipts.
    if (addOlder(chat)) return true;
  }
  return false;
});

/** Puts the next page of the open chat before what is loaded; answers whether there was any. */
export const fetchOlder = oneAtATime(async chat => {
  const { messages } = chat;
  if (!messages?.length || !chat.hasMoreOlder) return false;
  const limit = Math.max(PAGE, messages.length);
  const page = await answerOf(API.getMessages(chat.id, { before: messages[0]!.id, limit }));
  if (!page || chat !== activeChat() || messages !== chat.messages) return false;
  chat.hasMoreOlder = page.hasMore;
  chat.messages = [...page.items, ...messages];
  undrawn += page.items.length;
  return page.items.length > 0;
});

/** About the height of a message, for blocks that were never drawn. */
const ROW_HEIGHT = 60;

/**
 * Puts one more block above the others, or all down to a place of the loaded messages, so that what is seen stays in
 * place. Only the uppermost gets rows; answers whether it has any.
 */
export function addOlder(chat: ChatRecord, until = undrawn - 1): boolean {
  const timeline = root();
  const { scrollHeight, scrollTop } = timeline;
  const below = list().firstElementChild;
  while (undrawn > until) {
    const end = undrawn;
    undrawn = blockStart(chat, end);
    const messages = chat.messages!.slice(undrawn, end).filter(isShown);
    if (messages.length) openBlock(messages, 'start').style.height = `${messages.length * ROW_HEIGHT}px`;
  }
  const top = list().firstElementChild;
  if (!top || top === below) return false;
  drawBlock(chat, top);
  // What now continues the day or the album above it is drawn anew.
  if (below?.hasChildNodes()) drawBlock(chat, below);
  scrollTo(scrollTop + timeline.scrollHeight - scrollHeight);
  return true;
}

/** Loads older messages until there is something to scroll, for only scrolling asks for more. */
export async function fillTimeline(chat: ChatRecord) {
  const isShort = () => root().clientHeight > 0 && root().scrollHeight <= root().clientHeight;
  while (isShort() && (await loadOlderMessages(chat)));
}
