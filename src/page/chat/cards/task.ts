import type { Message, TaskPriority } from '../../../shared/messages/kinds.ts';
import { isOpenTask, isOverdue, type TaskState } from '../../../shared/messages/tasks.ts';
import { goneAssignee, nameNow } from '../../people.ts';
import { state } from '../../state.ts';
import { fmtDateTime } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon } from '../../ui/icons.ts';
import { t } from '../../ui/texts.ts';
import { taskStateOf } from '../task-changes.ts';
import { cardText, isClosed, slipFoot, slipHead } from './parts.ts';

/** How a status is called, and the colour of its chip. */
const STATUSES = {
  open: ['task.status.open', ''],
  doing: ['task.status.doing', 'ink'],
  done: ['task.status.done', 'ok'],
  cancelled: ['task.status.cancelled', ''],
} as const;
export const statusLabel = (status: string): string =>
  t((Object.hasOwn(STATUSES, status) ? STATUSES[status as TaskState['status']] : STATUSES.cancelled)[0]);
export const statusChip = (status: TaskState['status']): Html =>
  html`<span class="chip ${STATUSES[status]?.[1]}">${statusLabel(status)}</span>`;

export const priorityLabel = (priority: TaskPriority): string => t(`taskhub.prio.${priority}`);
const PRIORITY_LOOK = { urgent: 'seal', high: 'warn', normal: '', low: '' };
/** Nothing for what is as important as most. */
export const prioChip = ({ priority = 'normal' }: Pick<TaskState, 'priority'>): Html | false =>
  priority !== 'normal' &&
  html`<span class="chip ${PRIORITY_LOOK[priority]}" title="${t('taskhub.priority')}">${icon('flag', 14)}${priorityLabel(priority)}</span>`;

const assigneeText = (task: TaskState, chatId: string): string | undefined =>
  (isOpenTask(task) && goneAssignee(task, chatId)) || nameNow(task.assignee, task.assigneeName);
/** The same for lists, where the user looks for the own tasks among those of colleagues. */
export const doerOf = (task: TaskState, chatId: string): string | undefined =>
  task.assignee && task.assignee === state.me?.deviceId ? t('task.meDefault') : assigneeText(task, chatId);

export function taskCardHtml(message: Message<'task'>, meta: Html): Html {
  const task = taskStateOf(message);
  const isOpen = isOpenTask(task);
  /** Here "Take task" would take it back from the colleague who has it. */
  const isGiven = message.out && !!task.assignee && task.assignee !== state.me?.deviceId;
  const act = (to: 'doing' | 'done', text: string, look: string) =>
    html`<button class="button small ${look} task-act" data-key="${to}" data-task="${task.taskId}" data-act="${to}" ${isClosed(message) && 'disabled'}>${text}</button>`;
  const tile = html`<span class="slip-icon">${icon(task.status === 'done' ? 'square-check-big' : 'square-check')}</span>`;
  const assignee = assigneeText(task, message.peerId);
  const description = cardText(task.description);
  const facts = html`${prioChip(task)}${assignee && html`<span>${icon('user', 14)}${assignee}</span>`}${
    task.deadline &&
    html`<span class="${isOverdue(task) && 'overdue'}">${icon('clock', 14)}${fmtDateTime(task.deadline)}</span>`
  }${
    description &&
    html`<span title="${description}">${icon('file-text', 14)}<span class="task-text">${description}</span></span>`
  }${!isOpen && meta}`;
  return html`${slipHead(tile, task.title, facts, statusChip(task.status))}${
    isOpen &&
    slipFoot(
      html`${task.status === 'open' && !isGiven && act('doing', t('task.receive'), 'soft')}${act('done', t('task.doneNow'), '')}${meta}`,
    )
  }`;
}
