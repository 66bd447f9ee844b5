/** When a task is due, be it one of a chat or an issue of Jira: chosen with one press, or typed. */
import { type Html, html } from '../ui/html.ts';
import { momentOf, momentText } from '../ui/moment.ts';
import { on, whenQuiet } from '../ui/on.ts';
import { t } from '../ui/texts.ts';
import { appToast } from '../ui/toast.ts';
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
  send(control: Element, text: string): Promise<boolean>;
}

const ofTask: Due = {
  textOf: momentText,
  now: control => chatTaskAt(control)?.deadline,
  send: (control, text) => saveInTask(chatTaskAt(control), { deadline: momentOf(text) ?? null }),
};
const ofIssue: Due = {
  textOf: time => momentText(time).slice(0, 10), // Jira knows the day only
  now: control => jiraIssueOf(keyAt(control))?.due,
  send: (control, text) => jiraEditIssue(keyAt(control), { dueDate: text || null }),
};
const dueAt = (control: Element): Due => (control.closest('[data-issue]') ? ofIssue : ofTask);

async function save(control: HTMLElement, text: string) {
  const { textOf, now, send } = dueAt(control);
  const isTaken = text === textOf(now(control)) || (await send(control, text));
  if (!(control instanceof HTMLInputElement)) return;
  // Whoever stays in the field goes on from there.
  if (isTaken) control.defaultValue = text;
  else restore(control);
}

/** A date is typed number by number, and each of them makes another one: it counts once the field rests, or is left. */
const REST_MS = 1500;
const rest = whenQuiet((field: HTMLInputElement) => document.hasFocus() && settle(field), REST_MS);

function settle(field: HTMLInputElement) {
  rest.stop();
  if (field.validity.valid) {
    if (isTyped(field)) void save(field, field.value);
  } else if (field !== document.activeElement) {
    restore(field);
    appToast(t('taskhub.dueIncomplete')); // such as a day without a time
  }
}

export function setUpDues(panel: HTMLElement) {
  on(panel, 'click', {
    '[data-due]': button => {
      const kind = button.dataset.due as QuickDue | 'none';
      return save(button, kind === 'none' ? '' : dueAt(button).textOf(taskDueQuick(kind)));
    },
  });
  on(panel, 'input', { '#taskDue': field => rest(field as HTMLInputElement) });
  on(panel, 'focusout', {
    '#taskDue': whenLeft<HTMLInputElement>(field => {
      settle(field);
      const { textOf, now } = dueAt(field);
      catchUp(field, textOf(now(field)));
    }),
  });
}

const quickButton = (kind: QuickDue | 'none', text: string): Html =>
  html`<button class="button text small" data-due="${kind}">${text}</button>`;

/** What can be typed is said by the field's attributes. */
export const dueSection = (attributes: Html, isSet: boolean): Html =>
  section(
    t('taskhub.due'),
    html`<input class="input" id="taskDue" ${attributes} aria-label="${t('taskhub.due')}">
      <div class="task-quick">${QUICK_DUES.map(({ kind, text }) => quickButton(kind, text))}${
        isSet && quickButton('none', t('taskhub.quickClear'))
      }</div>`,
  );
