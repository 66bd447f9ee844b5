import { keptAt } from '../../shared/maps.ts';
import type { Message, MessageKind, StoredMessage } from '../../shared/messages/kinds.ts';

/** What was written of each task, in whatever chat it stands: every change looks its task up among thousands. */
export class TaskIndex {
  readonly #messages = new Map<string, Set<StoredMessage>>();

  add(message: StoredMessage): void {
    const taskId = taskIdOf(message);
    if (taskId !== undefined) keptAt(this.#messages, taskId, () => new Set()).add(message);
  }
  remove(message: StoredMessage): void {
    this.#messages.get(taskIdOf(message) ?? '')?.delete(message);
  }

  /** A log of that task alone, recalled messages left out. */
  about(taskId: string) {
    const messages = [...(this.#messages.get(taskId) ?? [])].filter(({ deleted }) => !deleted);
    return {
      ofKind: <K extends MessageKind>(kind: K) =>
        messages.filter((message): message is StoredMessage & Message<K> => message.kind === kind),
    };
  }
}

/** Another version may have stored less than the kind promises. */
function taskIdOf(message: StoredMessage): string | undefined {
  if (message.kind === 'task') return message.task?.taskId;
  return message.kind === 'task-update' ? message.taskUpdate?.taskId : undefined;
}
