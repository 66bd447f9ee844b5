/** What stands under an answer: where it comes from, what it doesn't know, and a task made of it. */
import type { AiSource } from '../../../shared/assistant.ts';
import { isAiPeer } from '../../../shared/messages/chats.ts';
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import { openChatAtMessage } from '../../chat/actions.ts';
import { addBlock } from '../../chat/assistance.ts';
import { openTaskModal } from '../../chat/dialogs/task.ts';
import { shelf } from '../../chat/documents.ts';
import { messageById } from '../../chat/log.ts';
import { locLabel } from '../../content/locations.ts';
import { panels } from '../../documents/panels.ts';
import { setRail } from '../../shell/modes.ts';
import { API, activeChat, quietly } from '../../state.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon } from '../../ui/icons.ts';
import { on } from '../../ui/on.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { taskTitle } from './task-title.ts';
import './below-answer.css';

export function setUpAnswers(timeline: HTMLElement) {
  addBlock('sources', belowAnswer);
  const answerAt = (control: HTMLElement) =>
    messageById(activeChat(), control.closest<HTMLElement>('.msg-row')?.dataset.id);
  on(timeline, 'click', {
    '[data-source]': chip => {
      const source = answerAt(chip)?.aiSources?.[Number(chip.dataset.source)];
      if (source) void openSource(source);
    },
    '[data-answer="index"]': async () => {
      if (await setRail('files')) panels.content?.openSettings();
    },
    '[data-answer="task"]': button => {
      const answer = answerAt(button);
      if (answer) openTaskModal({ title: taskTitle(answer.text) });
    },
  });
}

export function belowAnswer({ peerId, out, kind, text, aiSources, aiHint }: StoredMessage): Html | false {
  if (!isAiPeer(peerId) || out || kind !== 'text') return false;
  return html`
    ${!!aiSources?.length && sourcesHtml(aiSources)}
    ${aiHint && HINTS[aiHint] && hintHtml(aiHint)}
    ${text && html`<div class="answer-part"><button class="button small soft" data-answer="task">${icon('list-todo', 14)}${t('ai.makeTask')}</button></div>`}`;
}

/** The answer names them by their numbers. */
const sourcesHtml = (sources: AiSource[]): Html => html`
  <div class="answer-part">
    <div class="answer-head">${icon('link', 14)}${t('ai.sourcesLabel')}</div>
    <ol class="answer-sources">${sources.map(
      (source, i) =>
        html`<li><button class="answer-source" data-source="${i}" title="${titleOf(source)}"><b>[${i + 1}]</b><span>${sourceText(source)}</span></button></li>`,
    )}</ol>
  </div>`;

const titleOf = ({ doc, snippet }: AiSource) => (doc ? t('ai.docSrcTitle', { name: doc.name }) : snippet);

function sourceText({ doc, snippet }: AiSource): Html {
  if (!doc) return html`${snippet}`;
  const place = locLabel(doc.loc);
  return html`${icon('file-text', 14)}<b>${doc.name}</b>${place && ` · ${place}`} ${snippet}`;
}

const HINTS = {
  docsOff: 'ai.hint.docsOff',
  docsNotFound: 'ai.hint.docsNotFound',
  docsWithheld: 'ai.hint.docsWithheld',
} as const;

const hintHtml = (hint: keyof typeof HINTS): Html => html`
  <div class="answer-part answer-hint">
    ${icon('database', 14)}<span>${t(HINTS[hint])}
    ${hint === 'docsOff' && html`<button class="answer-link" data-answer="index">${t('ai.hint.docsOpen')}</button>`}</span>
  </div>`;

async function openSource({ doc, peerId, msgId }: AiSource) {
  if (!doc) return openChatAtMessage(peerId, msgId);
  if (!(await quietly(API.fm.locate(doc.path)))) return appToast(t('ai.docGone', { name: doc.name }));
  const place = locLabel(doc.loc);
  if ((await shelf.show!(doc.path)) && place) appToast(`${doc.name} · ${place}`);
}
