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
const texts = new WeakMap<StoredMessage, { changes: number; text: string }>();
/** What a notebook's changes add up to; one may come late, and belong between others. */
export function notebookText(log: readonly Message<'note-update'>[]): string {
  const changes = log.filter(change => !change.deleted).sort(inOrder);
  const last = changes.at(-1);
  if (!last) return '';
  const known = texts.get(last);
  if (known?.changes === changes.length) return known.text;
  const write = followText();
  const text = changes
    .slice(-MOST_CHANGES)
    .map(({ note }) => write(note.text, note.lines))
    .at(-1)!;
  texts.set(last, { changes: changes.length, text });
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
    view.updatedBy = authorOf(update);
    view.updatedByName = nameOf(update);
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
