/** Messages that their author takes back or changes. */

import { isTime } from '../../shared/fields.ts';
import type { StoredMessage } from '../../shared/messages/kinds.ts';
import { authorOf } from '../../shared/messages/log.ts';
import { othersIn } from '../../shared/people.ts';
import type { Channel, Receiver } from './packets.ts';

export function createEdits({ store, events, getSelf, now, pack, post }: Channel) {
  /** Whoever has the message; there is no device behind announcements and the user's own chats. */
  const readersOf = ({ peerId }: StoredMessage): string[] => {
    const group = store.getGroup(peerId);
    return group ? othersIn(group, getSelf().deviceId) : [peerId];
  };

  /** The message keeps its place without its text and file; a downloaded file stays on disk. */
  function erase(message: StoredMessage): void {
    unpin(message);
    message.deleted = true;
    message.text = '';
    if ('file' in message) delete message.file;
    store.touch(message);
    // Only now: the store embeds again what still has a text.
    store.deleteEmbedding(message.id);
    events.emit('deleted', { id: message.id, peerId: message.peerId });
  }

  /** With a pin's message goes the mark that it has set. */
  function unpin(message: StoredMessage): void {
    if (message.kind !== 'pin' || message.pin.on !== true) return;
    const { refId } = message.pin;
    const target = store.getById(refId);
    if (!target?.pinned || target.peerId !== message.peerId) return;
    target.pinned = false;
    store.touch(target);
    events.emit('pinned', { chatId: message.peerId, refId, on: false });
  }

  function rewrite(message: StoredMessage, text: string, editedTs: number): void {
    message.text = text;
    message.edited = true;
    message.editedTs = editedTs;
    store.touch(message);
    store.deleteEmbedding(message.id);
    events.emit('edited', { id: message.id, peerId: message.peerId, text, editedTs });
  }

  /** A message that this sender wrote, wherever it is filed. */
  const writtenBy = (id: unknown, sender: string): StoredMessage | undefined => {
    const message = typeof id === 'string' ? store.getById(id) : undefined;
    return message && !message.out && authorOf(message) === sender ? message : undefined;
  };

  return {
    operations: {
      recall(messageId: string): StoredMessage | undefined {
        const message = store.getById(messageId);
        if (!message?.out || message.deleted) return message;
        erase(message);
        post(readersOf(message), pack('DELETE', { id: messageId }));
        return message;
      },

      editMessage(messageId: string, text: string): StoredMessage | undefined {
        const message = store.getById(messageId);
        const trimmed = text.trim();
        if (!message?.out || message.deleted || message.kind !== 'text' || !trimmed) return message;
        const editedTs = now();
        rewrite(message, trimmed, editedTs);
        post(readersOf(message), pack('EDIT', { id: messageId, text: trimmed, ts: editedTs }));
        return message;
      },
    },

    receivers: {
      DELETE({ id }, from) {
        const message = writtenBy(id, from);
        if (message) erase(message);
      },
      EDIT({ id, text, ts }, from) {
        const message = writtenBy(id, from);
        if (message?.kind !== 'text' || message.deleted || typeof text !== 'string') return;
        rewrite(message, text, isTime(ts) ? ts : now());
      },
    } satisfies Record<string, Receiver>,
  };
}
