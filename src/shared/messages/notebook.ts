import type { StoredMessage } from './kinds.ts';
import { authorOf, latest, placeTs } from './log.ts';
import type { NotebookView } from './views.ts';

/** Characters. */
export const MAX_NOTEBOOK = 50_000;
/** A lock that its holder never released ends by itself, on every colleague's computer. */
export const NOTE_LOCK_TIMEOUT_MS = 600_000;

/** The group notebook that a chat's messages add up to; an own change or lock is by "me", without a name. */
export function notebookOf(chatId: string, log: Iterable<StoredMessage>, now: number): NotebookView {
  const changes = [...log];
  const update = latest(changes.filter(message => message.kind === 'note-update'));
  const lock = latest(changes.filter(message => message.kind === 'note-lock'));
  const view: NotebookView = { chatId, text: update?.note.text ?? '', updatedTs: update?.ts ?? 0 };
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
