/** The fields in the details of an issue, and what was written there without being sent yet. */
import { type Html, html } from '../../ui/html.ts';
import { jiraLeft } from './issues.ts';

export type Field = HTMLInputElement | HTMLTextAreaElement;

/** The issue that a control in the details is about, and the other fields there. */
const sheetAt = (control: Element) => control.closest<HTMLElement>('[data-issue]')!;
export const keyAt = (control: Element): string => sheetAt(control).dataset.issue!;
export const fieldAt = (control: Element, id: string) =>
  sheetAt(control).querySelector<HTMLInputElement>(`#${id}`)!;

/** What was written and isn't sent yet. It waits while the user looks at other issues. */
const drafts = new Map<string, string>();
jiraLeft.on(() => drafts.clear());
export const draftOf = (key: string, id: string): string => drafts.get(`${key} ${id}`) ?? '';

/** Jira has it now, and the field is free, unless the user has gone on writing. */
export function dropDraft(field: Field, sent: string) {
  if (field.value !== sent) return;
  drafts.delete(`${keyAt(field)} ${field.id}`);
  field.value = '';
}

export const keepDraft = (field: Field) => void drafts.set(`${keyAt(field)} ${field.id}`, field.value);

export function onEnter(event: KeyboardEvent, act: () => unknown) {
  if (event.key !== 'Enter' || event.isComposing) return;
  event.preventDefault();
  act();
}

export const disabledIf = (isSo: boolean | undefined): Html | false => !!isSo && html`disabled`;
