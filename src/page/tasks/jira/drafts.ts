/** The fields in the details of an issue, and what was written there without being sent yet. */
import type { Field } from '../fields.ts';
import { jiraState } from './issues.ts';

/** The issue that a control in the details is about, and the other fields there. */
const sheetAt = (control: Element) => control.closest<HTMLElement>('[data-issue]')!;
export const keyAt = (control: Element): string => sheetAt(control).dataset.issue!;
export const fieldAt = (control: Element, id: string) =>
  sheetAt(control).querySelector<HTMLInputElement>(`#${id}`)!;

/** What was written and Jira doesn't have yet. It waits while the user looks at other issues, or signs in again. */
const drafts = new Map<string, { text: string; from: string }>();
const placeOf = (key: string, id: string) => `${jiraState.config?.baseUrl} ${key} ${id}`;
const placeAt = (field: Field) => placeOf(keyAt(field), field.id);

export const draftOf = (key: string, id: string): string | undefined => drafts.get(placeOf(key, id))?.text;
export const draftAt = (field: Field): string | undefined => drafts.get(placeAt(field))?.text;
export function keepDraft(field: Field) {
  const from = drafts.get(placeAt(field))?.from ?? field.defaultValue;
  drafts.set(placeAt(field), { text: field.value, from });
}

/** Answers what the user has written upon. Whoever goes on writing does so upon what is being sent now. */
export function swapFrom(field: Field, sent: string): string {
  const draft = drafts.get(placeAt(field));
  const from = draft?.from ?? '';
  if (draft) draft.from = sent;
  return from;
}

/** Jira has it now. The field shows the given text again, unless the user has gone on writing. */
export function dropDraft(field: Field, sent: string | undefined, text = '') {
  if (draftAt(field) !== sent) return;
  drafts.delete(placeAt(field));
  field.defaultValue = field.value = text;
}
