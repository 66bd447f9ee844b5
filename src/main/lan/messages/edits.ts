/** Messages that their author takes back or changes. */
import { isId, isTime } from '../../../shared/fields.ts';
import { keep } from '../../../shared/maps.ts';
import { isWithOthers } from '../../../shared/messages/chats.ts';
import { fileOf, type StoredMessage } from '../../../shared/messages/kinds.ts';
import { authorOf } from '../../../shared/messages/log.ts';
import { changeQuote, quotedIn, quoteOf, setQuote } from '../../../shared/messages/quotes.ts';
import { isOpenTask } from '../../../shared/messages/tasks.ts';
import { othersIn } from '../../../shared/people.ts';
import { isUnsent, type News } from '../../store/waiting.ts';
import { isPutOut, lists } from '../groups/records.ts';
import type { Channel, Receiver } from '../packets.ts';
import { idBeside } from './messages.ts';
import type { Newsroom, Speaker } from './news.ts';
import { correctQuote } from './quotes.ts';

const MAX_REFUSED = 100;
const MAX_UNSEEN = 1_000;
/** More than a whole office writes to one message; each change of it is written to the disk with every answer. */
const MAX_CORRECTED = 500;

export function createEdits({ store, events, getSelf, now, pack }: Channel, news: Newsroom) {
  /** Whoever has the message, also if they aren't in its group any more. */
  const readersOf = ({ peerId, delivery }: StoredMessage): string[] => {
    const group = store.getGroup(peerId);
    if (group) return [...new Set([...othersIn(group, getSelf().deviceId), ...Object.keys(delivery ?? {})])];
    return isWithOthers(peerId) ? [peerId] : [];
  };

  const holdersOf = (message: StoredMessage): string[] => {
    const { delivery } = message;
    if (delivery) return Object.keys(delivery).filter(reader => delivery[reader]);
    return isUnsent(message) ? [] : readersOf(message);
  };

  /** Those keep reading what was recalled until both computers are on, and its author is to know. */
  function setHolders(message: StoredMessage, stillWith: string[]): void {
    const { id, peerId, state } = message;
    message.stillWith = stillWith;
    store.touch(message);
    events.emit('state', { id, peerId, state, stillWith });
  }

  for (const message of store.toldOnce) news.note({ topic: 'changed', id: message.id }, readersOf(message));

  const change = (message: StoredMessage, apply: () => void): void =>
    news.tell({ topic: 'changed', id: message.id }, readersOf(message), apply);

  /** What is written now is nothing for those who were put out. */
  const mayHear = ({ peerId, deleted }: StoredMessage, reader: string): boolean => {
    const group = store.getGroup(peerId);
    return !!deleted || !group || lists(group, reader);
  };

  const changed: Speaker = (id, reader) => {
    const message = store.getOwn(id);
    if (!message?.deleted && !message?.edited) return undefined;
    if (!mayHear(message, reader)) return null;
    return () => {
      const { deleted, text, editedTs = now() } = message;
      return deleted ? pack('DELETE', { id }) : pack('EDIT', { id, text, ts: editedTs });
    };
  };

  const quotesOf = (refId: string): StoredMessage[] => [
    ...store.getPinsOf(refId),
    ...store.getAnswersTo(refId),
  ];

  /**
   * Others may have pinned or answered it, also where it isn't held: who joins or comes later gets that, and not what was
   * recalled. Answers in which chats.
   */
  function emptyQuotes(refId: string): Set<string> {
    const quoting = quotesOf(refId).filter(quoteOf);
    quoting.forEach(emptyQuote);
    return new Set(quoting.map(({ peerId }) => peerId));
  }
  function emptyQuote(message: StoredMessage): void {
    setQuote(message, '');
    store.touch(message);
  }

  /** Recalled before they came here. Somebody who hasn't heard of it may still bring their words. */
  const unseen = new Map<string, true>();
  events.on('message', message => {
    const refId = quotedIn(message);
    if (refId && unseen.has(refId) && !store.getById(refId)) emptyQuote(message);
    if (!unseen.delete(message.id)) return;
    // Only its author sends it, and whoever took it back was somebody else.
    for (const quoting of quotesOf(message.id).slice(0, MAX_CORRECTED)) {
      correctQuote(quoting, { store, getSelf });
      store.touch(quoting);
    }
  });

  /** The user may come to it, or has it to do. */
  function isExpected(message: StoredMessage): boolean {
    if (message.out) return false;
    const task = message.kind === 'task' && store.getTask(message.task.taskId);
    const isToDo = !!task && isOpenTask(task) && task.assignee === getSelf().deviceId;
    return isToDo || message.kind === 'event';
  }

  /** The message keeps its place without its text and file; a downloaded file stays on disk. */
  function erase(message: StoredMessage): void {
    const wasSeen = isExpected(message) && store.unread.isSeen(message);
    // The list of chats knows nothing of what has renamed it.
    if (message.kind === 'task') message.task.title = store.getTitle(message);
    unpin(message);
    store.leftFiles.add([message], true);
    message.deleted = true;
    message.text = '';
    const file = fileOf(message);
    if ('file' in message) delete message.file;
    const calledOff = wasSeen && { wasSeen, calledOffTs: now() };
    Object.assign(message, calledOff);
    store.touch(message);
    // Only now: the store embeds again what still has a text.
    store.embeddings.delete(message.id);
    emptyQuotes(message.id);
    const { id, peerId } = message;
    events.emit('deleted', { id, peerId, ...calledOff }, file);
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
    for (const quoting of quotesOf(message.id).slice(0, MAX_CORRECTED)) {
      if (quoting.peerId !== message.peerId) continue; // others read there
      changeQuote(quoting, text);
      store.touch(quoting);
    }
    store.embeddings.delete(message.id);
    events.emit('edited', { id: message.id, peerId: message.peerId, text, editedTs });
  }

  /** The peer has read other words. */
  function unread(message: StoredMessage): void {
    message.state = 'delivered';
    delete message.readTs;
    store.touch(message);
    events.emit('state', { id: message.id, peerId: message.peerId, state: 'delivered' });
  }

  /** A message that this sender wrote, wherever it is filed. */
  const writtenBy = (id: unknown, sender: string): StoredMessage | undefined => {
    const found = isId(id) ? [store.getById(id), store.getById(idBeside(id, sender))] : [];
    return found.find(message => message && !message.out && authorOf(message) === sender);
  };

  /** Edits by people who are out of the group. This device may only be the last to hear that they are in again. */
  const refused = new Map<string, () => void>();
  events.on('group', () => {
    const edits = [...refused.values()];
    refused.clear();
    for (const take of edits) take();
  });

  function takeEdit(id: unknown, text: unknown, ts: unknown, from: string): void {
    const message = writtenBy(id, from);
    if (message?.kind !== 'text' || message.deleted || typeof text !== 'string') return;
    if (message.editedTs === ts && message.text === text) return; // said again
    const group = store.getGroup(message.peerId);
    const isOut = group && isPutOut(group, from); // it would be a way to write on
    if (isOut) keep(refused, message.id, () => takeEdit(id, text, ts, from), MAX_REFUSED);
    else rewrite(message, text, isTime(ts) ? ts : now());
  }

  return {
    speakers: { changed },
    heard({ id }: News, reader: string): void {
      const message = store.getById(id);
      if (message?.stillWith?.includes(reader))
        setHolders(
          message,
          message.stillWith.filter(holder => holder !== reader),
        );
    },
    operations: {
      recall(messageId: string): StoredMessage | undefined {
        const message = store.getById(messageId);
        if (!message?.out || message.deleted) return message;
        const holders = holdersOf(message);
        change(message, () => {
          erase(message);
          if (holders.length) setHolders(message, holders);
        });
        return message;
      },

      editMessage(messageId: string, text: string): StoredMessage | undefined {
        const message = store.getById(messageId);
        if (!message?.out || message.deleted || message.kind !== 'text' || !text.trim()) return message;
        change(message, () => rewrite(message, text, now()));
        if (message.state === 'read' && !message.delivery && isWithOthers(message.peerId)) unread(message);
        return message;
      },
    },

    receivers: {
      DELETE({ id }, from) {
        const message = writtenBy(id, from);
        if (message && !message.deleted) erase(message);
        if (!isId(id) || store.getById(id) || unseen.has(id)) return;
        if (store.wasDeleted(id) && !store.wasDeleted(id, from)) return; // somebody else has written it
        keep(unseen, id, true, MAX_UNSEEN);
        for (const peerId of emptyQuotes(id)) events.emit('deleted', { id, peerId });
      },
      EDIT: ({ id, text, ts }, from) => takeEdit(id, text, ts, from),
    } satisfies Record<string, Receiver>,
  };
}
