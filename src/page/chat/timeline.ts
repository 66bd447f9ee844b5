/**
 * The scrolling column of the open chat. Only the newest loaded messages are drawn at first; the rest follows, from
 * memory and then from the back end, as the user scrolls up. Rows stand in blocks, so that the browser lays out one
 * block for a new message and not the whole history.
 */
import type { StoredMessage } from '../../shared/messages/kinds.ts';
import { API, activeChat, type ChatRecord } from '../state.ts';
import { dayLabel } from '../ui/format.ts';
import { type Html, html } from '../ui/html.ts';
import { on } from '../ui/on.ts';
import { append, render, replace } from '../ui/render.ts';
import { metaHtml } from './cards/parts.ts';
import { messageById, subjectMessage } from './log.ts';
import { answerOf } from './sent.ts';
import { albumOf, buildRenderUnits, dayHtml, firstShown, isAlbum, unitHtml, unitsHtml } from './units.ts';
import './timeline.css';

const PAGE = 300;
/** Pixels from the top at which older messages are fetched. */
const NEAR_TOP = 60;

/** Loaded messages of the open chat that stand above what is drawn. */
let undrawn = 0;
let lastDay = '';
/** While the end is in sight, it stays so: when a picture arrives, a card grows or the composer needs room. */
let isAtEnd = true;

const root = () => document.getElementById('messages')!;
const list = () => document.getElementById('messageList')!;

export function setUpTimeline() {
  const timeline = root();
  render(timeline, html`<div id="messageList"></div>`);
  timeline.addEventListener(
    'scroll',
    () => {
      isAtEnd = timeline.scrollHeight - timeline.scrollTop - timeline.clientHeight < 4;
      const chat = activeChat();
      if (chat && timeline.scrollTop <= NEAR_TOP) void loadOlderMessages(chat);
    },
    { passive: true },
  );
  const sizes = new ResizeObserver(() => {
    if (isAtEnd) scrollToEnd();
  });
  sizes.observe(timeline);
  sizes.observe(list());
  on(timeline, 'keydown', { '#messages': (_, event) => moveFocus(event) });
}

function scrollToEnd() {
  isAtEnd = true;
  root().scrollTop = root().scrollHeight;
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

const block = (chat: ChatRecord, rows: Html): Html =>
  html`<div class="msg-block" data-key="${chat.id}">${rows}</div>`;

/** Draws the newest loaded messages and goes to their end. */
export function renderMessages(chat: ChatRecord) {
  if (chat !== activeChat()) return;
  undrawn = Math.max(0, (chat.messages?.length ?? 0) - PAGE);
  redraw(chat);
  scrollToEnd();
}

function redraw(chat: ChatRecord) {
  const messages = chat.messages?.slice(undrawn) ?? [];
  render(list(), messages.length ? block(chat, unitsHtml(buildRenderUnits(chat, messages))) : html``);
  lastDay = [...list().querySelectorAll<HTMLElement>('.day')].at(-1)?.dataset.day ?? '';
}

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
  if (albumOf(chat, message)) refreshAlbum(chat, message);
  else appendRow(chat, message);
  scrollToEnd();
}

function appendRow(chat: ChatRecord, message: StoredMessage) {
  const day = dayLabel(message.ts);
  const isNewDay = day !== lastDay;
  lastDay = day;
  const last = list().lastElementChild?.lastElementChild as HTMLElement | null | undefined;
  const isSameRun =
    !isNewDay &&
    last?.classList.contains('out') === message.out &&
    last.dataset.from === (message.from ?? '');
  if (isSameRun) last.classList.remove('tail');
  const row = html`${isNewDay && dayHtml(day)}${unitHtml(message, true)}`;
  const end = list().lastElementChild;
  if (end && end.childElementCount < PAGE) append(end, row);
  else append(list(), block(chat, row));
}

/** The drawn row of a message, or the tile of a picture in an album. */
export const rowOf = (messageId: string): HTMLElement | null => document.getElementById(`m:${messageId}`);

/** Redraws one message of the open chat in place; its row goes when the message is no longer loaded. */
export function refreshBubble(chatId: string, messageId: string) {
  const chat = activeChat();
  const row = rowOf(messageId);
  if (!row || chat?.id !== chatId) return;
  const message = messageById(chat, messageId);
  if (message && albumOf(chat, message)) refreshAlbum(chat, message);
  // A picture that leaves its album changes the rows around it, and so does a row that goes.
  else if (!message || !row.classList.contains('msg-row')) redraw(chat);
  else replace(row, unitHtml(message, row.classList.contains('tail')));
}

/** An album has one row, which stands where its first picture does. */
function refreshAlbum(chat: ChatRecord, message: StoredMessage) {
  const album = albumOf(chat, message)!;
  const [first, ...others] = new Set(album.map(photo => rowOf(photo.id)?.closest<HTMLElement>('.msg-row')));
  if (first && !others.some(row => row)) replace(first, unitHtml(album, first.classList.contains('tail')));
  else redraw(chat);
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

const loading = new WeakMap<ChatRecord, Promise<boolean>>();

/** Draws the page above what is drawn, so that what is seen stays in place; answers whether there was one. */
export function loadOlderMessages(chat: ChatRecord): Promise<boolean> {
  const running = loading.get(chat) ?? loadOlder(chat).finally(() => loading.delete(chat));
  loading.set(chat, running);
  return running;
}

async function loadOlder(chat: ChatRecord): Promise<boolean> {
  while (chat === activeChat() && chat.messages?.length) {
    if (!undrawn && !(chat.hasMoreOlder && (await fetchOlder(chat)))) return false;
    // A page may hold nothing but votes, reactions and receipts.
    if (drawOlder(chat)) return true;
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

/** Draws one more page from memory; answers whether anything in it can be seen. */
function drawOlder(chat: ChatRecord): boolean {
  const end = undrawn;
  undrawn = Math.max(0, end - PAGE);
  const messages = chat.messages!;
  const units = buildRenderUnits(chat, messages.slice(undrawn, end));
  if (!units.length) return false;
  const timeline = root();
  const { scrollHeight, scrollTop } = timeline;
  // An album that began on this page moves up to it.
  for (const unit of units) if (isAlbum(unit)) for (const photo of unit) removeRow(photo.id);
  append(list(), block(chat, unitsHtml(units, firstShown(messages, end))), 'start');
  const [older, drawn] = list().children;
  const days = older!.querySelectorAll<HTMLElement>('.day');
  const seam = drawn?.firstElementChild as HTMLElement | null | undefined;
  if (seam?.dataset.day && seam.dataset.day === [...days].at(-1)?.dataset.day) seam.remove();
  timeline.scrollTop = scrollTop + timeline.scrollHeight - scrollHeight;
  return true;
}

const removeRow = (messageId: string) => rowOf(messageId)?.closest('.msg-row')?.remove();

/** Loads older pages until there is something to scroll, for only scrolling asks for more. */
export async function fillTimeline(chat: ChatRecord) {
  const isShort = () => root().clientHeight > 0 && root().scrollHeight <= root().clientHeight;
  while (isShort() && (await loadOlderMessages(chat)));
}

/** Scrolls to a loaded message and highlights it; answers whether it is there. */
export function jumpToMsg(messageId: string): boolean {
  const chat = activeChat();
  const message = messageById(chat, messageId);
  if (!chat || !message) return false;
  for (const index = chat.messages!.indexOf(message); index < undrawn; ) drawOlder(chat);
  const row = rowOf(messageId);
  if (!row) return false;
  const isCalm = matchMedia('(prefers-reduced-motion: reduce)').matches;
  row.scrollIntoView({ block: 'center', behavior: isCalm ? 'auto' : 'smooth' });
  const ring = (color: string) => ({ boxShadow: `0 0 0 2px ${color}` });
  (row.querySelector('.bubble, .service-line') ?? row).animate([ring('var(--accent)'), ring('transparent')], {
    duration: 1600,
    easing: 'ease-in',
  });
  return true;
}
