import { type Message, RSVP_STATUSES, type StoredMessage } from '../../../shared/messages/kinds.ts';
import type { EventState } from '../../../shared/messages/tallies.ts';
import { nameNow } from '../../people.ts';
import { findChat } from '../../state.ts';
import { firstNames, fmtDateTime } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon } from '../../ui/icons.ts';
import { currentLocale, t } from '../../ui/texts.ts';
import { answersTo } from '../log.ts';
import { previewText } from '../preview.ts';
import { cardText, isClosed, slipFoot, slipHead } from './parts.ts';

const ANSWERS = { going: 'event.rsvpGoing', maybe: 'event.rsvpMaybe', no: 'event.rsvpNo' } as const;

/** Its author also reads who else can read it. */
export function recalledText(message: StoredMessage): string {
  const holders = message.stillWith?.filter(id => !findChat(id)?.online) ?? [];
  if (holders.length) {
    const named = holders.map(id => ({ name: nameNow(id, '?')! }));
    return t('msg.recalledLater', { names: firstNames(named, ', ') });
  }
  return previewText(message);
}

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
    }${t(ANSWERS[status])}${counts[status] > 0 && html`<span class="answer-count"> (${counts[status]})</span>`}</button>`;
  });
}

export function eventCardHtml(message: Message<'event'>, meta: Html): Html {
  const { eventId, title, at } = message.event;
  const place = cardText(message.event.place);
  const facts = html`<span>${icon('clock', 14)}${fmtDateTime(at)}</span>${
    place && html`<span>${icon('map-pin', 14)}${place}</span>`
  }`;
  const answers = answersTo(findChat(message.peerId), message.event);
  return html`${slipHead(leaf(at), title, facts)}${slipFoot(html`${answerButtons(eventId, answers, isClosed(message))}${meta}`)}`;
}
