/** What the details of every task are made of, whether it is one of a chat or an issue of Jira. */
import { isOverdue } from '../../shared/messages/tasks.ts';
import { fmtDateTime } from '../ui/format.ts';
import { type Html, html } from '../ui/html.ts';
import { icon } from '../ui/icons.ts';
import { isLeft } from '../ui/layers.ts';
import { t } from '../ui/texts.ts';
import { typed } from '../ui/typed.ts';
import type { HubTask } from './hub-task.ts';
import { taskDateText, taskRelTime } from './times.ts';

export const section = (text: string, content: Html): Html =>
  html`<section><h3 class="section-label">${text}</h3>${content}</section>`;

export function dueChip(task: HubTask): Html {
  const { deadline, status } = task;
  if (!deadline) return html`<span class="chip">${icon('clock', 14)}${t('taskhub.noDue')}</span>`;
  const text = [fmtDateTime(deadline), status !== 'done' && taskRelTime(deadline)]
    .filter(Boolean)
    .join(' · ');
  return html`<span class="chip ${isOverdue(task) && 'seal'}" title="${taskDateText(deadline)}">${icon('clock', 14)}${text}</span>`;
}

export type Field = HTMLInputElement | HTMLTextAreaElement;

/** What was typed, as one line. */
export const typedLine = (field: { value: string }): string => typed(field).replace(/\s+/g, ' ').trim();

/** Enter ends the text, unless it ends only a word that is being composed. */
export function onEnter(event: KeyboardEvent, act: () => unknown) {
  if (event.key !== 'Enter' || event.isComposing) return;
  event.preventDefault();
  act();
}

/** Who only looked doesn't take back what a colleague has written meanwhile. */
export const isTyped = (field: Field): boolean => field.value !== field.defaultValue;

/** No drawing changes a field that has the focus: what has changed meanwhile is seen once it is left. */
export function catchUp(field: Field, text: string) {
  if (field.defaultValue === text) return;
  const isUntouched = !isTyped(field);
  field.defaultValue = text;
  if (isUntouched) field.value = text;
}

/** What is written counts once its field is left. */
export const whenLeft =
  <F extends Field>(save: (field: F) => unknown) =>
  (field: HTMLElement): unknown =>
    isLeft(field) && save(field as F);

/** Shows the task's own text again. */
export const restore = (field: Field) => {
  field.value = field.defaultValue;
};
