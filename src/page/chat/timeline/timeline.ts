/** The scrolling column of the open chat, and what changes in it. */
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import { placeTs } from '../../../shared/messages/log.ts';
import { activeChat, type ChatRecord, state } from '../../state.ts';
import { dayLabel } from '../../ui/format.ts';
import { html } from '../../ui/html.ts';
import { everyFrame, on } from '../../ui/on.ts';
import { append, render, replace } from '../../ui/render.ts';
import { messageAppended } from '../assistance.ts';
import { keepRoom, pictureSeen, previewUrl } from '../cards/file.ts';
import { playerMoved } from '../files/voice-player.ts';
import { albumOf, messageById, messagesAbout, messagesQuoting, refOf, subjectMessage } from '../log.ts';
import { areMessagesSeen } from '../reading.ts';
import {
  drawnRows,
  list,
  messagesOf,
  openBlock,
  redrawAround,
  redrawBlocks,
  rowOf,
  watchBlocks,
} from './blocks.ts';
import { unfoldText } from './format.ts';
import { BLOCK, stayAhead, takeAbove } from './history.ts';
import { keysChanged } from './issue-keys.ts';
import { followEnd, keepView, root, scrollToEnd, stayHere, stopAt, watchScrolling } from './scroll.ts';
import { isOutdone, isShown, unitHtml } from './units.ts';
import './timeline.css';

export function setUpTimeline() {
  const timeline = root();
  // At the end is drawn what isn't a message yet, such as an answer being written.
  render(timeline, html`<div id="messageList"></div><div id="timelineEnd" tabindex="-1"></div>`);
  watchBlocks(timeline);
  watchScrolling(timeline, stayAhead);
  timeline.addEventListener('error', showPreview, true);
  timeline.addEventListener('load', pictureLoaded, true);
  on(timeline, 'keydown', { '#messages': (_, event) => openByKey(event) || moveFocus(event) });
  timeline.addEventListener('focusin', beginAtNewest);
  playerMoved.on(id => refreshBubble(state.activeId!, id));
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
  const button = (picture as Element).closest<HTMLElement>('.photo-open');
  if (button) pictureSeen(button);
  const photo = (picture as Element).closest('.bubble > .photo');
  const id = photo?.closest<HTMLElement>('.msg-row')?.dataset.id;
  if (id && picture instanceof HTMLImageElement) keepRoom(picture, id);
}

/** Whoever goes back from the field by the Tab key means the newest message, and not the last one with a button. */
function beginAtNewest({ target, relatedTarget }: FocusEvent) {
  const isBack = relatedTarget instanceof Element && !!relatedTarget.closest('#chatComposer');
  // No message takes the Tab key itself: one that has the focus was meant.
  if (isBack && (target as Element).matches(':focus-visible:not(.msg-row)')) drawnRows().at(-1)?.focus();
}

/** It isn't below what is seen. */
const isReached = (row: HTMLElement) =>
  row.getBoundingClientRect().top < root().getBoundingClientRect().bottom;

/**
 * The arrow keys go from message to message, where the menu key opens what can be done with it; from a button within one
 * to that message.
 */
function moveFocus(event: KeyboardEvent) {
  // From a message back, or on from all of them, means what stands around them, and not each button of the older ones.
  const passed = event.shiftKey ? '.msg-row' : '#messages';
  if (event.key === 'Tab' && (event.target as Element).matches(passed))
    (event.shiftKey ? root() : document.getElementById('timelineEnd')!).focus({ preventScroll: true });
  const step = event.key === 'ArrowUp' ? -1 : event.key === 'ArrowDown' ? 1 : 0;
  if (!step) return;
  const rows = drawnRows();
  const row = (event.target as Element).closest<HTMLElement>('.msg-row');
  const next = row ? (row === event.target ? rows[rows.indexOf(row) + step] : row) : rows.findLast(isReached);
  if (!next) return;
  event.preventDefault();
  next.focus();
}

/** What a click on a file, a picture or a voice message does. Other cards ask something, and have a button for each answer. */
const OPENS = '.file-main.file-act, .photo-open, .photo-wait.file-act, [data-voice-msg]';

/** On a message that holds one of them, Enter and the blank do what a click would. */
function openByKey(event: KeyboardEvent): boolean {
  const row = event.target as Element;
  if (!row.matches('.msg-row') || !['Enter', ' '].includes(event.key)) return false;
  const button = row.querySelector<HTMLElement>(OPENS);
  if (!button) return false;
  event.preventDefault();
  button.click();
  return true;
}

/** A card shows what its votes, answers and changes add up to. */
function refreshWhatItIsAbout(chat: ChatRecord, message: StoredMessage) {
  const ref = refOf(message);
  if (ref !== undefined) refreshBubble(chat.id, subjectMessage(chat, ref)?.id ?? ref);
  if (message.kind !== 'task-update') return;
  const { taskId, title, checklist } = message.taskUpdate;
  if (title) refreshNaming(chat, taskId);
  // What comes late stands above lines that count its steps, too.
  const about = checklist ? messagesAbout(chat, taskId) : [];
  for (const line of about.slice(about.indexOf(message) + 1)) redrawSoon(line);
}

/** The lines of a task's changes and pins, and the answers to it, say what it is called. */
function refreshNaming(chat: ChatRecord, taskId: string) {
  const card = subjectMessage(chat, taskId);
  const quoting = card ? messagesQuoting(chat, card.id) : [];
  for (const { id } of [...messagesAbout(chat, taskId), ...quoting]) refreshBubble(chat.id, id);
}

/** Redraws a message of a chat that was changed, taken back or deleted, and whatever tells of it. */
export function refreshAfterChange(chat: ChatRecord, message: StoredMessage) {
  refreshBubble(chat.id, message.id);
  refreshWhatItIsAbout(chat, message);
  if (message.kind === 'task') refreshNaming(chat, message.task.taskId);
}

/** Shows a message that has just come into the open chat. Where it stands between others, what is seen stays in place. */
export function showMessage(chat: ChatRecord, message: StoredMessage) {
  const place = chat.messages!.lastIndexOf(message);
  const isAbove = takeAbove(place);
  refreshWhatItIsAbout(chat, message);
  if (isAbove || !isShown(message)) return;
  const next = chat.messages!.slice(place + 1).find(isShown);
  const block = next && [...list().children].find(one => messagesOf(one).includes(next));
  if (block) {
    messagesOf(block).splice(messagesOf(block).indexOf(next), 0, message);
    return redrawSoon(message);
  }
  appendRow(chat, message);
  if (message.out) scrollToEnd();
  else {
    if (!chat.unread) followEnd(); // whoever has yet to read what waits there isn't led past it
    if (!areMessagesSeen()) stopAt(message);
  }
  messageAppended(message);
}

/** After a weekend hundreds come at once, as the pictures of an album do, and each would draw the same rows anew. */
let waiting: StoredMessage[] = [];
const drawSoon = everyFrame(drawWaiting);
function redrawSoon(message: StoredMessage) {
  waiting.push(message);
  drawSoon();
}
export function drawWaiting() {
  const messages = waiting;
  waiting = [];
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
  const isNewDay = !above || dayLabel(placeTs(above)) !== dayLabel(placeTs(message));
  if (isNewDay || albumOf(chat, message) || isOutdone(above, message)) return redrawAround(chat, [message]);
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
  if (message && albumOf(chat, message)) return redrawSoon(message);
  // A line that was taken back becomes a bubble: then the message below it may need its name.
  const isOther = row?.classList.contains('service') && message?.deleted;
  if (message && row?.classList.contains('msg-row') && !isOther) {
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
