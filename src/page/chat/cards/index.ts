/** One row of the timeline, and the card of every kind of message in it. */
import type { DrawnKind, Message, MessageKind, StoredMessage } from '../../../shared/messages/kinds.ts';
import { type Html, html } from '../../ui/html.ts';
import { blocksUnder } from '../assistance.ts';
import { renderText } from '../timeline/format.ts';
import { announceCardHtml } from './announce.ts';
import { eventCardHtml, recalledText } from './event.ts';
import { fileCardHtml, photoCardHtml } from './file.ts';
import { introHtml, metaHtml, reactionChipsHtml } from './parts.ts';
import { pollCardHtml } from './poll.ts';
import { type ServiceMessage, serviceHtml } from './service.ts';
import { taskCardHtml } from './task.ts';
import { voiceCardHtml } from './voice.ts';
import './cards.css';

interface Card<K extends MessageKind> {
  /** The style of the bubble around it. */
  look: 'plain' | 'files' | 'photos' | 'slip' | 'slip wide';
  /** Places the time and delivery mark, which it gets as `meta`. */
  draw: (message: Message<K>, meta: Html) => Html;
}

/** "service" is for lines between the bubbles. */
const CARDS: { [K in DrawnKind]: Card<K> | 'service' } = {
  text: {
    look: 'plain',
    draw: (message, meta) => html`<div class="msg-text selectable">${renderText(message)}${meta}</div>`,
  },
  file: { look: 'files', draw: fileCardHtml },
  image: { look: 'photos', draw: photoCardHtml },
  voice: { look: 'files', draw: voiceCardHtml },
  task: { look: 'slip', draw: taskCardHtml },
  poll: { look: 'slip', draw: pollCardHtml },
  event: { look: 'slip', draw: eventCardHtml },
  announce: { look: 'slip wide', draw: announceCardHtml },
  pin: 'service',
  'task-update': 'service',
  'call-log': 'service',
};

/** The row of a message of a drawn kind. `isTail` marks the last of a run by one sender. */
export function bubbleHtml(message: StoredMessage, isTail: boolean): Html {
  const card = CARDS[message.kind as DrawnKind] as Card<MessageKind> | 'service';
  if (card === 'service' && !message.deleted) return serviceHtml(message as ServiceMessage);
  const meta = metaHtml(message);
  const isCard = card !== 'service' && !message.deleted;
  const content = isCard
    ? card.draw(message, meta)
    : html`<div class="msg-text recalled">${recalledText(message)}${meta}</div>`;
  const row = `msg-row ${message.out ? 'out' : ''} ${isTail ? 'tail' : ''}`;
  return html`<div class="${row}" tabindex="-1" id="m:${message.id}" data-id="${message.id}" data-from="${message.from}"><div data-uncovered class="bubble ${
    isCard ? card.look : 'plain'
  }">${introHtml(message)}${content}${blocksUnder(message)}${reactionChipsHtml(message)}</div></div>`;
}
