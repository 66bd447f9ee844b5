/** What the cards have in common. */

import { shorten } from '../../../shared/cut.ts';
import { plainText } from '../../../shared/fields.ts';
import { excerptOf } from '../../../shared/messages/excerpt.ts';
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import { placeTs } from '../../../shared/messages/log.ts';
import { reactionsOf } from '../../../shared/messages/tallies.ts';
import { isEmptyGroup, othersIn, senderColor, senderOf, writerOf } from '../../people.ts';
import { findChat } from '../../state.ts';
import { fmtReadAt, fmtTime } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon } from '../../ui/icons.ts';
import { t } from '../../ui/texts.ts';
import { messageById, messagesAbout } from '../log.ts';
import { quoteText } from '../preview.ts';

/** That a message has come as far as it can. Of a group nobody hears who reads, only which computers have it. */
export function arrivedText({ delivery, readTs }: StoredMessage): string {
  if (!readTs) return t(delivery ? 'msg.allReceived' : 'msg.read');
  return t(delivery ? 'msg.allReceivedAt' : 'msg.readAt', { time: fmtReadAt(readTs) });
}

/** That somebody has it; of several, how many. */
function receivedText({ peerId, delivery }: StoredMessage): string {
  if (!delivery) return t('msg.delivered');
  const members = othersIn(findChat(peerId)).map(({ deviceId }) => deviceId);
  const readers = members.length ? members : Object.keys(delivery); // the bulletin has no members
  const n = readers.filter(deviceId => delivery[deviceId]).length;
  return n < readers.length ? t('msg.someReceived', { n, m: readers.length }) : t('msg.allReceived');
}

function waitingText({ peerId }: StoredMessage): string {
  const chat = findChat(peerId);
  return isEmptyGroup(chat) ? t('msg.nobodyElse', { names: chat!.name }) : t('msg.waiting');
}

/** Blue stands for "read" alone. */
export const tickLook = ({ state, delivery }: StoredMessage): string =>
  state === 'read' && !delivery ? 'tick read' : 'tick';

/** How far an own message has come; nothing for one from somebody else. */
export function stateIcon(message: StoredMessage): Html {
  if (!message.out) return html``;
  const [name, label] =
    message.state === 'read'
      ? (['check-check', arrivedText(message)] as const)
      : message.state === 'delivered'
        ? (['check', receivedText(message)] as const)
        : (['clock', waitingText(message)] as const);
  const look = tickLook(message);
  // An announcement's card has a button for those who haven't seen it.
  return message.delivery && message.kind !== 'announce'
    ? html`<button class="${look}" data-seen-msg="${message.id}" title="${label}" aria-label="${label}">${icon(name, 14)}</button>`
    : html`<span class="${look}" role="img" title="${label}" aria-label="${label}">${icon(name, 14)}</span>`;
}

const metaParts = (message: StoredMessage): Html =>
  html`${message.edited && !message.deleted && html`<span class="edited">${t('msg.editedTag')}</span>`}<time>${fmtTime(placeTs(message))}</time>${!message.deleted && stateIcon(message)}`;

/** Time and delivery mark; each card places them on its last line. */
export const metaHtml = (message: StoredMessage): Html =>
  html`<span class="msg-meta">${metaParts(message)}</span>`;

/** Whose message it is, for those who can't see on which side it stands. */
const authorHtml = (message: StoredMessage): Html => {
  const author = message.out ? t('preview.you') : senderOf(message);
  return html`${author && html`<span class="unseen">${author}</span>`}`;
};

/** What a message answers. Its writer says so, but where the other one is here, that one speaks for itself. */
function quoteOf({ peerId, replyTo }: StoredMessage): { id: string; name: string; text: string } | undefined {
  if (!replyTo) return undefined;
  const { id, text, senderName, edited } = replyTo;
  const chat = findChat(peerId);
  const original = messageById(chat, id);
  const isRecalled = original ? original.deleted : !text;
  const quoted = original ? quoteText(original) : excerptOf(text) || t('preview.recalled');
  return {
    id,
    name: original ? writerOf(original, chat) : plainText(senderName) || '...',
    text: edited && !isRecalled ? `${t('msg.editedTag')} ${quoted}` : quoted,
  };
}

/** What stands above the content: who wrote it, where it came from, what it answers. */
export function introHtml(message: StoredMessage): Html {
  const sender = message.out ? null : senderOf(message);
  const quote = !message.deleted && quoteOf(message);
  return html`${
    sender
      ? html`<div class="msg-sender person-name ellipsis" data-color="${senderColor(message)}">${sender}</div>`
      : authorHtml(message)
  }${
    message.forwardedFrom &&
    !message.deleted &&
    !message.edited && // else whoever has passed it on would write under another name
    html`<div class="msg-forwarded">${icon('forward', 14)}<span class="ellipsis">${t('forward.fromLabel', { name: message.forwardedFrom })}</span></div>`
  }${
    quote &&
    html`<button class="msg-quote" data-goto="${quote.id}"><b class="ellipsis">${quote.name}</b><span>${quote.text}</span></button>`
  }`;
}

/** A group that was left takes no answers, so its cards only show what there is. */
export const isClosed = ({ peerId }: StoredMessage): boolean => !!findChat(peerId)?.left;

/** One chip per emoji, in the order in which they first came up. */
export function reactionChipsHtml(message: StoredMessage): Html {
  if (message.deleted) return html``;
  const about = messagesAbout(findChat(message.peerId), message.id);
  if (!about.length) return html``;
  const { counts, mine } = reactionsOf(about, message.id);
  if (!counts.size) return html``;
  return html`<div class="reactions">${[...counts].map(
    ([emoji, people]) =>
      html`<button class="reaction ellipsis ${emoji === mine && 'mine'}" data-react-msg="${message.id}" data-emoji="${emoji}" aria-pressed="${String(
        emoji === mine,
      )}" ${isClosed(message) && 'disabled'}>${emoji} ${people}</button>`,
  )}</div>`;
}

/** Room for the link to a call. */
const MOST_SIGNS = 2000;
/** What somebody has written on a card: with a whole document pasted there, it would be slow and endless. */
export const cardText = (text: unknown): string => shorten(plainText(text), MOST_SIGNS);

/** The head of a slip: an icon tile, a title with what stands at its right, and facts below. */
export const slipHead = (
  tile: Html,
  written: string,
  facts?: Html | null | false,
  aside?: Html | false,
): Html => {
  const title = cardText(written);
  return html`<div class="slip-head">${tile}<div class="slip-facts"><div class="slip-line"><div class="slip-title selectable" title="${title}">${title}</div>${aside}</div>${
    facts && html`<div class="slip-meta selectable">${facts}</div>`
  }</div></div>`;
};

/** The foot of a slip, below its tear line. */
export const slipFoot = (content: unknown): Html =>
  html`<div class="tear"></div><div class="slip-foot">${content}</div>`;
