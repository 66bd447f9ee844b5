import { keptAt } from '../../shared/maps.ts';
import { fileOf, type Message, type MessageKind, type StoredMessage } from '../../shared/messages/kinds.ts';
import { quotedIn } from '../../shared/messages/quotes.ts';

/**
 * What was written of each task, which messages brought each file, and what pins or answers each message, in whatever chat
 * it stands: every change looks its task up among thousands, and every message the pin that was waiting for it.
 */
export class SubjectIndex {
  readonly #messages = new Map<string, Set<StoredMessage>>();

  add(message: StoredMessage): void {
    const subject = subjectOf(message);
    if (subject !== undefined) keptAt(this.#messages, subject, () => new Set()).add(message);
  }
  remove(message: StoredMessage): void {
    this.#messages.get(subjectOf(message) ?? '')?.delete(message);
  }

  /** A log of that alone, recalled messages left out. */
  about(subject: string) {
    const messages = [...(this.#messages.get(subject) ?? [])].filter(({ deleted }) => !deleted);
    return {
      ofKind: <K extends MessageKind>(...kinds: K[]) =>
        messages.filter((message): message is StoredMessage & Message<K> =>
          kinds.some(kind => message.kind === kind),
        ),
    };
  }
}

/** Another version may have stored less than the kind promises. */
function subjectOf(message: StoredMessage): string | undefined {
  if (message.kind === 'task') return message.task?.taskId;
  return message.kind === 'task-update'
    ? message.taskUpdate?.taskId
    : (fileOf(message)?.fileId ?? quotedIn(message));
}
