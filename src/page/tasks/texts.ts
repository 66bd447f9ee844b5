/** The title and the description of a task, be it one of a chat or an issue of Jira. They are changed in their place. */
import { createTurns } from '../../shared/turns.ts';
import { type Html, html } from '../ui/html.ts';
import { t } from '../ui/texts.ts';
import { typed } from '../ui/typed.ts';
import { allTasksCache, tasksRead } from './all-tasks.ts';
import { draftAt, draftIn, dropDraft, forgetDraft } from './drafts.ts';
import { confirmOverwrite, saveInTask, updateTasks } from './edits.ts';
import { catchUp, type Field, typedLine } from './fields.ts';
import { hubChanged } from './hub.ts';
import { editsSent, jiraEditIssue } from './jira/actions.ts';
import { jiraIssueOf } from './jira/details.ts';
import { keyAt } from './jira/fields.ts';
import { chatTaskAt } from './shown.ts';

interface Text {
  /** As everybody has it now. */
  now(field: Field): string;
  /**
   * Answers whether it was taken. What a colleague has made of `from`, which the user has written upon, goes only after
   * a yes. Where that was sent itself and is refused, what was there `before` still is.
   */
  send(field: Field, text: string, from: string, before?: string): Promise<boolean>;
}

const inTurn = createTurns(1);

const textOfTask = (name: 'title' | 'description'): Text => {
  const now = (field: Field) => chatTaskAt(field)?.[name] ?? '';
  return {
    now,
    send: (field, text, from, before) =>
      inTurn(async () => {
        const task = chatTaskAt(field);
        if (!task) return false;
        const isTheirs = ![from, before].some(known => known?.trim() === now(field).trim());
        if (isTheirs && !(await confirmOverwrite(now(field)))) return false;
        const isSaved = await saveInTask(task, { [name]: text.trim() || null });
        await tasksRead();
        return isSaved;
      }),
  };
};

const textOfIssue = (name: 'summary' | 'description'): Text => ({
  now: field => jiraIssueOf(keyAt(field))?.[name] ?? '',
  send: (field, text, from, before) =>
    jiraEditIssue(keyAt(field), { [name]: text }, { [name]: from }, before),
});

/** By the ids of their fields. */
const TEXTS: Record<string, Text> = {
  taskTitle: textOfTask('title'),
  taskText: textOfTask('description'),
  jiraTitle: textOfIssue('summary'),
  jiraText: textOfIssue('description'),
};
export const TEXT_FIELDS = Object.keys(TEXTS)
  .map(id => `#${id}`)
  .join();

/** Settles when every text was taken, or the user wants it no more. */
export const textsSent = (): Promise<unknown> => Promise.all([inTurn(async () => {}), editsSent()]);

export async function saveText(field: Field) {
  const { now, send } = TEXTS[field.id]!;
  const draft = draftAt(field);
  if (!draft) return catchUp(field, now(field));
  const isTitle = field.id.endsWith('Title');
  const text = isTitle ? typedLine(field) : typed(field);
  const { text: written, from } = draft;
  const soon = draft.isOnItsWay ? from : now(field);
  const isKnown = [from, soon].some(known => known.trim() === text.trim());
  if (isKnown || (!text && isTitle)) return dropDraft(field, written, soon); // nothing goes without a title
  const before = draft.isOnItsWay ? draft.there : undefined;
  Object.assign(draft, { from: text, isOnItsWay: true, there: before ?? from }); // whoever goes on writing does so upon that
  const isTaken = await send(field, text, from, before);
  if (isTaken) draft.there = text;
  draft.isOnItsWay = draft.from !== text;
  if (isTaken) return dropDraft(field, written, now(field));
  if (draft.isOnItsWay) return; // what was written since is sent, too
  Object.assign(draft, { from: draft.there, isLeft: true });
  hubChanged();
}

/**
 * The program has ended while somebody was writing: the text goes out now, as if its field had been left. Where a colleague
 * has changed it since, it waits for the user.
 */
export async function sendLeft() {
  await tasksRead();
  for (const task of allTasksCache)
    for (const [id, name] of [
      ['taskTitle', 'title'],
      ['taskText', 'description'],
    ] as const) {
      const draft = draftIn(task.taskId, id);
      if (!draft?.isLeft) continue;
      const { text: written, from } = draft;
      const text = (name === 'title' ? typedLine : typed)({ value: written }).trim();
      const now = task[name]?.trim() ?? '';
      if (text !== now && (text || name !== 'title')) {
        if (now !== from.trim() || !(await updateTasks([task], { [name]: text || null }))) continue;
        await tasksRead();
      }
      if (draft.text === written) forgetDraft(task.taskId, id);
      else Object.assign(draft, { from: text, isLeft: false }); // the user writes on
    }
  hubChanged();
}

/** For a text that is left over: it stays in its field until it is sent from there again, or taken back. */
export const takeBackButton = (sheet: string): Html | false =>
  Object.keys(TEXTS).some(id => draftIn(sheet, id)?.isLeft) &&
  html`
    <p class="error" role="alert">${t('note.unsaved')}</p>
    <button class="button text danger" id="taskTakeBack">${t('fm.action.discard')}</button>`;

export function takeBack(button: HTMLElement) {
  for (const field of button.closest('.task-sheet')!.querySelectorAll<Field>(TEXT_FIELDS))
    dropDraft(field, draftAt(field)?.text, TEXTS[field.id]!.now(field));
  hubChanged();
}
