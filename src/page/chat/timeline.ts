/**
 * The scrolling column of the open chat. Only the newest loaded messages are drawn at first; the rest follows, from
 * memory and then from the back end, as the user scrolls up. Rows stand in blocks, so that a new message costs the
 * browser one block and not the whole history.
 */
import type { StoredMessage } from '../../shared/messages/kinds.ts';
import { API, activeChat, type ChatRecord } from '../state.ts';
import { dayLabel } from '../ui/format.ts';
import { html } from '../ui/html.ts';
import { everyFrame, on } from '../ui/on.ts';
import { append, render, replace } from '../ui/render.ts';
import { metaHtml } from './cards/parts.ts';
import { albumPhotos, messageById, subjectMessage } from './log.ts';
import { answerOf } from './sent.ts';
import { albumOf, buildRenderUnits, dayHtml, isShown, unitHtml, unitsHtml } from './units.ts';
import './timeline.css';

/** Messages in a block. */
const BLOCK = 40;
/** Messages that the back end gives at once. */
const PAGE = 300;
/** Pixels from the top at which the back end is asked for older messages, and at which loaded ones are drawn. */
const NEAR_TOP = 60;
const DRAW_AHEAD = 1500;

/** Loaded messages of the open chat that stand above what is drawn. */
let undrawn = 0;
/** The messages of each block that can be seen. */
const contents = new WeakMap<Element, StoredMessage[]>();

const root = () => document.getElementById('messages')!;
const list = () => document.getElementById('messageList')!;

export function setUpTimeline() {
  const timeline = root();
  render(timeline, html`<div id="messageList"></div>`);
  timeline.addEventListener('scroll', scrolled, { passive: true });
  const sizes = new ResizeObserver(() => {
    if (isAtEnd) scrollToEnd();
  });
  sizes.observe(timeline);
  sizes.observe(list());
  on(timeline, 'keydown', { '#messages': (_, event) => moveFocus(event) });
}

/** While the end is in sight, it stays so: when a picture arrives, a card grows or the composer needs room. */
let isAtEnd = true;
let lastTop = 0;

function scrollToEnd() {
  isAtEnd = true;
  root().scrollTop = root().scrollHeight;
}

function scrolled() {
  const { scrollTop, scrollHeight, clientHeight } = root();
  // Only who scrolls up leaves the end; it also moves away while the timeline changes its size.
  if (scrollHeight - scrollTop - clientHeight < 4) isAtEnd = true;
  else if (scrollTop < lastTop) isAtEnd = false;
  lastTop = scrollTop;
  const chat = activeChat();
  if (chat && scrollTop <= (undrawn ? DRAW_AHEAD : NEAR_TOP)) void loadOlderMessages(chat);
}

/** The arrow keys go from message to message, where the menu key opens what can be done with it. */
function moveFocus(event: KeyboardEvent) {
  const step = event.key === 'ArrowUp' ? -1 : event.key === 'ArrowDown' ? 1 : 0;
  if (!step) return;
  const rows = [...list().querySelectorAll<HTMLElement>('.msg-row')];
  const at = rows.indexOf((event.target as Element).closest<HTMLElement>('.msg-row')!);
  const next = at < 0 ? rows.at(-1) : rows[at + step];
  if (!next) return;
  event.preventDefault();
  next.focus();
}

// Blocks

const emptyBlock = html`<div class="msg-block"></div>`;

/**
 * The browser skips blocks out of sight. It must have seen their height first, or the scroll bar would jump, and that
 * is noted at the end of the frame in which they were drawn.
 */
const settleBlocks = everyFrame(() =>
  requestAnimationFrame(() => {
    for (const block of list().children) block.classList.toggle('settled', !!block.nextElementSibling);
  }),
);

function drawBlock(chat: ChatRecord, block: Element) {
  const above = block.previousElementSibling && contents.get(block.previousElementSibling)?.at(-1);
  const [below] = (block.nextElementSibling && contents.get(block.nextElementSibling)) ?? [];
  const units = buildRenderUnits(chat, contents.get(block)!);
  render(block, unitsHtml(units, above ? dayLabel(above.ts) : '', below));
  settleBlocks();
}

/** Draws the newest loaded messages and goes to their end. */
export function renderMessages(chat: ChatRecord) {
  if (chat !== activeChat()) return;
  const messages = chat.messages ?? [];
  undrawn = blockStart(chat, messages.length);
  render(list(), emptyBlock);
  const block = list().firstElementChild!;
  contents.set(block, messages.slice(undrawn).filter(isShown));
  drawBlock(chat, block);
  scrollToEnd();
}

/** Where the block begins that ends at a place of the loaded messages. It never cuts an album. */
function blockStart(chat: ChatRecord, end: number): number {
  const messages = chat.messages ?? [];
  const start = Math.max(0, end - BLOCK);
  const [first] = albumPhotos(chat, messages[start]?.albumId);
  return first ? Math.min(start, messages.indexOf(first)) : start;
}

/** Draws one more block from memory, above the others and without moving them; answers whether it shows anything. */
function drawOlderBlock(chat: ChatRecord): boolean {
  const end = undrawn;
  undrawn = blockStart(chat, end);
  const messages = chat.messages!.slice(undrawn, end).filter(isShown);
  if (!messages.length) return false;
  const timeline = root();
  const { scrollHeight, scrollTop } = timeline;
  append(list(), emptyBlock, 'start');
  const block = list().firstElementChild!;
  contents.set(block, messages);
  drawBlock(chat, block);
  // What now continues the day or the album above it is drawn anew.
  if (block.nextElementSibling) drawBlock(chat, block.nextElementSibling);
  timeline.scrollTop = scrollTop + timeline.scrollHeight - scrollHeight;
  return true;
}

// Single messages

/** Shows a message that was just added to the open chat; does nothing for other chats. */
export function appendMessage(chat: ChatRecord, message: StoredMessage) {
  if (chat !== activeChat()) return;
  switch (message.kind) {
    case 'poll-vote':
      return refreshPollBubble(chat, message.pollVote.pollId);
    case 'event-rsvp':
      return refreshEventBubble(chat, message.eventRsvp.eventId);
    case 'reaction':
      return refreshBubble(chat.id, message.reaction.refId);
    case 'announce-read':
      return refreshBubble(chat.id, message.announceRead.refId);
    case 'note-update':
    case 'note-lock':
      return;
  }
  appendRow(chat, message);
  scrollToEnd();
}

function appendRow(chat: ChatRecord, message: StoredMessage) {
  let block = list().lastElementChild!;
  const above = contents.get(block)!.at(-1);
  const last = block.lastElementChild as HTMLElement | null;
  if (contents.get(block)!.length >= BLOCK) {
    append(list(), emptyBlock);
    block = list().lastElementChild!;
    contents.set(block, []);
    settleBlocks();
  }
  contents.get(block)!.push(message);
  // The first message after midnight also turns "today" above it into "yesterday".
  if (albumOf(chat, message) || !above || dayLabel(above.ts) !== dayLabel(message.ts))
    return redrawAround(chat, message);
  if (last?.classList.contains('out') === message.out && last.dataset.from === (message.from ?? ''))
    last.classList.remove('tail');
  append(block, unitHtml(message, true));
}

/** The drawn row of a message, or the tile of a picture in an album. */
export const rowOf = (messageId: string): HTMLElement | null => document.getElementById(`m:${messageId}`);

/** Redraws one message of the open chat in place; its row goes when the message is no longer loaded. */
export function refreshBubble(chatId: string, messageId: string) {
  const chat = activeChat();
  const row = rowOf(messageId);
  if (!row || chat?.id !== chatId) return;
  const message = messageById(chat, messageId);
  if (message && row.classList.contains('msg-row') && !albumOf(chat, message))
    replace(row, unitHtml(message, row.classList.contains('tail')));
  else redrawAround(chat, message ?? messageIn(row.closest('.msg-block')!, messageId)!);
}

const messageIn = (block: Element, id: string) => contents.get(block)?.find(message => message.id === id);

/** Redraws the blocks of a message and of its album, whose row stands where the first picture does. */
function redrawAround(chat: ChatRecord, message: StoredMessage) {
  for (const block of list().children) {
    const messages = contents.get(block)!;
    if (!messages.some(one => one === message || (one.albumId && one.albumId === message.albumId))) continue;
    contents.set(
      block,
      messages.filter(one => messageById(chat, one.id)),
    );
    drawBlock(chat, block);
  }
}

const refreshSubject = (chat: ChatRecord | undefined, id: string) => {
  const message = subjectMessage(chat, id);
  if (chat && message) refreshBubble(chat.id, message.id);
};
export const refreshPollBubble = refreshSubject;
export const refreshEventBubble = refreshSubject;
/** Redraws the card of a task after an update of it. */
export const refreshTaskBubble = refreshSubject;

/** Redraws only the time and the delivery mark of a message. */
export function updateMessageDom(message: StoredMessage) {
  const chat = activeChat();
  const meta = rowOf(message.id)?.closest('.msg-row')?.querySelector('.msg-meta');
  if (chat && meta) replace(meta, metaHtml(albumOf(chat, message)?.at(-1) ?? message));
}

// Older messages

const loading = new WeakMap<ChatRecord, Promise<boolean>>();

/** Draws older messages above the others, so that what is seen stays in place; answers whether there were any. */
export function loadOlderMessages(chat: ChatRecord): Promise<boolean> {
  const running = loading.get(chat) ?? loadOlder(chat).finally(() => loading.delete(chat));
  loading.set(chat, running);
  return running;
}

async function loadOlder(chat: ChatRecord): Promise<boolean> {
  while (chat === activeChat() && chat.messages?.length) {
    if (!undrawn && !(chat.hasMoreOlder && (await fetchOlder(chat)))) return false;
    // A page may hold nothing but votes, reactions and receipts.
    if (drawOlderBlock(chat)) return true;
  }
  return false;
}

async function fetchOlder(chat: ChatRecord): Promise<boolean> {
  const messages = chat.messages!;
  const oldest = messages[0]!.ts;
  // Others may share the oldest time, so it is asked for again, and what is known already is dropped.
  const known = messages.findIndex(message => message.ts !== oldest);
  const limit = PAGE + (known < 0 ? messages.length : known);
  const page = await answerOf(API.getMessages(chat.id, { before: oldest + 1, limit }));
  if (!page || chat !== activeChat()) return false;
  const older = page.items.filter(message => !messageById(chat, message.id));
  chat.hasMoreOlder = page.hasMore;
  messages.unshift(...older);
  undrawn = older.length;
  return older.length > 0;
}

/** Loads older messages until there is something to scroll, for only scrolling asks for more. */
export async function fillTimeline(chat: ChatRecord) {
  const isShort = () => root().clientHeight > 0 && root().scrollHeight <= root().clientHeight;
  while (isShort() && (await loadOlderMessages(chat)));
}

/** Scrolls to a loaded message and highlights it; answers whether it is there. */
export function jumpToMsg(messageId: string): boolean {
  const chat = activeChat();
  const message = messageById(chat, messageId);
  if (!chat || !message) return false;
  for (const index = chat.messages!.indexOf(message); index < undrawn; ) drawOlderBlock(chat);
  const row = rowOf(messageId);
  if (!row) return false;
  const isCalm = matchMedia('(prefers-reduced-motion: reduce)').matches;
  row.scrollIntoView({ block: 'center', behavior: isCalm ? 'auto' : 'smooth' });
  const ring = (color: string) => ({ boxShadow: `0 0 0 2px ${color}` });
  const surface = row.querySelector('.bubble, .service-line') ?? row;
  surface.animate([ring('var(--accent)'), ring('transparent')], { duration: 1600, easing: 'ease-in' });
  return true;
}
