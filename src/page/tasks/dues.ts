/** When a task is due, be it one of a chat or an issue of Jira: chosen with one press, or typed. */
import { type Html, html } from '../ui/html.ts';
import { type Asked, dateText, isoDay, momentOf, momentText } from '../ui/moment.ts';
import { enterText, momentField } from '../ui/moment-field.ts';
import { on } from '../ui/on.ts';
import { t } from '../ui/texts.ts';
import { tasksChanged } from './all-tasks.ts';
import { saveInTask } from './edits.ts';
import { catchUp, isTyped, restore, section, whenLeft } from './fields.ts';
import { jiraEditIssue } from './jira/actions.ts';
import { jiraIssueOf } from './jira/details.ts';
import { keyAt } from './jira/fields.ts';
import { chatTaskAt } from './shown.ts';
import { QUICK_DUES, type QuickDue, taskDueQuick } from './times.ts';

interface Due {
  /** As the field writes it; empty for none. */
  textOf(time: number | undefined): string;
  /** As everybody has it now. */
  now(control: Element): number | undefined;
  /** Answers whether it was taken. */
  send(control: Element, time: number | undefined): Promise<boolean>;
}

const ofTask: Due = {
  textOf: momentText,
  now: control => chatTaskAt(control)?.deadline,
  send: (control, time) => saveInTask(chatTaskAt(control), { deadline: time ?? null }),
};
const ofIssue: Due = {
  textOf: dateText, // Jira knows the day only
  now: control => jiraIssueOf(keyAt(control))?.due,
  send: (control, time) => jiraEditIssue(keyAt(control), { dueDate: time ? isoDay(time) : null }),
};
const dueAt = (control: Element): Due => (control.closest('[data-issue]') ? ofIssue : ofTask);

async function save(control: HTMLElement, time: number | undefined) {
  const { textOf, now, send } = dueAt(control);
  const isTaken = textOf(time) === textOf(now(control)) || (await send(control, time));
  if (!(control instanceof HTMLInputElement)) return;
  // Whoever stays in the field goes on from there.
  if (isTaken) control.defaultValue = textOf(time);
  else restore(control);
}

/** What can't be read stays there: the field has said so. */
function settle(field: HTMLInputElement) {
  const time = momentOf(field.value);
  if (isTyped(field) && time !== null) void save(field, time);
}

/** Whoever stays in the field without typing sees the day that a colleague has chosen since, and goes on from that one. */
function follow(field: HTMLInputElement) {
  const text = ofTask.textOf(ofTask.now(field));
  if (isTyped(field) || field.value === text) return;
  field.defaultValue = text;
  enterText(field, text);
  field.dispatchEvent(new Event('change', { bubbles: true }));
}

export function setUpDues(panel: HTMLElement) {
  // What was typed there is known by then, unlike at each drawing.
  tasksChanged.on(() => {
    const field = panel.querySelector<HTMLInputElement>('[data-task] #taskDue:focus');
    if (field) follow(field);
  });
  on(panel, 'click', {
    '[data-due]': button => {
      const kind = button.dataset.due as QuickDue | 'none';
      return save(button, kind === 'none' ? undefined : taskDueQuick(kind));
    },
  });
  // A day that was picked in the calendar counts at once.
  on(panel, 'change', { '#taskDue ~ [type="date"]': () => settle(panel.querySelector('#taskDue')!) });
  on(panel, 'focusout', {
    '#taskDue': whenLeft<HTMLInputElement>(field => {
      settle(field);
      const { textOf, now } = dueAt(field);
      catchUp(field, textOf(now(field)));
    }),
  });
}

/** For the mouse: by keys the field takes the same, and Tab leads on without changing the day. */
const quickButton = (kind: QuickDue | 'none', text: string): Html =>
  html`<button class="button text small" tabindex="-1" data-due="${kind}">${text}</button>`;

export const dueSection = (text: string, asked: Asked): Html =>
  section(
    t('taskhub.due'),
    html`${momentField(html`id="taskDue" aria-label="${t('taskhub.due')}"`, text, asked)}
      <div class="task-quick">${QUICK_DUES.map(({ kind, text }) => quickButton(kind, text))}${
        text && quickButton('none', t('taskhub.quickClear'))
      }</div>`,
  );
