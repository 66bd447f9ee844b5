/** The small steps of a task. */
import {
  type ChecklistItem,
  changedSteps,
  MAX_CHECKLIST,
  MAX_CHECKLIST_TEXT,
} from '../../shared/messages/tasks.ts';
import { type Html, html } from '../ui/html.ts';
import { iconButton } from '../ui/icons.ts';
import { t } from '../ui/texts.ts';
import { draftIn, dropDraft, keepDraft } from './drafts.ts';
import { updateTaskFromHub } from './edits.ts';
import { onEnter, typedLine } from './fields.ts';
import type { ChatTask } from './hub-task.ts';
import { chatTaskAt } from './shown.ts';

/** Says which items it means: what others have changed, or the user a moment ago, may not be shown here yet. */
async function changeList(control: Element, edit: (items: ChecklistItem[]) => ChecklistItem[]) {
  const task = chatTaskAt(control);
  if (!task) return false;
  const checklist = edit(task.checklist ?? []);
  return updateTaskFromHub(task, { checklist, steps: changedSteps(task.checklist, checklist) });
}

const newId = () => Math.random().toString(36).slice(2, 10);

async function add() {
  const field = document.querySelector<HTMLInputElement>('#taskClText')!;
  const text = typedLine(field);
  if (!text) return;
  dropDraft(field, field.value); // the next one may be typed at once
  const item = { id: newId(), text: text.slice(0, MAX_CHECKLIST_TEXT), done: false };
  if ((await changeList(field, items => [...items, item])) || field.value) return;
  field.value = text;
  keepDraft(field);
}

function tick(box: HTMLInputElement) {
  const { checked: done } = box;
  box.checked = !done; // it shows what is stored, and changes once that does
  return changeList(box, items =>
    items.map(item => (item.id === box.dataset.step ? { ...item, done } : item)),
  );
}

/** What can be pressed, changed and typed, for whoever listens to the details. */
export const CHECKLIST_PRESSES = {
  '#taskClAdd': add,
  '[data-drop-step]': (button: HTMLElement) =>
    changeList(button, items => items.filter(({ id }) => id !== button.dataset.dropStep)),
};
export const CHECKLIST_CHANGES = { '[data-step]': (box: HTMLElement) => tick(box as HTMLInputElement) };
export const CHECKLIST_KEYS = {
  '#taskClText': (_: HTMLElement, event: KeyboardEvent) => onEnter(event, add),
};

export function checklistHtml({ taskId, checklist = [] }: ChatTask): Html {
  const done = checklist.filter(item => item.done).length;
  const placeholder = t('taskhub.checklistPlaceholder');
  return html`
    <section>
      <h3 class="section-label">${t('taskhub.checklist')}${checklist.length > 0 && ` (${done}/${checklist.length})`}</h3>
      ${
        checklist.length > 0 &&
        html`<progress class="progress" value="${done}" max="${checklist.length}" aria-label="${t('taskhub.checklist')}"></progress>
          <ul class="task-steps">${checklist.map(stepHtml)}</ul>`
      }
      ${
        checklist.length < MAX_CHECKLIST &&
        html`<div class="task-new-step">
          <input class="input" id="taskClText" data-draft maxlength="${MAX_CHECKLIST_TEXT}" value="${draftIn(taskId, 'taskClText')?.text}"
            placeholder="${placeholder}" aria-label="${placeholder}" autocomplete="off">
          <button class="button" id="taskClAdd">${t('jira.subtaskAdd')}</button>
        </div>`
      }
    </section>`;
}

const stepHtml = ({ id, text, done }: ChecklistItem): Html => html`
  <li data-key="${id}">
    <label><input type="checkbox" class="check" data-step="${id}" ${done && html`checked`}><span>${text}</span></label>
    ${iconButton('x', t('taskhub.checklistDelete'), html`data-drop-step="${id}"`, { look: 'small', size: 14 })}
  </li>`;
