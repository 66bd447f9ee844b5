import type { Message, StoredMessage } from './kinds.ts';
import { followText } from './lines.ts';
import { authorOf, inOrder, latest, placeTs } from './log.ts';
import type { NotebookView } from './views.ts';

/** Characters. */
export const MAX_NOTEBOOK = 50_000;
/** A lock that its holder never released ends by itself, on every colleague's computer. */
export const NOTE_LOCK_TIMEOUT_MS = 600_000;

/** So many changes are gone through; hardly anybody is away for longer. */
const MOST_CHANGES = 100;
/** Those that the text is made of, in their order. One without its lines has replaced what was there before. */
export function notebookChanges(log: readonly Message<'note-update'>[]): Message<'note-update'>[] {
  const changes = log.filter(change => !change.deleted).sort(inOrder);
  const whole = changes.findLastIndex(({ note }) => !note.lines);
  return changes.slice(Math.max(0, whole, changes.length - MOST_CHANGES));
}

const texts = new WeakMap<StoredMessage, { count: number; text: string }>();
/** What a notebook's changes add up to; one may come late, and belong between others. */
export function notebookText(log: readonly Message<'note-update'>[]): string {
  const last = latest(log);
  if (!last) return '';
  const count = log.filter(change => !change.deleted).length;
  const known = texts.get(last);
  if (known?.count === count) return known.text;
  const write = followText();
  let text = '';
  for (const { note } of notebookChanges(log)) text = write(note.text, note.lines);
  texts.set(last, { count, text });
  return text;
}

/** The group notebook that a chat's messages add up to; an own change or lock is by "me", without a name. */
export function notebookOf(chatId: string, log: Iterable<StoredMessage>, now: number): NotebookView {
  const changes = [...log];
  const updates = changes.filter(message => message.kind === 'note-update');
  const update = latest(updates);
  const lock = latest(changes.filter(message => message.kind === 'note-lock'));
  const view: NotebookView = { chatId, text: notebookText(updates), updatedTs: update?.ts ?? 0 };
  if (update) {
    // Of one that was passed on only the name is known.
    view.updatedBy = update.forwardedFrom ? undefined : authorOf(update);
    view.updatedByName = update.forwardedFrom ?? nameOf(update);
  }
  // The holder's clock may be hours ahead, and the notebook would stay locked as long.
  if (lock?.noteLock.on && Math.abs(now - placeTs(lock)) <= NOTE_LOCK_TIMEOUT_MS) {
    view.lockedBy = authorOf(lock);
    view.lockedByName = nameOf(lock);
    view.lockTs = lock.ts;
  }
  return view;
}

const nameOf = (message: StoredMessage) => (message.out ? undefined : message.senderName);
