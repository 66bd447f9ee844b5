/** What comes at the end of a chat with the assistant: a welcome, the answer being written, or why there is none. */
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import { thenWrite } from '../../chat/composer/writing.ts';
import { mdFormat } from '../../chat/timeline/format.ts';
import { dayHtml, isShown } from '../../chat/timeline/units.ts';
import { colorOf } from '../../people.ts';
import { activeChat, type ChatRecord, drawWithState } from '../../state.ts';
import { emptyState } from '../../ui/empty.ts';
import { dayLabel } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon } from '../../ui/icons.ts';
import { everyFrame, on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { t, textOf } from '../../ui/texts.ts';
import { openAiConfig } from '../settings/dialog.ts';
import { aiStatus } from '../settings/status.ts';
import {
  askAgain,
  askAssistant,
  failureIn,
  isOpen,
  type Question,
  questions,
  questionsChanged,
  resumeQuestion,
  stopAnswer,
} from './question.ts';
import './next.css';

/**
 * Looked up on each use; the element must already be in the page when setUpNext runs, because the
 * click listener is bound to it at once.
 */
const place = () => document.getElementById('timelineEnd')!;

/**
 * Meant to run once, after the page has its elements: a second call would add the listeners again
 * and ask once more for a waiting question.
 */
export function setUpNext() {
  const draw = () => {
    const chat = activeChat();
    // Another kind of chat, one whose messages are not there yet, or a false from next all end in
    // the empty template, which clears what the last chat showed here.
    render(place(), (chat?.kind === 'assistant' && chat.messages && next(chat, chat.messages)) || html``);
  };
  drawWithState(draw);
  // Each piece of an answer gives this signal, so these drawings go through everyFrame and the
  // ones on state do not.
  questionsChanged.on(everyFrame(draw));
  // Not awaited. Until it has heard back, failureIn reports no unanswered question as failed; its
  // last signal then draws the true state.
  void resumeQuestion();
  // A suggestion is sent by the text of its button, so the question reads exactly as it was shown,
  // in the language of the page.
  on(place(), 'click', {
    '[data-next="stop"]': thenWrite(() => stopAnswer(activeChat()!.id)),
    '[data-next="again"]': thenWrite(askAgain),
    '[data-next="turnOn"]': thenWrite(() => openAiConfig()),
    '[data-ask]': thenWrite(({ textContent }) => askAssistant(textContent)),
  });
}

/**
 * The order decides: an answer under way hides an older failure, and the welcome comes only when
 * neither is there and no message is shown.
 */
function next({ id }: ChatRecord, messages: StoredMessage[]): Html | false {
  const { waiting } = questions;
  const newest = messages.findLast(isShown);
  // Nothing is drawn while consent is asked, nor once an answer stands in the chat as its last
  // text, though the question may still be waiting then. If the newest message is from yesterday,
  // a heading for today goes above the row.
  if (waiting?.chatId === id && !waiting.isHeld && isOpen(waiting))
    return html`${dayLabel(newest!.ts) !== t('day.today') && dayHtml(Date.now())}${waitingRow(waiting)}`;
  const failure = failureIn(id);
  if (failure)
    return answerRow(
      html`<div class="msg-text" role="alert">${textOf(failure.error)}</div>`,
      html`<button class="button small" data-next="again">${icon('rotate-cw', 14)}${t('ai.retry')}</button>`,
    );
  return !newest && welcome();
}

/**
 * Before the first piece, written is empty and the thinking line shows. A resumed question stays
 * at that line, since its pieces are not collected.
 */
const waitingRow = ({ written }: Question): Html =>
  answerRow(
    written
      ? html`<div class="msg-text">${mdFormat(written, [])}<i class="writing"></i></div>`
      : html`<div class="msg-text waiting" role="status">${t('ai.assistantThinking')}</div>`,
    html`<button class="button small" data-next="stop">${t('ai.stop')}</button>`,
  );

const answerRow = (text: Html, button: Html): Html => html`
  <div class="msg-row tail"><div class="bubble plain">
    <div class="msg-sender person-name" data-color="${colorOf('')}">${t('ai.assistantName')}</div>
    ${text}${button}
  </div></div>`;

const SUGGESTIONS = ['ai.chip1', 'ai.chip2', 'ai.chip3'] as const;

/**
 * Suggestions appear only with the look "ok"; with another look askAssistant would refuse them, so
 * the button leads to the settings instead.
 */
const welcome = (): Html =>
  emptyState({
    icon: 'sparkles',
    title: t('ai.welcomeTitle'),
    text: t('ai.assistantSub'),
    button:
      aiStatus().look === 'ok'
        ? html`<div class="suggestions">${SUGGESTIONS.map(key => html`<button class="button small soft" data-ask>${t(key)}</button>`)}</div>`
        : html`<button class="button solid" data-next="turnOn">${t('ai.enableCta')}</button>`,
  });
