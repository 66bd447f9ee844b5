/** A task as the lists show it: in the hub and on its board. */
import type { JiraIssue, JiraStatusCat, JiraSubtask } from '../../shared/jira.ts';
import { isOverdue } from '../../shared/messages/tasks.ts';
import { doerOf, prioChip, statusChip } from '../chat/cards/task.ts';
import { avatar, chatNameOf, colorOf, goneAssignee } from '../people.ts';
import { findChat, state } from '../state.ts';
import { fmtDateTime, fmtShort, needsYear } from '../ui/format.ts';
import { type Html, html } from '../ui/html.ts';
import { type IconName, icon } from '../ui/icons.ts';
import { t } from '../ui/texts.ts';
import { type ChatTask, type HubTask, isJiraTask, taskAssigneeName } from './hub-task.ts';
import { taskDateText, taskRelTime } from './times.ts';
import './rows.css';

function checklistChip({ checklist }: HubTask): Html | false {
  if (!checklist) return false;
  const done = checklist.filter(item => item.done).length;
  return html`<span class="task-items ${done === checklist.length && 'complete'}" title="${t('taskhub.checklist')}">${icon('check', 14)}${done}/${checklist.length}</span>`;
}

/** What a press on the sign before a task does: it ends or reopens it, or chooses it while several are chosen. */
function checkHtml(task: HubTask, isChosen: boolean | null): Html {
  if (isJiraTask(task)) return html`<span class="task-link">${icon('link', 16)}</span>`;
  const isDone = task.status === 'done';
  const text = isChosen !== null ? task.title : t(isDone ? 'taskhub.markReopen' : 'taskhub.markDone');
  return html`<button class="check ${isChosen === null && 'round'}" role="checkbox" tabindex="-1" aria-checked="${String(
    isChosen ?? isDone,
  )}" title="${text}" aria-label="${text}"></button>`;
}

const STATUS_LOOK: Record<JiraStatusCat, string> = { new: '', indeterminate: 'ink', done: 'ok' };
/** Each Jira has its own words for how far an issue is. */
export const jiraStatusChip = ({ status, statusCat }: JiraSubtask): Html =>
  html`<span class="chip ${STATUS_LOOK[statusCat]}" title="${status}"><span class="ellipsis">${status}</span></span>`;

function jiraOrigin({ key, parent, project, type }: JiraIssue): Html {
  const place = parent ? t('jira.subOf', { key: parent.key }) : [project, type].filter(Boolean).join(' · ');
  return html`<span class="chip">${key}</span><span class="ellipsis" title="${parent?.summary ?? place}">${place}</span>`;
}

const fact = (sign: IconName, text: string, look: string): Html =>
  html`<span class="${look}">${icon(sign, 14)}<span class="ellipsis" title="${text}">${text}</span></span>`;
/** In words: a chat between two is called like one of them, whoever has the task. Jira lists only the user's. */
function doerFact(task: HubTask): Html | false {
  const name = !isJiraTask(task) && doerOf(task, task.chatId);
  return !!name && fact('user', name, 'task-doer');
}
const chatFact = ({ chatId }: ChatTask): Html => fact('message-square', chatNameOf(chatId), 'task-chat');
const originHtml = (task: HubTask): Html => (isJiraTask(task) ? jiraOrigin(task.jira) : chatFact(task));
/** Who has it, and where it comes from if there is room for both. */
export const namesHtml = (task: HubTask): Html =>
  isJiraTask(task)
    ? originHtml(task)
    : html`<span class="task-names">${doerFact(task)}${originHtml(task)}</span>`;

export function assigneeAvatar(task: HubTask): Html {
  const name = taskAssigneeName(task);
  if (isJiraTask(task)) return jiraAvatar(name);
  const gone = goneAssignee(task, task.chatId);
  if (gone || !name) return nobody(gone);
  const { me } = state;
  const person = task.assignee === me?.deviceId ? me : findChat(task.assignee);
  return somebody(name, {
    name: person?.name ?? name,
    color: colorOf(task.assignee),
    avatar: person?.avatar,
  });
}

const nobody = (why = t('taskhub.unassigned')): Html =>
  html`<span class="task-nobody" title="${why}">${icon('user', 14)}</span>`;
const somebody = (title: string, pictured: Parameters<typeof avatar>[0]): Html =>
  html`<span class="task-somebody" title="${title}">${avatar(pictured)}</span>`;

/** Of people in Jira only the name is known, and nothing of who hasn't any. */
export const jiraAvatar = (name: string | undefined): Html =>
  name ? somebody(name, { name, color: colorOf(name) }) : nobody();

function dueHtml(task: HubTask): Html {
  const { deadline, status } = task;
  if (!deadline) return html`<span class="task-due meta">${t('taskhub.noDue')}</span>`;
  // The column has no room for a year and a clock time.
  const when = needsYear(deadline) ? fmtShort(deadline) : fmtDateTime(deadline);
  return html`<span class="task-due ${isOverdue(task) && 'overdue'}" title="${taskDateText(deadline)}"><b>${when}</b>${
    status !== 'done' && html`<small>${taskRelTime(deadline)}</small>`
  }</span>`;
}

export interface RowLook {
  /** Its details are shown. */
  isSelected: boolean;
  /** Null while a press opens a task; else whether this one is among those to be changed together. */
  isChosen: boolean | null;
  /** An issue may also stand in a list that is hidden: so that each row has an id of its own. */
  list?: 'task' | 'issue';
}

export const rowAttributes = (task: HubTask, { isSelected, isChosen, list = 'task' }: RowLook): Html =>
  html`id="${list}-${task.taskId}" data-key="${task.taskId}" role="option" aria-selected="${String(isChosen ?? isSelected)}" ${isSelected && html`aria-current="true"`}`;

export const ROW_HEIGHT = 53;

/** One line of the list, so many pixels below its top. */
export const taskHubRow = (task: HubTask, look: RowLook, top: number): Html => html`
  <div class="task-row ${task.status}" ${rowAttributes(task, look)} style="top: ${top}px">
    ${checkHtml(task, look.isChosen)}
    <span class="row-text">
      <span class="task-title ellipsis" title="${task.title}">${task.title}</span>
      <span class="task-facts meta">${namesHtml(task)}${prioChip(task)}${checklistChip(task)}</span>
    </span>
    <span class="task-status">${isJiraTask(task) ? jiraStatusChip(task.jira) : statusChip(task.status)}</span>
    ${assigneeAvatar(task)}
    ${dueHtml(task)}
  </div>`;

/** The same on the board. */
export function taskCard(task: HubTask, look: RowLook): Html {
  const chips = html`${doerFact(task)}${prioChip(task)}${checklistChip(task)}`;
  return html`
    <div class="card task-card ${task.status}" ${rowAttributes(task, look)} ${!isJiraTask(task) && html`draggable="true"`}>
      ${checkHtml(task, null)}
      <span class="task-title" title="${task.title}">${task.title}</span>
      <span class="task-facts meta">${originHtml(task)}${dueHtml(task)}</span>
      ${chips.text && html`<span class="task-chips meta">${chips}</span>`}
    </div>`;
}
