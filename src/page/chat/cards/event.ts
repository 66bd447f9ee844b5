import { type Message, RSVP_STATUSES, type StoredMessage } from '../../../shared/messages/kinds.ts';
import { type EventState, eventStateOf } from '../../../shared/messages/tallies.ts';
import { nameNow } from '../../people.ts';
import { findChat } from '../../state.ts';
import { firstNames, fmtDateTime, stampOf } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon } from '../../ui/icons.ts';
import { currentLocale, t } from '../../ui/texts.ts';
import { messagesAbout } from '../log.ts';
import { cardText, isClosed, slipFoot, slipHead } from './parts.ts';

const ANSWERS = { going: 'event.rsvpGoing', maybe: 'event.rsvpMaybe', no: 'event.rsvpNo' } as const;

/** What the loaded messages of its chat say about an event. */
export const answersTo = ({ peerId, event: { eventId } }: Message<'event'>): EventState =>
  eventStateOf(messagesAbout(findChat(peerId), eventId), eventId);

/**
 * Whoever has seen an event still reads that it was called off: the notice of it is soon gone. And its author reads who else can
 * read it.
 */
export function recalledText(message: StoredMessage): string {
  const holders = message.stillWith?.filter(id => !findChat(id)?.online) ?? [];
  if (holders.length) {
    const named = holders.map(id => ({ name: nameNow(id, '?')! }));
    return t('msg.recalledLater', { names: firstNames(named, ', ') });
  }
  if (message.kind !== 'event' || message.out) return t('preview.recalled');
  const { myStatus } = answersTo(message);
  if (myStatus === 'no' || !(myStatus || message.wasSeen)) return t('preview.recalled');
  return calledOffText(message);
}
export const calledOffText = ({ event: { title, at } }: Message<'event'>): string =>
  t('notify.eventCalledOff', { title: cardText(title), time: stampOf(at) });

/** A leaf of a tear-off calendar. */
function leaf(ts: number): Html {
  const date = new Date(ts);
  const month =
    currentLocale === 'vi'
      ? `Thg${date.getMonth() + 1}`
      : date.toLocaleDateString(currentLocale, { month: 'short' });
  return html`<span class="event-leaf" aria-hidden="true"><i>${month}</i>${date.getDate()}</span>`;
}

/** The buttons to answer an event with, and how many have chosen each. */
export function answerButtons(eventId: string, { counts, myStatus }: EventState, isClosed = false): Html[] {
  return RSVP_STATUSES.map(status => {
    const isMine = status === myStatus;
    return html`<button class="button small ${isMine && 'soft'} event-rsvp-act" data-event="${eventId}" data-status="${status}" aria-pressed="${String(isMine)}" ${isClosed && 'disabled'}>${
      isMine && icon('check', 16)
    }${t(ANSWERS[status])}${counts[status] > 0 && ` (${counts[status]})`}</button>`;
  });
}

export function eventCardHtml(message: Message<'event'>, meta: Html): Html {
  const { eventId, title, at } = message.event;
  const place = cardText(message.event.place);
  const facts = html`<span>${icon('clock', 14)}${fmtDateTime(at)}</span>${
    place && html`<span>${icon('map-pin', 14)}${place}</span>`
  }`;
  const answers = answersTo(message);
  return html`${slipHead(leaf(at), title, facts)}${slipFoot(html`${answerButtons(eventId, answers, isClosed(message))}${meta}`)}`;
}
