/** Time spent on an issue: what is logged, and what the user adds to it. */
import { type JiraIssue, type JiraWorklog, MAX_LOG_NOTE } from '../../../shared/jira.ts';
import { HOUR_MS } from '../../../shared/units.ts';
import { confirmModal } from '../../ui/dialogs.ts';
import { fmtDateTime } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { iconButton } from '../../ui/icons.ts';
import { momentOf, momentText } from '../../ui/moment.ts';
import { momentField } from '../../ui/moment-field.ts';
import { t } from '../../ui/texts.ts';
import { appToast } from '../../ui/toast.ts';
import { typed } from '../../ui/typed.ts';
import { draftIn, dropDraft, forgetDraft, keepDraft } from '../drafts.ts';
import { onEnter, section } from '../fields.ts';
import { jiraAvatar } from '../rows.ts';
import { isSending, jiraLogWork, jiraRemoveWorklog } from './actions.ts';
import { durationText, parseDuration } from './durations.ts';
import { draftOf, draftsOf, fieldAt, keyAt } from './fields.ts';
import { jiraConfig } from './jira.ts';
import { spentHtml } from './spent.ts';

const SHOWN_WORKLOGS = 10;
const QUICK_TIMES = ['15m', '30m', '1h', '2h', '4h'];

async function logWork(control: HTMLElement) {
  const time = fieldAt(control, 'jiraLogTime');
  const start = fieldAt(control, 'jiraLogStart');
  const note = fieldAt(control, 'jiraLogNote');
  const seconds = parseDuration(typed(time));
  const started = start.value ? momentOf(start.value) : Date.now();
  if (!started) return start.focus(); // it has said so itself
  if (!seconds) {
    appToast(t('jira.logInvalid'));
    return time.focus();
  }
  const key = keyAt(control);
  const title = t('jira.logConfirm', { time: durationText(seconds), key });
  const desc = `${t('jira.logStarted')}: ${fmtDateTime(started)}`;
  if (!(await confirmModal({ title, desc, act: t('jira.logAdd') }))) return;
  keepDraft(start); // sent again, it is the same entry
  const sent = [time, start, note].map(field => [field, field.value] as const);
  if (!(await jiraLogWork(key, seconds, started, typed(note)))) return;
  for (const [field, value] of sent) dropDraft(field, value);
  start.value = momentText(Date.now());
}

async function dropWorklog(button: HTMLElement) {
  const key = keyAt(button);
  const title = t('jira.logDeleteConfirm');
  if (await confirmModal({ title, act: t('jira.logDelete'), destroys: true }))
    await jiraRemoveWorklog(key, button.dataset.dropLog!);
}

/** What can be pressed and typed, for whoever listens to the details. */
export const WORKLOG_PRESSES = {
  '[data-log-time]': (button: HTMLElement) => {
    const field = fieldAt(button, 'jiraLogTime');
    field.value = button.dataset.logTime!;
    keepDraft(field);
    field.focus();
  },
  '#jiraLogAdd': logWork,
  '[data-drop-log]': dropWorklog,
};
export const WORKLOG_KEYS = {
  '#jiraLogTime, #jiraLogNote': (field: HTMLElement, event: KeyboardEvent) =>
    onEnter(event, () => logWork(field)),
};

/** Now, unless the user has just chosen another time, or tries again what Jira hasn't taken. */
function startText(key: string): string {
  const now = Date.now();
  const chosen = draftIn(draftsOf(key), 'jiraLogStart');
  if (chosen && now - (momentOf(chosen.from) ?? 0) > HOUR_MS) forgetDraft(draftsOf(key), 'jiraLogStart');
  else if (chosen?.text) return chosen.text;
  return momentText(now);
}

export function worklogHtml({ key, time = {} }: JiraIssue, worklogs: readonly JiraWorklog[]): Html {
  const { estimate, remaining, spent = worklogs.reduce((sum, { seconds }) => sum + seconds, 0) } = time;
  const input = (id: string, hint: string, length: number, label = hint) =>
    html`<input class="input" id="${id}" data-draft value="${draftOf(key, id)}" placeholder="${hint}" aria-label="${label}" autocomplete="off" maxlength="${length}">`;
  return section(
    t('jira.logwork'),
    html`
      ${spentHtml({ spent, estimate, remaining })}
      <div class="task-quick">${QUICK_TIMES.map(
        text => html`<button class="button text small" data-log-time="${text}">${text}</button>`,
      )}</div>
      <div class="jira-log">
        ${input('jiraLogTime', t('jira.logTimePlaceholder'), 20, t('jira.logTime'))}
        ${momentField(
          html`id="jiraLogStart" data-draft title="${t('jira.logStarted')}" aria-label="${t('jira.logStarted')}"`,
          startText(key),
          { kind: 'moment', isOver: true },
        )}
        ${input('jiraLogNote', t('jira.logNotePlaceholder'), MAX_LOG_NOTE)}
        <button class="button" id="jiraLogAdd" ${isSending('worklog', key) && 'disabled'}>${t('jira.logAdd')}</button>
      </div>
      ${
        worklogs.length
          ? html`<ul class="jira-entries">${worklogs.slice(0, SHOWN_WORKLOGS).map(entryHtml)}</ul>`
          : html`<p class="meta">${t('jira.noWorklogs')}</p>`
      }`,
  );
}

const entryHtml = ({ id, author, seconds, started, comment }: JiraWorklog): Html => html`
  <li data-key="log ${id}">
    ${jiraAvatar(author)}
    <div><b>${durationText(seconds)}</b> <span class="meta">${started > 0 && fmtDateTime(started)}</span>
      ${comment && html`<p class="selectable">${comment}</p>`}</div>
    ${author === jiraConfig?.user && iconButton('x', t('jira.logDelete'), html`data-drop-log="${id}"`, { look: 'small', size: 14 })}
  </li>`;
