/** The fields in the details of an issue. */
import { draftIn } from '../drafts.ts';
import { jiraConfig } from './jira.ts';

const sheetAt = (control: Element) => control.closest<HTMLElement>('[data-issue]')!;
export const keyAt = (control: Element): string => sheetAt(control).dataset.issue!;
export const fieldAt = (control: Element, id: string) =>
  sheetAt(control).querySelector<HTMLInputElement>(`#${id}`)!;

/** Another Jira may have an issue with the same key. */
export const draftsOf = (key: string): string => `${jiraConfig?.baseUrl} ${key}`;
export const draftOf = (key: string, id: string): string | undefined => draftIn(draftsOf(key), id)?.text;
