/** What was written in the details of a task and isn't sent yet. It waits there, and outlives the page. */
import { fields } from '../../shared/fields.ts';
import { keepWritten, recallValue } from '../ui/storage.ts';
import type { Field } from './fields.ts';

const STORED = 'talvero-task-drafts';

interface Draft {
  text: string;
  /** What the user has written upon. */
  from: string;
  /** That was sent itself, and isn't there yet. */
  isOnItsWay?: boolean;
  /** What everybody had before, and has as long as nothing of this is taken. */
  there?: string;
  /** It was sent and not taken, or the program has ended before. The user is offered to take it back. */
  isLeft?: boolean;
}
const drafts = new Map<string, Draft>();

/** Called once, before any details are shown. */
export function setUpDrafts() {
  const stored = fields(recallValue(STORED)) as Record<string, Draft>;
  for (const [place, draft] of Object.entries(stored)) drafts.set(place, { ...draft, isLeft: true });
  const isUnsent = ({ text, from, isOnItsWay }: Draft) => text !== from && !isOnItsWay;
  keepWritten(STORED, () => Object.fromEntries([...drafts].filter(([, draft]) => isUnsent(draft))));
}

/** The sheet around a field says whose it is. */
const placeAt = (field: Field) =>
  `${field.closest<HTMLElement>('[data-drafts]')!.dataset.drafts} ${field.id}`;

export const draftIn = (sheet: string, id: string): Draft | undefined => drafts.get(`${sheet} ${id}`);
export const forgetDraft = (sheet: string, id: string) => void drafts.delete(`${sheet} ${id}`);
export const draftAt = (field: Field): Draft | undefined => drafts.get(placeAt(field));

export function keepDraft(field: Field) {
  const draft = draftAt(field);
  if (draft) draft.text = field.value;
  else drafts.set(placeAt(field), { text: field.value, from: field.defaultValue });
}

/** It was taken. The field shows the given text again, unless the user has gone on writing. */
export function dropDraft(field: Field, sent: string | undefined, text = '') {
  if (draftAt(field)?.text !== sent) return;
  drafts.delete(placeAt(field));
  field.defaultValue = field.value = text;
}
