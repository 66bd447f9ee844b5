/** The title and the description of an issue, which are changed in their place. */
import { typed } from '../../ui/typed.ts';
import { catchUp, type Field, typedLine } from '../fields.ts';
import { jiraEditIssue } from './actions.ts';
import { jiraIssueOf } from './details.ts';
import { draftAt, draftOf, dropDraft, fieldAt, keyAt, swapFrom } from './drafts.ts';
import { jiraChanged } from './issues.ts';

/** By the ids of their fields. */
const TEXTS: Record<string, 'summary' | 'description'> = { jiraTitle: 'summary', jiraText: 'description' };
const textAt = (field: Field): string => jiraIssueOf(keyAt(field))?.[TEXTS[field.id]!] ?? '';

/** Issues with a text that Jira has refused. It stays in its field until it is sent from there again, or taken back. */
const refused = new Set<string>();
export const hasRefused = (key: string): boolean =>
  refused.has(key) && Object.keys(TEXTS).some(id => draftOf(key, id) !== undefined);

export async function saveText(field: Field) {
  const key = keyAt(field);
  const draft = draftAt(field);
  if (draft === undefined) return catchUp(field, textAt(field));
  const name = TEXTS[field.id]!;
  const text = name === 'summary' ? typedLine(field) : typed(field);
  const isChange = text !== textAt(field) && (text || name === 'description'); // an issue has a title
  if (!isChange) return dropDraft(field, draft, textAt(field));
  const from = swapFrom(field, text);
  if (await jiraEditIssue(key, { [name]: text }, { [name]: from }))
    return dropDraft(field, draft, textAt(field));
  swapFrom(field, from);
  refused.add(key);
  jiraChanged();
}

export function takeBack(button: HTMLElement) {
  for (const id of Object.keys(TEXTS)) {
    const field = fieldAt(button, id);
    dropDraft(field, draftAt(field), textAt(field));
  }
  jiraChanged();
}
