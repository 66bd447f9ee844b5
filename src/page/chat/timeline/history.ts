/**
 * How far back the open chat is drawn. The newest loaded messages are drawn at first; the others follow, from memory and
 * then from the back end, as the user scrolls up.
 */
import { API, activeChat, answerOf, type ChatRecord } from '../../state.ts';
import { albumPhotos } from '../log.ts';
import { clearBlocks, DRAWN_AHEAD, drawBlock, list, openBlock } from './blocks.ts';
import { root, scrollTo, scrollToEnd } from './scroll.ts';
import { isShown } from './units.ts';

/** Messages in a block. */
export const BLOCK = 40;
/** Messages that the back end gives at once: this many, later as many as are here. So a few pages hold years. */
const PAGE = 300;
/** Pixels from the top at which the back end is asked for older messages. */
const NEAR_TOP = 60;

/** Loaded messages of the open chat that have no block yet; they stand above the others. */
let undrawn = 0;
export const hasUndrawn = (): boolean => undrawn > 0;
/** Counts a message that has just come in at a place above what is drawn; answers whether it stands there. */
export function takeAbove(place: number): boolean {
  if (!undrawn || place > undrawn) return false;
  undrawn++;
  return true;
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

/** Draws older messages before the view comes to them; `top` is how far it is from the first one. */
export function stayAhead(top: number) {
  const chat = activeChat();
  if (chat && top <= (undrawn ? DRAWN_AHEAD : NEAR_TOP)) void loadOlderMessages(chat);
}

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
