/** What stands under an answer: where it comes from, what it doesn't know, and a task made of it. */
import { type AiSource, sourcesShown } from '../../../shared/assistant.ts';
import { isAiPeer } from '../../../shared/messages/chats.ts';
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import { locLabel } from '../../content/locations.ts';
import { chatNameOf } from '../../people.ts';
import { fmtShort } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon } from '../../ui/icons.ts';
import { t } from '../../ui/texts.ts';
import { newestOnly } from '../written.ts';
import './below-answer.css';

export function belowAnswer({
  peerId,
  out,
  kind,
  text,
  aiSources,
  aiHint,
  aiPart,
}: StoredMessage): Html | false {
  if (!isAiPeer(peerId) || out || kind !== 'text') return false;
  return html`
    ${aiPart && html`<div class="answer-part answer-hint">${icon('message-square', 14)}<span>${newestOnly(aiPart)}</span></div>`}
    ${!!aiSources?.length && aiSourcesBlockHtml(aiSources, text)}
    ${aiHint && HINTS[aiHint] && aiHintHtml(aiHint)}
    ${text && aiActionsHtml()}`;
}

function aiSourcesBlockHtml(sources: AiSource[], answer: string): Html {
  const shown = sourcesShown(sources, answer).map(source => ({ source, i: sources.indexOf(source) }));
  return html`
    <div class="answer-part">
      <div class="answer-head">${icon('link', 14)}${t('ai.sourcesLabel')}</div>
      <ol class="answer-sources">${shown.map(
        ({ source, i }) =>
          html`<li><button class="filter-chip answer-source" data-source="${i}" title="${titleOf(source)}"><b>[${i + 1}]</b><span>${sourceText(source)}</span></button></li>`,
      )}</ol>
    </div>`;
}

const titleOf = ({ doc, peerId, snippet }: AiSource) =>
  doc ? t('ai.docSrcTitle', { name: doc.name }) : `${chatNameOf(peerId)}: ${snippet}`;

function sourceText({ doc, snippet, by, at }: AiSource): Html {
  if (!doc) return html`${at && html`<b>${by ?? t('service.you')}</b> · ${fmtShort(at)} · `}${snippet}`;
  const place = locLabel(doc.loc);
  return html`${icon('file-text', 14)}<b>${doc.name}</b>${place && ` · ${place}`} ${snippet}`;
}

const HINTS = {
  docsOff: 'ai.hint.docsOff',
  docsNotFound: 'ai.hint.docsNotFound',
  docsWithheld: 'ai.hint.docsWithheld',
  ownWithheld: 'ai.hint.ownWithheld',
  noSearch: 'ai.hint.noSearch',
} as const;

const aiHintHtml = (hint: keyof typeof HINTS): Html => html`
  <div class="answer-part answer-hint">
    ${icon('database', 14)}<span>${t(HINTS[hint])}
    ${hint === 'docsOff' && wayOut('index', t('ai.hint.docsOpen'))}
    ${hint === 'noSearch' && wayOut('settings', t('fm.ai.offOpen'))}</span>
  </div>`;

const wayOut = (to: string, text: string): Html =>
  html`<button class="answer-link" data-answer="${to}">${text}</button>`;

const aiActionsHtml = (): Html => html`
  <div class="answer-part">
    <button class="button small soft" data-answer="task">${icon('list-todo', 14)}${t('ai.makeTask')}</button>
  </div>`;
