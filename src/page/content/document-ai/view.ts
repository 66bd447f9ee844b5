/*
 * Draws the panel in which AI summarises a document, translates it or lists the work it mentions.
 * `panelView` reads the shared `docAi` state and returns Html; nothing here starts a run or
 * listens to clicks. What a press means is left in `data-kind`, `data-do` and `data-item` for a
 * click handler to read. Once a run isn't idle, `body` chooses by `run.is` between the failure,
 * the text, the progress and the finished items with their notes.
 */
import type { WorkItem } from '../../../shared/assistant.ts';
import type { DocAiKind } from '../../../shared/bridge/content.ts';
import { LOCALES } from '../../../shared/texts.ts';
import { chatNameOf } from '../../people.ts';
import { aiCloudBadge, aiSettings } from '../../shell/ai-readiness.ts';
import { fmtCount } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { type IconName, icon, iconButton } from '../../ui/icons.ts';
import { t, textOr } from '../../ui/texts.ts';
import { docAi, type Run } from './run.ts';
import { madeIn, whenLabel } from './work-items.ts';

/**
 * Being a full Record, it stops compiling when DocAiKind gains a kind without an icon.
 */
const ICONS: Record<DocAiKind, IconName> = {
  summary: 'file-text',
  translate: 'languages',
  tasks: 'list-todo',
};

export const panelView = (): Html => html`
  <div class="doc-ai-head">
    <h3>${icon('sparkles', 16)}<span class="doc-ai-title">${t('fm.ai.menu')}</span>${aiCloudBadge()}</h3>
    ${actionButton('summary')}
    <span class="doc-ai-pair">${actionButton('translate')}${languages()}</span>
    ${actionButton('tasks')}
    ${iconButton('x', t('modal.close'), html`data-do="close"`, { size: 18 })}
  </div>
  ${docAi.run.is !== 'idle' && body(docAi.run)}`;

/** The pressed button keeps the focus while it waits, so it isn't disabled in earnest. */
function actionButton(kind: DocAiKind): Html {
  const { run } = docAi;
  // The kind stays marked as pressed after its run has ended or failed, until the run is idle
  // again or is of another kind.
  const isPressed = run.is !== 'idle' && run.kind === kind;
  // `aria-disabled` only announces the state: a click still arrives during a run, and its handler
  // has to decide what that does.
  return html`<button class="button small ${isPressed && 'soft'}" data-kind="${kind}" aria-pressed="${String(isPressed)}"
      aria-disabled="${String(run.is === 'running')}">${icon(ICONS[kind], 16)}${t(`fm.ai.${kind}`)}</button>`;
}

/**
 * Unlike the buttons, the list really is disabled during a run. It shows `docAi.lang`, while the
 * title in `body` names the language kept in the run itself.
 */
const languages = (): Html => html`
  <select class="input" id="docAiLang" aria-label="${t('fm.ai.translate')}" ${docAi.run.is === 'running' && 'disabled'}>
    ${LOCALES.map(lang => html`<option value="${lang}" ${lang === docAi.lang && 'selected'}>${t(`lang.${lang}`)}</option>`)}
  </select>`;

function body(run: Exclude<Run, { is: 'idle' }>): Html {
  const { kind, lang } = run;
  // A run that isn't idle needs `docAi.file` to be set, or this throws.
  const name = docAi.file!.name;
  const title = t(`fm.ai.panelTitle.${kind}`, { name, lang: t(`lang.${lang}`) });
  // Text shows while it is still running as well as at the end, but not for tasks, which are drawn
  // as a list of items. An empty list of items still goes to `workItems`, which says that nothing
  // was found.
  return html`
    <div class="doc-ai-body">
      <h4 class="ellipsis" title="${title}">${title}</h4>
      ${run.is === 'failed' && failure(run.error)}
      ${run.is !== 'failed' && kind !== 'tasks' && html`<div class="doc-ai-text selectable" tabindex="0" id="docAiText">${run.text}</div>`}
      ${run.is === 'running' && progress(run)}
      ${run.is === 'done' && html`${run.result?.items && workItems(run.result.items)}${notes(run)}`}
    </div>`;
}

/** The same element from the first step to the end, so that each is read out. */
const statusLine = (told: unknown, button: unknown): Html => html`
  <div class="doc-ai-line" data-key="status"><div class="meta" role="status">${told}</div>${button}</div>`;

function progress({ step, total, isWaiting }: Extract<Run, { is: 'running' }>): Html {
  // Step 2 of 5 is told in numbers; with no step yet, or a total of 1, the general words do.
  const part = step && total! > 1 ? t('fm.ai.progress', { step, total }) : t('fm.ai.running');
  return statusLine(
    isWaiting && html`<p><span class="spinner"></span>${part}</p>`,
    html`<button class="button small" data-do="stop">${t('fm.ai.stop')}</button>`,
  );
}

/** What is missing or wrong can be set there. */
const SET_UP = ['off', 'noUrl', 'key', 'model', 'policy', 'modelMissing', 'modelDamaged'].map(
  reason => `ai.err.${reason}`,
);

/**
 * The error is itself a text key. `SET_UP` holds whole keys such as `ai.err.key`, so a bare `key`
 * wouldn't bring the settings button; retrying is offered either way.
 */
function failure(error: string): Html {
  return html`
    <p class="doc-ai-failure" role="alert">${icon('circle-alert', 16)}${textOr(error, t('fm.ai.err.generic'))}</p>
    <div class="doc-ai-line">
      ${SET_UP.includes(error) && aiSettings.open && html`<button class="button small solid" data-do="settings">${t('fm.ai.offOpen')}</button>`}
      <button class="button small" data-do="retry">${t('fm.ai.retry')}</button>
    </div>`;
}

function notes({ text, result }: Extract<Run, { is: 'done' }>): Html {
  // A run can be done without a result; then no note applies and just the AI label remains.
  const { truncated, usedChars, totalChars, extractTruncated, demo } = result ?? {};
  const used = { used: fmtCount(usedChars ?? 0), total: fmtCount(totalChars ?? 0) };
  // One note on length at most: a text cut for the AI hides the note that its extraction was cut.
  const said = [
    truncated ? t('fm.ai.truncated', used) : extractTruncated && t('fm.ai.extractTruncated'),
    demo && t('fm.ai.demo'),
  ];
  return statusLine(
    html`${said.map(note => note && html`<p>${note}</p>`)}<p>${icon('sparkles', 14)}${t('fm.ai.aiLabel')}</p>`,
    text && html`<button class="button small" data-do="copy">${icon('copy', 16)}${t('fm.ai.copy')}</button>`,
  );
}

function workItems(items: WorkItem[]): Html {
  if (!items.length) return html`<p class="dialog-text">${t('fm.ai.tasks.none')}</p>`;
  // `madeIn` knows items by object, not by content, so the hint goes once one of these very
  // objects has been made into something.
  const isNew = !items.some(item => madeIn.has(item));
  return html`${isNew && html`<p class="meta">${t('fm.ai.tasks.hint')}</p>`}<ul class="doc-ai-items" tabindex="0">${items.map(workItem)}</ul>`;
}

/**
 * `i` goes into `data-item`, so the drawn order must stay that of `result.items`. The button stays
 * after the item was made, in a plainer look.
 */
function workItem(item: WorkItem, i: number): Html {
  const { type, title, assignee } = item;
  const isEvent = type === 'event';
  const chatId = madeIn.get(item);
  const facts = [whenLabel(item) || t('fm.ai.tasks.noTime')];
  if (assignee) facts.push(t('fm.ai.tasks.assignee', { name: assignee }));
  return html`
    <li>
      ${icon(chatId ? 'check' : isEvent ? 'calendar' : 'list-todo', 18)}
      <span class="file-facts"><span>${title}</span><span class="meta">${facts.join(' · ')}</span>${
        chatId && html`<b class="meta">${t('fm.ai.tasks.made', { name: chatNameOf(chatId) })}</b>`
      }</span>
      <button class="button small ${!chatId && 'soft'}" data-item="${i}">${t(isEvent ? 'fm.ai.tasks.mkEvent' : 'fm.ai.tasks.mkTask')}</button>
    </li>`;
}
