/** The details of an issue, where each field is changed in its place. */
import {
  type JiraComment,
  type JiraIssue,
  type JiraSubtask,
  type JiraTransition,
  MAX_COMMENT,
  MAX_ISSUE_TEXT,
  MAX_SUMMARY,
  type SprintData,
} from '../../../shared/jira.ts';
import { prioChip } from '../../chat/cards/task.ts';
import { API } from '../../state.ts';
import { fmtDateTime } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { type IconName, icon } from '../../ui/icons.ts';
import { dateText } from '../../ui/moment.ts';
import { on } from '../../ui/on.ts';
import { t } from '../../ui/texts.ts';
import { typed } from '../../ui/typed.ts';
import { dropDraft } from '../drafts.ts';
import { dueSection } from '../dues.ts';
import { dueChip, onEnter, section, typedLine } from '../fields.ts';
import { changeHub } from '../hub.ts';
import type { JiraTask } from '../hub-task.ts';
import { jiraAvatar, jiraStatusChip } from '../rows.ts';
import { takeBackButton } from '../texts.ts';
import { isSending, jiraAddSubtask, jiraDoTransition, jiraEditIssue, jiraSendComment } from './actions.ts';
import { jiraDetailOf } from './details.ts';
import { draftOf, draftsOf, fieldAt, keyAt } from './fields.ts';
import { jiraConfig, jiraHost } from './jira.ts';
import { projectName } from './project-list.ts';
import { chooseSprint, sprintData } from './sprint.ts';
import { WORKLOG_KEYS, WORKLOG_PRESSES, worklogHtml } from './worklog.ts';
import './detail.css';

export function setUpJiraDetail(panel: HTMLElement) {
  on(panel, 'click', {
    '[data-issue] [data-step]': button => {
      const key = keyAt(button);
      const step = jiraDetailOf(key)?.answer?.transitions.find(({ id }) => id === button.dataset.step);
      if (step) void jiraDoTransition(key, step);
    },
    '[data-open-project]': ({ dataset }) =>
      changeHub({ page: 'project', openProject: dataset.openProject!, selected: null }),
    '[data-open-sprint]': button => {
      const { board, sprint } = sprintOf(keyAt(button)) ?? {};
      if (board) chooseSprint(board, sprint?.id);
    },
    '#jiraSubAdd': addSubtask,
    ...WORKLOG_PRESSES,
    '[data-assign]': button =>
      jiraEditIssue(keyAt(button), { assign: button.dataset.assign as 'me' | 'none' }),
    '#jiraCommentSend': sendComment,
    '#jiraOpen': button => API.jiraOpen(keyAt(button)),
  });
  on(panel, 'keydown', {
    '#jiraSubText': (field, event) => onEnter(event, () => addSubtask(field)),
    ...WORKLOG_KEYS,
    '#jiraCommentText': (field, event) => {
      if (event.ctrlKey || event.metaKey) onEnter(event, () => sendComment(field));
    },
  });
}

async function addSubtask(control: HTMLElement) {
  const field = fieldAt(control, 'jiraSubText');
  const { value } = field;
  const summary = typedLine(field);
  if (summary && (await jiraAddSubtask(keyAt(control), summary))) dropDraft(field, value);
}

async function sendComment(control: HTMLElement) {
  const field = fieldAt(control, 'jiraCommentText');
  const { value } = field;
  if (value.trim() && (await jiraSendComment(keyAt(control), typed(field)))) dropDraft(field, value);
}

export function jiraDetailHtml(task: JiraTask): Html {
  const { key, jira: issue } = task;
  const { answer, error } = jiraDetailOf(key) ?? {};
  const { parent } = issue;
  return html`
    <div class="task-sheet" data-key="${task.taskId}" data-issue="${key}" data-drafts="${draftsOf(key)}">
      <div class="task-fields">
        ${crumbs(issue)}
        ${
          parent &&
          html`<button class="jira-parent" data-jira-key="${parent.key}" title="${parent.summary}">
            <span class="meta">${t('jira.parentOf')}</span><span class="chip">${parent.key}</span><span class="ellipsis">${parent.summary}</span></button>`
        }
        <textarea id="jiraTitle" data-draft rows="1" maxlength="${MAX_SUMMARY}" aria-label="${t('taskhub.titleLabel')}" spellcheck="false">${draftOf(key, 'jiraTitle') ?? issue.summary}</textarea>
        <p class="task-state">${jiraStatusChip(issue)}${prioChip(task)}${dueChip(task)}</p>
        ${error && html`<p class="jira-failed" role="alert">${icon('triangle-alert', 16)}${t(`jira.err.${error}`)}</p>`}
        ${(answer || !error) && section(t('jira.changeStatus'), stepsHtml(key, answer?.transitions))}
        ${subtasksHtml(issue)}
        ${answer && (issue.time || answer.worklogs.length > 0) && worklogHtml(issue, answer.worklogs)}
        ${assigneeHtml(issue)}
        ${dueSection(dateText(issue.due), { kind: 'day' })}
        ${infoHtml(issue)}
        ${section(
          t('taskhub.description'),
          html`<textarea class="input" id="jiraText" data-draft ${isWhole(issue) ? html`maxlength="${MAX_ISSUE_TEXT}"` : html`readonly`}
            placeholder="${t('jira.noDescription')}" aria-label="${t('taskhub.description')}">${draftOf(key, 'jiraText') ?? issue.description}</textarea>
            ${!isWhole(issue) && html`<p class="meta">${t('jira.textTooLong')}</p>`}`,
        )}
        ${commentsHtml(key, answer?.comments)}
      </div>
      <footer>
        <button class="button" id="jiraOpen">${icon('external-link', 16)}${t('jira.open')}</button>
        ${takeBackButton(draftsOf(key))}
      </footer>
    </div>`;
}

/** A description that was cut on its way here would lose the rest of its text with any change. */
const isWhole = ({ description = '' }: JiraIssue): boolean => description.length < MAX_ISSUE_TEXT;

function crumbs({ key, project }: JiraIssue): Html {
  const name = projectName(project);
  const sprint = sprintOf(key)?.sprint;
  return html`
    <p class="task-origin meta" title="Jira · ${jiraHost()}">
      <button class="jira-crumb ellipsis" data-open-project="${project}" title="${name}">${name}</button>
      ${
        sprint &&
        html`${icon('chevron-right', 14)}<button class="jira-crumb ellipsis" data-open-sprint title="${sprint.name}">${sprint.name}</button>`
      }
      ${icon('chevron-right', 14)}<span class="jira-key">${key}</span>
    </p>`;
}

/** The sprint that was looked at last, where the issue stands in it. */
function sprintOf(key: string): SprintData | undefined {
  const data = sprintData();
  return data?.issues.some(issue => issue.key === key) ? data : undefined;
}

const STEP_SIGNS: Record<JiraTransition['toCat'], IconName> = {
  new: 'circle-dashed',
  indeterminate: 'loader',
  done: 'circle-check',
};

function stepsHtml(key: string, steps: readonly JiraTransition[] | undefined): Html {
  if (!steps) return html`<p class="meta">${t('jira.loading')}</p>`;
  if (!steps.length) return html`<p class="meta">${t('jira.noTransitions')}</p>`;
  return html`<div class="jira-steps">${steps.map(
    ({ id, name, toStatus, toCat }) => html`
      <button class="button small" data-step="${id}" ${isSending('step', key) && 'disabled'}>${icon(STEP_SIGNS[toCat], 14)}<span>${name}${
        toStatus !== name && html` <small>${toStatus}</small>`
      }</span></button>`,
  )}</div>`;
}

function subtasksHtml({ key, subtasks = [], parent }: JiraIssue): Html {
  const done = subtasks.filter(({ statusCat }) => statusCat === 'done').length;
  const title = t('jira.subtasks');
  const placeholder = t('jira.subtaskPlaceholder');
  return html`
    <section>
      <h3 class="section-label">${title}${subtasks.length > 0 && ` (${done}/${subtasks.length})`}</h3>
      ${
        subtasks.length
          ? html`<progress class="progress" value="${done}" max="${subtasks.length}" aria-label="${title}"></progress>
            <div class="jira-subtasks">${subtasks.map(subtaskHtml)}</div>`
          : html`<p class="meta">${t('jira.noSubtasks')}</p>`
      }
      ${
        !parent &&
        html`<div class="task-new-step">
          <input class="input" id="jiraSubText" data-draft maxlength="${MAX_SUMMARY}" value="${draftOf(key, 'jiraSubText')}"
            placeholder="${placeholder}" aria-label="${placeholder}" autocomplete="off">
          <button class="button" id="jiraSubAdd" ${isSending('subtask', key) && 'disabled'}>${t('jira.subtaskAdd')}</button>
        </div>`
      }
    </section>`;
}

const subtaskHtml = (subtask: JiraSubtask): Html => html`
  <button class="row ${subtask.statusCat === 'done' && 'done'}" data-key="${subtask.key}" data-jira-key="${subtask.key}">
    <span class="chip">${subtask.key}</span><span class="ellipsis" title="${subtask.summary}">${subtask.summary}</span>${jiraStatusChip(subtask)}
  </button>`;

function assigneeHtml({ assignee }: JiraIssue): Html {
  const isMine = !!assignee && assignee === jiraConfig?.user;
  return section(
    t('taskhub.assignee'),
    html`<div class="jira-assignee">${jiraAvatar(assignee)}<span class="ellipsis">${assignee ?? t('taskhub.unassigned')}</span>
      ${!isMine && html`<button class="button text small" data-assign="me">${t('jira.assignMe')}</button>`}
      ${assignee && html`<button class="button text small" data-assign="none">${t('jira.unassign')}</button>`}</div>`,
  );
}

const infoHtml = ({ reporter, labels = [] }: JiraIssue): Html | false =>
  (!!reporter || labels.length > 0) &&
  section(
    t('jira.info'),
    html`${reporter && html`<p class="jira-reporter"><span class="meta">${t('jira.reporter')}</span> ${reporter}</p>`}
      ${
        labels.length > 0 &&
        html`<p class="task-state"><span class="meta">${t('jira.labels')}</span>${labels.map(label => html`<span class="chip" title="${label}"><span class="ellipsis">${label}</span></span>`)}</p>`
      }`,
  );

function commentsHtml(key: string, comments: readonly JiraComment[] | undefined): Html {
  const placeholder = t('jira.commentPlaceholder');
  const count = comments?.length ?? 0;
  return section(
    t('jira.comments') + (count ? ` (${count})` : ''),
    html`
      ${
        count > 0 &&
        html`<ul class="jira-entries">${comments!.map(
          ({ id, author, body, created }) => html`
            <li data-key="comment ${id}">${jiraAvatar(author)}
              <div><b>${author}</b> <span class="meta">${created > 0 && fmtDateTime(created)}</span>
                <p class="selectable">${body}</p></div></li>`,
        )}</ul>`
      }
      ${comments && !count && html`<p class="meta">${t('jira.noComments')}</p>`}
      <textarea class="input" id="jiraCommentText" data-draft rows="2" maxlength="${MAX_COMMENT}" placeholder="${placeholder}" aria-label="${placeholder}">${draftOf(key, 'jiraCommentText')}</textarea>
      <button class="button" id="jiraCommentSend" ${isSending('comment', key) && 'disabled'}>${t('jira.commentSend')}</button>`,
  );
}
