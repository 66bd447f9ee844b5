/**
 * Where the timeline stands: at its end, at a message that was searched for, or where the user has scrolled to. There it
 * stays while pictures arrive, cards grow and rows are drawn.
 */
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import { activeChat } from '../../state.ts';
import { fromTop } from '../../ui/zoom.ts';
import { drawnRows, list, rowOf, rowWith } from './blocks.ts';

/** While the end is in sight, it stays so: when a picture arrives, a card grows or the composer needs room. */
let isAtEnd = true;
let lastTop = 0;
/** The message that was searched for, and by which words. It stays in the middle until the user goes on. */
let found: { message: StoredMessage; words?: RegExp } | null = null;
let isOnTheWay = false;
/** Keys that turn pages, and which of the messages seen then the reader has come to. */
const TURNS: Record<string, 0 | -1> = { PageUp: 0, Home: 0, PageDown: -1, End: -1 };
/** More than the way takes, also past older messages that are read meanwhile. Later the view moves by itself. */
const TURN_MS = 2000;
let turned = { to: 0, at: Number.NEGATIVE_INFINITY };
/** The first message that came to the end while nobody saw it. */
let unseen: StoredMessage | null = null;

/** What is read: the uppermost message in the view, and how far below the edge it begins. */
export interface Place {
  messageId: string;
  top: number;
}

export const root = () => document.getElementById('messages')!;

/** `scrolled` hears how far the timeline is from its top. */
export function watchScrolling(timeline: HTMLElement, scrolled: (top: number) => unknown) {
  timeline.addEventListener(
    'scroll',
    () => {
      const { scrollTop } = timeline;
      // Only who scrolls up leaves the end; it also moves away while the timeline changes its size. With letters of
      // another size the same place is a fraction higher.
      if (scrollTop !== lastTop) isAtEnd = distanceToEnd() < 4 || (isAtEnd && scrollTop > lastTop - 1);
      lastTop = scrollTop;
      scrolled(scrollTop);
    },
    { passive: true },
  );
  timeline.addEventListener('scrollend', () => {
    isOnTheWay = false;
    takeFocusAlong();
  });
  const sizes = new ResizeObserver(() => {
    // Even a scroll to where it is already would stop a smooth one that has just begun.
    if (!catchUp() && found) scrollToFound();
  });
  for (const part of [timeline, ...timeline.children]) sizes.observe(part);
  const goOn = (event: Event) => {
    found = null;
    const to = event instanceof KeyboardEvent ? TURNS[event.key] : undefined;
    turned = { to: to ?? 0, at: to === undefined ? Number.NEGATIVE_INFINITY : event.timeStamp };
  };
  // Before the handlers of the press or key, which may search for the next one.
  for (const type of ['wheel', 'pointerdown', 'keydown'])
    addEventListener(type, goOn, { capture: true, passive: true });
}

/** Else the menu key would open that of a message which is no longer seen. */
function takeFocusAlong() {
  const chosen = list().querySelector<HTMLElement>('.msg-row:focus-within');
  if (!chosen || performance.now() - turned.at > TURN_MS) return;
  const endOf = (row: HTMLElement) => belowEdge(row) + row.offsetHeight;
  const below = drawnRows().filter(row => endOf(row) > 0);
  const whole = below.filter(row => belowEdge(row) >= 0 && endOf(row) <= root().clientHeight);
  if (whole.includes(chosen)) return;
  (whole.at(turned.to) ?? below[0])?.focus({ preventScroll: true });
}

const distanceToEnd = () => root().scrollHeight - root().scrollTop - root().clientHeight;
const belowEdge = (row: HTMLElement | Range) => fromTop(root(), row);

/** Whether a message can be read from its beginning. */
export function isInView(message: StoredMessage): boolean {
  const row = rowWith(message);
  const top = row ? belowEdge(row) : -Infinity;
  return top > -4 && top < root().clientHeight;
}

/** Whether the view has come down to where the last row begins. */
export function isEndReached(): boolean {
  const last = list().lastElementChild?.lastElementChild as HTMLElement | null | undefined;
  return isAtEnd || !last || belowEdge(last) < root().clientHeight;
}

/** Pixels of what was read that are seen above the first new message. */
export const READ_ABOVE = 40;

/** Goes to the end with what has grown there, but not past new messages that nobody has seen. Answers whether it had to. */
export function catchUp(): boolean {
  const way = distanceToEnd();
  if (!isAtEnd || way <= 1) return false;
  found = null;
  const row = unseen && activeChat()?.unread ? rowWith(unseen) : null;
  const top = row ? belowEdge(row) : -1;
  if (row && top >= 0 && top < way) putBack(row, READ_ABOVE);
  else scrollTo(root().scrollHeight);
  return true;
}

/** Null while the end is in sight. */
export function placeNow(): Place | null {
  const row = !isAtEnd && drawnRows().find(one => one.dataset.id && belowEdge(one) + one.clientHeight > 0);
  return row ? { messageId: row.dataset.id!, top: belowEdge(row) } : null;
}

export function scrollTo(top: number) {
  root().scrollTop = top;
  lastTop = root().scrollTop;
}

export function scrollToEnd() {
  followEnd();
  scrollTo(root().scrollHeight);
}

/** The same before the next frame, for whatever has just grown there: a hundred messages may arrive at once. */
export function followEnd() {
  found = null;
  unseen = null;
  isAtEnd = true;
  lastTop = 0; // a card above may shrink with it, which moves the view up before it follows
}

/** Nobody sees what has just grown at the end: the view follows it only until this message would leave. */
export function stopAt(message: StoredMessage) {
  if (isAtEnd) unseen ??= message;
}

/** What is seen stays where it is, whatever a change draws above or between. */
export function keepView(change: () => void) {
  const seen = placeNow();
  change();
  const row = seen && rowOf(seen.messageId);
  if (row) putBack(row, seen.top);
}

/** What grows at the end doesn't take the view along. */
export function stayHere() {
  isAtEnd = false;
}

/** Puts a row as far below the edge of the view as it once was. */
export function putBack(row: HTMLElement, top: number) {
  isAtEnd = false;
  scrollTo(root().scrollTop + belowEdge(row) - top);
}

/** What is higher than the view begins at its edge. */
const placeFor = (row: HTMLElement): ScrollLogicalPosition =>
  row.offsetHeight > root().clientHeight ? 'start' : 'center';

/** Brings a message that is drawn into the middle, and keeps it there; of a long one the words far below. */
export function bringToMiddle(message: StoredMessage, row: HTMLElement, isFar: boolean, words?: RegExp) {
  isAtEnd = false;
  found = { message, words };
  isOnTheWay = true;
  if (isFar) {
    // Only the last screen of a long way is seen.
    const isAbove = row.getBoundingClientRect().top < 0;
    row.scrollIntoView({ block: placeFor(row), behavior: 'instant' });
    root().scrollTop += isAbove ? root().clientHeight : -root().clientHeight;
  }
  scrollToFound();
}

/** Whoever comes from elsewhere is at the message at once. */
export function arriveAtFound() {
  isOnTheWay = false;
  scrollToFound();
}

function scrollToFound() {
  const row = found && rowWith(found.message);
  if (!row) return;
  const { clientHeight, scrollTop } = root();
  const line = lineWith(found!.words, row);
  if (line && belowEdge(line) - belowEdge(row) > clientHeight)
    return scrollTo(scrollTop + belowEdge(line) - clientHeight / 2);
  const isCalm = !isOnTheWay || matchMedia('(prefers-reduced-motion: reduce)').matches;
  row.scrollIntoView({ block: placeFor(row), behavior: isCalm ? 'instant' : 'smooth' });
}

function lineWith(words: RegExp | undefined, row: HTMLElement): Range | null {
  const texts = document.createTreeWalker(row, NodeFilter.SHOW_TEXT);
  while (words && texts.nextNode()) {
    const at = texts.currentNode.nodeValue!.search(words);
    if (at < 0) continue;
    const range = new Range();
    range.setStart(texts.currentNode, at);
    range.setEnd(texts.currentNode, at + 1);
    return range;
  }
  return null;
}
