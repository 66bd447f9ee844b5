import { isWaiting, type StoredMessage, traitsOf } from '../../shared/messages/kinds.ts';
import { placeTs } from '../../shared/messages/log.ts';
import type { Unread } from '../../shared/messages/views.ts';
import type { Data, KeptUnread } from './data.ts';

/** In one chat: anybody can send thousands. */
const MAX_NOTED = 100;

/** What has come in each chat since the user has last seen it. */
export class UnreadChats {
  readonly #data: Data;
  readonly #put: (chatId: string, now: KeptUnread | undefined) => void;

  constructor(data: Data, put: (chatId: string, now: KeptUnread | undefined) => void) {
    this.#data = data;
    this.#put = put;
  }

  of(chatId: string): Unread {
    const {
      late: [lateId],
      newTs: _newTs,
      again: [againId],
      events: _,
      tasks: _tasks,
      ...unread
    } = this.#kept(chatId);
    const late = lateId ? this.#data.messages.get(lateId) : undefined;
    const newest = unread.unread ? this.#newestAfter(chatId, unread.seenTs) : undefined;
    const again = againId && !this.#isNew(chatId) ? this.#data.messages.get(againId) : undefined;
    return { ...unread, ...(late && { late }), ...(newest && { newest }), ...(again && { again }) };
  }
  #newestAfter(
    chatId: string,
    seenTs = Infinity,
    isMeant = (_: StoredMessage) => true,
  ): StoredMessage | undefined {
    const chat = this.#data.messages.chat(chatId);
    const last = chat.last(
      message => placeTs(message) <= seenTs || (isWaiting(message, seenTs) && isMeant(message)),
    );
    return last && placeTs(last) > seenTs ? last : undefined;
  }
  has(chatId: string): boolean {
    return this.#isNew(chatId) || !!this.#kept(chatId).changed;
  }
  /** Whether messages wait, and not only what the user is to look at again. */
  #isNew(chatId: string): boolean {
    const { unread, again } = this.#kept(chatId);
    return unread > again.length;
  }
  /** Whether the user has seen the chat since an event or a task came there. */
  isSeen({ id, peerId }: StoredMessage): boolean {
    return !this.#kept(peerId).events?.includes(id);
  }

  /**
   * Counts a message that arrived, or was called off, until its chat was seen. Of the changes of one task only the first
   * counts.
   */
  add(message: StoredMessage, { isMention = false, isHistory = false } = {}): Unread {
    const { id, peerId: chatId, kind, lateTs, deleted } = message;
    const before = this.#kept(chatId, id); // it's new, and no longer to be looked at again
    const taskId = kind === 'task-update' && message.taskUpdate.taskId;
    if (taskId && before.tasks?.includes(taskId)) return this.of(chatId);
    // Nobody is led to history that comes back, nor to a line about a change.
    const leads = !isHistory && traitsOf(message).isActivity;
    const place = placeTs(message);
    const newTs = leads ? Math.min(place, before.newTs ?? place) : before.newTs;
    let seenTs = before.seenTs ?? (leads ? this.#lastTs(chatId, deleted ? undefined : id) : undefined);
    // Years of it may come behind the first word to a new member.
    if (isHistory && newTs !== undefined && place < newTs) seenTs = Math.max(seenTs!, place);
    const isAmongSeen = leads && (deleted || lateTs !== undefined) && place <= seenTs!;
    const isBefore = (other: string) => placeTs(this.#data.messages.get(other)!) <= place;
    const at = before.late.findLastIndex(isBefore) + 1;
    return this.#set(chatId, {
      ...before,
      unread: before.unread + 1,
      ...(taskId && { tasks: [...(before.tasks ?? []), taskId].slice(-MAX_NOTED) }),
      ...(isMention && { mention: true }),
      ...((kind === 'event' || kind === 'task') && {
        events: [...(before.events ?? []), id].slice(-MAX_NOTED),
      }),
      ...(seenTs !== undefined && { seenTs, newTs }),
      ...(isAmongSeen && { late: before.late.toSpliced(at, 0, id).slice(0, MAX_NOTED) }),
    });
  }
  /** Where the last message stands that one sees, but for one that has just come. */
  #lastTs(chatId: string, besidesId?: string): number {
    const isSeen = (message: StoredMessage) => message.id !== besidesId && traitsOf(message).isDrawn;
    const last = this.#data.messages.chat(chatId).last(isSeen);
    return last ? placeTs(last) : 0;
  }
  /** A message is to be looked at again, until the user was led to it. They may want to see it before all others. */
  bringUp(chatId: string, id: string, isFirst = false): Unread {
    const { unread, again, ...before } = this.#kept(chatId);
    const others = again.filter(other => other !== id);
    if (others.length >= MAX_NOTED) return this.of(chatId);
    const now = isFirst ? [id, ...others] : [...others, id];
    return this.#set(chatId, { ...before, unread: unread - again.length + now.length, again: now });
  }
  /** A message was changed in a chat, until the chat was seen. */
  addChange(chatId: string): Unread {
    return this.#set(chatId, { ...this.#kept(chatId), changed: true });
  }
  /** An unread message was taken back, and nobody needs to come for it. Answers nothing for any other. */
  takeBack(message: StoredMessage, isMention: (other: StoredMessage) => boolean): Unread | undefined {
    const { peerId: chatId } = message;
    const { unread, seenTs, changed, mention, again, ...before } = this.#kept(chatId);
    const late = before.late.filter(id => id !== message.id);
    const isLate = late.length < before.late.length;
    const wasWaiting = seenTs !== undefined && isWaiting({ ...message, deleted: false }, seenTs);
    // Other changes of the same task may wait behind one mark.
    if (!this.#isNew(chatId) || !(isLate || wasWaiting) || message.kind === 'task-update') return;
    if (unread - 1 === again.length)
      return this.#set(chatId, { unread: again.length, late: [], again, changed });
    const calls =
      late.some(id => isMention(this.#data.messages.get(id)!)) ||
      this.#newestAfter(chatId, seenTs, isMention);
    const left = { ...before, unread: unread - 1, seenTs, changed, late, again };
    return this.#set(chatId, calls ? { ...left, mention } : left);
  }
  /**
   * All that is new at the end was seen, and further up this one: with the first that came late the others, or one that is
   * to be looked at again. Answers whether there was anything.
   */
  seen(chatId: string, foundId?: string, isMention = (_: StoredMessage) => false): boolean {
    if (!this.#data.unread.get(chatId)) return false;
    const before = this.#kept(chatId);
    const late = before.late.includes(foundId!) ? [] : before.late;
    const again = before.again.filter(id => id !== foundId);
    const unread = late.length + again.length;
    const mention = late.some(id => isMention(this.#data.messages.get(id)!));
    const left = { ...(mention && { mention }), ...(late.length && { seenTs: this.#lastTs(chatId) }) };
    if (unread) this.#set(chatId, { unread, late, again, ...left });
    else this.#put(chatId, undefined);
    return true;
  }
  /** Its messages are gone. */
  forget(chatId: string): void {
    if (this.#data.unread.get(chatId)) this.#put(chatId, undefined);
  }

  #kept(chatId: string, besidesId?: string): KeptUnread & { late: string[]; again: string[] } {
    const kept = this.#data.unread.get(chatId) ?? { unread: 0 };
    // Nobody can be led to one that was deleted here.
    const isThere = (id: string) => id !== besidesId && !!this.#data.messages.get(id);
    const noted = [kept.late ?? [], kept.again ?? []].map(ids => [ids].flat());
    const [late, again] = noted.map(ids => ids.filter(isThere)) as [string[], string[]];
    const gone = noted.flat().length - late.length - again.length;
    return { ...kept, unread: kept.unread - gone, late, again };
  }
  #set(chatId: string, { late, again, ...now }: KeptUnread): Unread {
    this.#put(chatId, { ...now, ...(late?.length && { late }), ...(again?.length && { again }) });
    return this.of(chatId);
  }
}
