/** The details of one task, where each field is changed in its place. */
import { TASK_PRIORITIES, type TaskPriority, type TaskStatus } from '../../shared/messages/kinds.ts';
import { MAX_DESCRIPTION, MAX_TITLE } from '../../shared/messages/tasks.ts';
import { priorityLabel, statusChip, statusLabel } from '../chat/cards/task.ts';
import { assigneesOf, TASK_DUE } from '../chat/dialogs/task.ts';
import { openChatAtMessage } from '../chat/open.ts';
import { chatNameOf, goneAssignee } from '../people.ts';
import { findChat } from '../state.ts';
import { segments } from '../ui/controls.ts';
import { type Html, html } from '../ui/html.ts';
import { icon, iconButton } from '../ui/icons.ts';
import { openMenu } from '../ui/menu.ts';
import { momentText } from '../ui/moment.ts';
import { on } from '../ui/on.ts';
import { render } from '../ui/render.ts';
import { t } from '../ui/texts.ts';
import { CHECKLIST_CHANGES, CHECKLIST_KEYS, CHECKLIST_PRESSES, checklistHtml } from './checklist.ts';
import { draftAt, draftIn, keepDraft } from './drafts.ts';
import { dueSection, setUpDues } from './dues.ts';
import { confirmCancel, saveInTask, type TaskPatch, updateTaskFromHub } from './edits.ts';
import { dueChip, type Field, onEnter, section, whenLeft } from './fields.ts';
import { changeHub, hub, hubChanged } from './hub.ts';
import {
  type ChatTask,
  type HubTask,
  isJiraTask,
  type JiraTask,
  prioOf,
  taskAssigneeName,
} from './hub-task.ts';
import { jiraDetailHtml, setUpJiraDetail } from './jira/detail.ts';
import { ensureJiraDetail } from './jira/details.ts';
import { jiraLeft } from './jira/jira.ts';
import { assigneeAvatar } from './rows.ts';
import { chatTaskAt, chatTaskOf, LANES, selectedTask } from './shown.ts';
import { saveText, TEXT_FIELDS, takeBack, takeBackButton } from './texts.ts';
import './detail.css';

const panelElement = () => document.getElementById('taskDetail')!;

export function setUpDetail() {
  const panel = panelElement();
  on(panel, 'click', {
    '#taskDetailClose': closeDetails,
    '[data-status]': button => choose(button, 'status', button.dataset.status as TaskStatus),
    '[data-priority]': button => choose(button, 'priority', button.dataset.priority as TaskPriority),
    '#taskAssignee': openAssigneeMenu,
    '#taskOpenChat': button => {
      const { chatId, msgId } = chatTaskAt(button)!;
      void openChatAtMessage(chatId, msgId);
    },
    '#taskCancel': cancelTask,
    '#taskTakeBack': takeBack,
    ...CHECKLIST_PRESSES,
  });
  // A field that lost the focus to it would send its text once more.
  on(panel, 'mousedown', { '#taskTakeBack': (_, event) => event.preventDefault() });
  on(panel, 'change', CHECKLIST_CHANGES);
  on(panel, 'input', {
    '[data-draft]': field => keepDraft(field as Field),
  });
  on(panel, 'keydown', {
    '#taskTitle, #jiraTitle, #taskDue': (control, event) =>
      onEnter(event, () => {
        const field = control as Field;
        if (!field.ariaInvalid) field.blur(); // it counts now
        field.focus({ preventScroll: true });
        if (field.id === 'taskDue') field.select(); // another day takes its place
      }),
    ...CHECKLIST_KEYS,
  });
  on(panel, 'keydown', {
    [`${TEXT_FIELDS}, #taskDue`]: (field, event) =>
      event.key === 'Escape' && !event.isComposing && giveBack(field as Field),
  });
  on(panel, 'focusout', { [TEXT_FIELDS]: whenLeft(saveText) });
  setUpDues(panel);
  panel.addEventListener('focusout', () => hubChanged()); // the task may have left the list meanwhile
  setUpJiraDetail(panel);
}

/** Whoever has thought better of it leaves the field as it was. They can undo that, unlike a new value of the field. */
function giveBack(field: Field) {
  const before = draftAt(field)?.from ?? field.defaultValue;
  if (field.value === before) return;
  field.select();
  document.execCommand('insertText', false, before);
  field.dispatchEvent(new Event('change', { bubbles: true })); // what is typed next of a day goes with this one
}

/** Beside the pages of Jira they stand only while an issue is chosen. */
export const closeDetails = () =>
  changeHub(hub.page === 'tasks' ? { hasDetails: false } : { selected: null });

/** The user writes about the open task. */
export const isWriting = (): boolean =>
  !!document.activeElement?.matches('#taskDetail :is(textarea, input:not([type="checkbox"]))');

function choose<K extends 'status' | 'priority'>(button: HTMLElement, field: K, value: TaskPatch[K]) {
  const task = chatTaskAt(button);
  if (task && button.ariaPressed !== 'true') void updateTaskFromHub(task, { [field]: value });
}

/** Everybody in the conversation, and whoever has the task now. */
function peopleFor(task: ChatTask): { id: string; name: string }[] {
  const people = assigneesOf(findChat(task.chatId));
  const { assignee } = task;
  const isListed = !assignee || people.some(({ id }) => id === assignee);
  return isListed
    ? people
    : [
        ...people,
        { id: assignee, name: goneAssignee(task, task.chatId) ?? taskAssigneeName(task) ?? assignee },
      ];
}

function openAssigneeMenu(button: HTMLElement) {
  const task = chatTaskAt(button)!;
  const entry = (id: string | null, text: string) => ({
    text,
    checked: id === (task.assignee ?? null),
    run: () => id !== (task.assignee ?? null) && saveInTask(chatTaskAt(button), { assignee: id }),
  });
  openMenu(
    [entry(null, t('taskhub.unassigned')), ...peopleFor(task).map(({ id, name }) => entry(id, name))],
    button,
  );
}

async function cancelTask(button: HTMLElement) {
  const task = chatTaskAt(button)!;
  if (await confirmCancel(t('taskhub.cancelConfirm'), [task]))
    await updateTaskFromHub(task, { status: 'cancelled' });
}

/**
 * The issue, as it was when its details were read after what the user did last. Nobody asks Jira only because time
 * passes.
 */
let readFor: string | undefined;
for (const changed of [hubChanged, jiraLeft])
  changed.on(() => {
    readFor = undefined;
  });

function readDetails({ key, jira: { updated } }: JiraTask) {
  const issue = `${key} ${updated}`;
  if (issue === readFor) return;
  readFor = issue;
  void ensureJiraDetail(key);
}

export function drawDetail() {
  const panel = panelElement();
  const task = selectedTask();
  panel.hidden = hub.page === 'tasks' ? !hub.hasDetails : !task;
  if (task && isJiraTask(task) && !panel.hidden) readDetails(task);
  render(panel, taskHubDetail(task));
}

function taskHubDetail(task: HubTask | undefined): Html {
  return html`
    <header>
      <h2>${t('taskhub.details')}</h2>
      ${iconButton('x', t('taskhub.closeDetails'), html`id="taskDetailClose"`, { size: 18 })}
    </header>
    ${task ? (isJiraTask(task) ? jiraDetailHtml(task) : fieldsOf(task)) : emptyDetail()}`;
}

const emptyDetail = (): Html => html`
  <div class="task-none">
    ${icon('list-todo')}<b>${t('taskhub.selectTask')}</b><p class="meta">${t('taskhub.selectTaskHint')}</p>
  </div>`;

function fieldsOf(task: ChatTask): Html {
  const { taskId, title, description } = task;
  const isGone = !chatTaskOf(taskId); // what was being written can still be copied
  const name = chatNameOf(task.chatId);
  const descriptionHint = t('taskhub.descPlaceholder');
  return html`
    <div class="task-sheet" data-key="${taskId}" data-task="${taskId}" data-drafts="${taskId}">
      <div class="task-fields">
        <p class="task-origin meta">${icon('message-square', 14)}<span class="ellipsis" title="${name}">${t('taskhub.talveroSource')} · ${name}</span></p>
        <textarea id="taskTitle" data-draft rows="1" maxlength="${MAX_TITLE}" aria-label="${t('taskhub.titleLabel')}" spellcheck="false">${draftIn(taskId, 'taskTitle')?.text ?? title}</textarea>
        ${!isGone && choicesOf(task)}
        ${checklistHtml(task)}
        ${section(
          t('taskhub.description'),
          html`<textarea class="input" id="taskText" data-draft maxlength="${MAX_DESCRIPTION}" placeholder="${descriptionHint}"
            aria-label="${t('taskhub.description')}">${draftIn(taskId, 'taskText')?.text ?? description}</textarea>`,
        )}
      </div>
      <footer>${isGone ? html`<p class="error" role="alert">${t('taskhub.gone')}</p>` : buttonsOf(task)}</footer>
    </div>`;
}

const buttonsOf = ({ taskId, chatId }: ChatTask): Html => html`
  <button class="button" id="taskOpenChat" ${!findChat(chatId) && 'disabled'}>${t('taskhub.openChat')}</button>
  <button class="button text danger" id="taskCancel">${t('taskhub.cancelTask')}</button>
  ${takeBackButton(taskId)}`;

const choicesOf = (task: ChatTask): Html => html`
  <p class="task-state">${statusChip(task.status)}${dueChip(task)}</p>
  ${section(
    t('taskhub.changeStatus'),
    segments('status', LANES, task.status, statusLabel, t('taskhub.changeStatus')),
  )}
  ${section(
    t('taskhub.priority'),
    segments('priority', TASK_PRIORITIES, prioOf(task), priorityLabel, t('taskhub.priority')),
  )}
  ${section(
    t('taskhub.assignee'),
    html`<button class="input" id="taskAssignee" aria-haspopup="menu">
      ${assigneeAvatar(task)}<span class="ellipsis" title="${assigneeText(task)}">${assigneeText(task)}</span>${icon('chevron-down', 16)}</button>`,
  )}
  ${dueSection(momentText(task.deadline), TASK_DUE)}`;

const assigneeText = (task: ChatTask): string =>
  peopleFor(task).find(({ id }) => id === task.assignee)?.name ?? t('taskhub.unassigned');
