import { MAX_OPTIONS, type Message } from '../../../shared/messages/kinds.ts';
import { pollStateOf } from '../../../shared/messages/tallies.ts';
import { findChat } from '../../state.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon } from '../../ui/icons.ts';
import { t } from '../../ui/texts.ts';
import { messagesAbout } from '../log.ts';
import { cardText, isClosed, slipFoot, slipHead } from './parts.ts';

export function pollCardHtml(message: Message<'poll'>, meta: Html): Html {
  const { question, options } = message.poll;
  // Without a proper id nobody can vote.
  const pollId = typeof message.poll.pollId === 'string' ? message.poll.pollId : '';
  const { counts, total, myChoice } = pollStateOf(messagesAbout(findChat(message.peerId), pollId), pollId);
  const row = (option: unknown, index: number) => {
    const voters = counts.get(index) ?? 0;
    const percent = total ? Math.round((voters / total) * 100) : 0;
    const isMine = myChoice.includes(index);
    return html`<button class="poll-act" data-poll="${pollId}" data-opt="${index}" aria-pressed="${String(isMine)}" ${isClosed(message) && 'disabled'}><i class="poll-bar" style="width: ${percent}%"></i>${
      isMine && icon('check', 16)
    }<span class="poll-option">${cardText(option)}</span><span class="poll-count">${voters} · ${percent}%</span></button>`;
  };
  return html`${slipHead(html`<span class="slip-icon">${icon('chart-bar-big')}</span>`, question)}<div class="poll-options">${options
    .slice(0, MAX_OPTIONS) // one that was stored before they were counted may have any number
    .map(row)}</div>${slipFoot(
    html`<span class="meta">${total ? t('poll.votesCount', { count: total }) : t('poll.noVotes')}</span>${meta}`,
  )}`;
}
