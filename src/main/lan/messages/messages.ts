/** Messages between two devices, and the small packets that go with them. */
import { randomUUID, X509Certificate } from 'node:crypto';
import { debuglog } from 'node:util';
import { fields, isId, isTime } from '../../../shared/fields.ts';
import { bodyOf, messageFromBody } from '../../../shared/messages/bodies.ts';
import { ANNOUNCE_CHAT_ID } from '../../../shared/messages/chats.ts';
import {
  type DeliveryState,
  fileOf,
  type MessageExtras,
  type MessageKind,
  type StoredMessage,
  traitsOf,
} from '../../../shared/messages/kinds.ts';
import { authorOf, placeTs } from '../../../shared/messages/log.ts';
import { quotedIn } from '../../../shared/messages/quotes.ts';
import { isGroupAdmin, othersIn } from '../../../shared/people.ts';
import { DAY_MS } from '../../../shared/units.ts';
import { isPortrait, isThumbnail } from '../../picture-size.ts';
import { isPutOut } from '../groups/records.ts';
import { namesApart } from '../namesakes.ts';
import { type Answer, ageOf, type Channel, type Receiver, sentBody } from '../packets.ts';
import type { Newsroom } from './news.ts';
import { correctQuote } from './quotes.ts';

const debug = debuglog('lan');

/** What takes longer had to wait, and stands where it would have arrived. */
const LATE_MS = 1_000;
/** Clocks that differ by less count as one. */
const NEAR_MS = 5_000;
/** Messages by which a chat knows how late it is. */
const FEW = 10;
/** Clocks may be wrong by years, but not by centuries. */
const FAR_MS = 10 * 365 * DAY_MS;

/** No id from outside may contain it. */
const BESIDE = '~';
/**
 * The id by which a message is kept here when somebody else's already has its own. Else a member of a group could send
 * something by the id of a colleague's message to whoever is away, who would never see the colleague's.
 */
export const idBeside = (id: string, author: string) => `${id}${BESIDE}${author}`;
/** What its author calls it. */
export const idOfAuthor = (id: string) => id.split(BESIDE)[0]!;
/** Whether two messages with one id are one, whoever brings them. */
export function isSame(one: StoredMessage, other: StoredMessage): boolean {
  const contentOf = (message: StoredMessage) => {
    // Thumbnails and quotes are each device's own, and whoever passes something on says whose it is.
    const { file, replyTo, pin, forwardedFrom, ...body } = bodyOf(message);
    return JSON.stringify({
      ...body,
      fileId: file?.fileId,
      about: quotedIn(message),
      on: pin?.on,
      ts: message.ts,
    });
  };
  return contentOf(one) === contentOf(other);
}

export function createMessages(channel: Channel, { heard }: Newsroom) {
  const { store, events, getSelf, getPeer, now, pack, send, post } = channel;
  const nameApart = namesApart(store, getSelf);

  /** Stores a new message of this device's user, and sends nothing. */
  function write(
    peerId: string,
    kind: MessageKind,
    text: string,
    extras?: MessageExtras & Partial<Pick<StoredMessage, 'id' | 'out' | 'delivery' | 'state' | 'lateTs'>>,
  ): StoredMessage {
    const common = { id: randomUUID(), peerId, out: true, ts: now(), kind, text, state: 'sending' };
    const message = { ...common, ...extras } as StoredMessage;
    // A change of what came from a clock that is ahead is later yet.
    if (isOtherTime(message)) message.heardTs = now();
    if (message.lateTs) message.lateTs = Math.max(message.lateTs, leastPlace(message));
    correctQuote(message, channel);
    add(message);
    return message;
  }

  /** For a message that was written before this device was there to read it: that is history, and no news. */
  const asNews = (age: unknown, since = 0): { synced: true } | undefined =>
    // Where the clock was set back meanwhile, nobody knows.
    typeof age === 'number' && now() - age < since && since <= now() ? { synced: true } : undefined;

  /** Whoever was put out of a group could go on changing its tasks from another chat. */
  function isFromOutside(message: StoredMessage): boolean {
    if (message.kind !== 'task-update') return false;
    const closed = store.getGroups().filter(group => isPutOut(group, authorOf(message)));
    const chatId = closed.length && store.getTask(message.taskUpdate.taskId)?.chatId;
    return closed.some(({ groupId }) => groupId === chatId);
  }

  /** Whether a received message is here already, or would take the place of what others wrote. */
  function isRefused(message: StoredMessage): boolean {
    if (store.hasMessage(message.id, authorOf(message))) return true;
    return message.kind === 'task' ? store.hasTask(message.task.taskId) : isFromOutside(message);
  }

  /** Stores a message of another device. Ids are unique over all chats, so a copy is dropped wherever the first is. */
  function take(message: StoredMessage | null, meta?: { synced: true }, age?: unknown): void {
    if (!message) return void debug('a message that cannot be used');
    const { id, from, kind } = message;
    if (id.includes(BESIDE)) return void debug('a message in the place of another');
    if (store.wasDeleted(id, authorOf(message))) return;
    const held = store.getById(id);
    // A group's notebook is passed on by others, and so is what was done with a task by somebody who has left.
    const isPassedOn = kind === 'note-update' || kind === 'task-update';
    const isCopy = held && isPassedOn && isSame(held, message);
    // Only whoever looks after the group is believed whose it is.
    const group = store.getGroup(message.peerId);
    if (isPassedOn && !(group && isGroupAdmin(group, authorOf(message)))) delete message.forwardedFrom;
    // Whoever got a message, too, can send another one by its id.
    if (held && from && authorOf(held) !== from && !isCopy) message.id = idBeside(id, from);
    if (isRefused(message)) return;
    const file = fileOf(message);
    if (file?.thumb && !isThumbnail(file.thumb)) delete file.thumb;
    correctQuote(message, channel);
    // In a group a stranger may write under the name of a colleague.
    if (from && message.senderName && !store.getPeer(from))
      message.senderName = nameApart(from, message.senderName);
    setTimes(message, !!meta?.synced, age);
    add(message);
    events.emit('message', message, meta);
  }

  const isOtherTime = ({ ts }: StoredMessage) => Math.abs(now() - ts) >= NEAR_MS;

  /** By these a received message finds its place among the others. */
  function setTimes(message: StoredMessage, isHistory: boolean, age: unknown): void {
    // Nobody could write anything after it.
    message.ts = Math.min(message.ts, now() + FAR_MS);
    // The author's clock may be wrong by hours, so only the age tells what had to wait.
    const waited = typeof age === 'number' ? Math.min(Math.max(age, 0), FAR_MS) : undefined;
    if (isHistory || (waited ?? 0) >= LATE_MS) {
      const writtenTs = waited === undefined ? Math.min(message.ts, now()) : now() - waited;
      message.lateTs = Math.max(writtenTs, placeBehind(message), leastPlace(message));
    } else if (isOtherTime(message))
      message.heardTs = Math.max(now(), Math.min(message.ts, leastPlace(message)));
  }

  /**
   * Where the battery on the board is empty, each day begins years ago, until the system has asked for the time. Then the
   * chat knows better how late it is: by its last messages, since the user may have written some meanwhile.
   */
  function leastPlace({ peerId }: StoredMessage): number {
    const { items } = store.getMessagesPage(peerId, { limit: FEW });
    const latest = Math.max(...items.map(placeTs));
    return latest > now() ? latest : Number.NEGATIVE_INFINITY;
  }

  /** Not before what its author wrote earlier, however long each of them was on its way. */
  function placeBehind(message: StoredMessage): number {
    const before = store.newestReceived(message.peerId, authorOf(message), message.ts);
    return before ? placeTs(before) : Number.NEGATIVE_INFINITY;
  }

  function add(message: StoredMessage): void {
    const pinChange = store.addMessage(message);
    if (pinChange) events.emit('pinned', pinChange);
  }

  /** Tells of each step forward; an earlier copy of the message may have arrived already. */
  function setState({ id, peerId, delivery }: StoredMessage, state: DeliveryState, readTs?: number): void {
    if (store.setState(id, state, readTs)) events.emit('state', { id, peerId, state, readTs, delivery });
  }

  /**
   * Answers what is stored, so that nothing that comes in meanwhile stands above it. Delivering takes seconds when the
   * peer has just vanished, such as a closed laptop; `state` tells what became of it.
   */
  function sendRich(peerId: string, kind: MessageKind, text: string, extras?: MessageExtras): StoredMessage {
    const message = write(peerId, kind, text, extras);
    // What the peer hasn't acknowledged goes first, so that it reads everything in order.
    void (getPeer(peerId)?.online ? flushPending(peerId) : deliver(message));
    return message;
  }

  function frameOf(message: StoredMessage, to: string): Buffer {
    const { id, ts } = message;
    return pack('MSG', { id, to, ts, age: ageOf(message, now()), body: sentBody(message, store) });
  }

  /** One attempt; false when the peer can't be reached. Only its acknowledgement confirms the rest. */
  async function deliver(message: StoredMessage): Promise<boolean> {
    const { id, peerId } = message;
    const outcome = await send(peerId, () => frameOf(message, peerId), id);
    if (outcome !== 'sent') setState(message, 'queued');
    return outcome !== 'unreachable';
  }

  /** Sends again what the peer hasn't acknowledged, one after the other; false when it can't be reached. */
  async function flushPending(peerId: string): Promise<boolean> {
    let isThere = true;
    for (const message of store.getPending(peerId))
      if (message.deleted) continue;
      else if (isThere) isThere = await deliver(message);
      else if (message.state === 'sending') setState(message, 'queued');
    return isThere;
  }

  /** Sends a reader what they lack of a chat with several, in the order of writing; false when they can't be reached. */
  async function flushChat(
    chatId: string,
    reader: string,
    makeFrame: (message: StoredMessage, reader: string) => Buffer,
  ): Promise<boolean> {
    for (const message of store.getPending(chatId, reader)) {
      if (message.deleted) continue; // while those before it were sent
      const frame = () => {
        store.noteDelivery(message, reader, false);
        return makeFrame(message, reader);
      };
      if ((await send(reader, frame, message.id)) === 'unreachable') return false;
    }
    return true;
  }

  const ownMessage = (id: unknown): StoredMessage | undefined =>
    typeof id === 'string' ? store.getOwn(id) : undefined;

  /** When this device came to the network: its certificate was made then. */
  const firstStart = () => Date.parse(new X509Certificate(getSelf().tlsCert).validFrom);

  /** The sender then forgets about it, so the receipt may only leave when the message is safe here. */
  const acknowledge = (id: string, answer: Answer) => {
    if (store.isSafe) answer(() => pack('ACK', { id }));
    else answer.hangUp();
  };

  const receivers = {
    MSG({ id, to, ts, age, body }, from, answer) {
      if (!isId(id) || !body) return;
      // Two devices behind one address, or one that has changed hands: the sender takes this one for the other.
      if (isId(to) && to !== getSelf().deviceId) return answer.hangUp();
      const { kind } = fields(body);
      const chatId = kind === 'announce' || kind === 'announce-read' ? ANNOUNCE_CHAT_ID : from;
      const message = messageFromBody(id, chatId, from, isTime(ts) ? ts : now(), body);
      take(message, kind === 'announce' ? asNews(age, firstStart()) : undefined, age);
      // Also for a copy and for what can't be used: else it would be sent for ever.
      acknowledge(id, answer);
      // A reaction or a vote never waits to be seen, so no page says that it was.
      if (message?.peerId === from && !traitsOf(message).isDrawn) sayRead(from);
    },

    ACK({ id }, from) {
      heard(String(id), from);
      const message = ownMessage(id);
      if (!message) return;
      if (!message.delivery) {
        if (message.peerId === from) setState(message, 'delivered');
        return;
      }
      store.noteDelivery(message, from, true);
      const group = store.getGroup(message.peerId);
      const others = group ? othersIn(group, getSelf().deviceId) : [];
      const isEverywhere = others.length > 0 && others.every(member => message.delivery![member] === true);
      if (isEverywhere) setState(message, 'read', now());
      else setState(message, 'delivered');
    },

    FILE_DONE({ id }, from) {
      const message = ownMessage(id);
      const group = message && store.getGroup(message.peerId);
      // Whoever was put out just then has it all the same.
      if (!message || !(group ? Object.hasOwn(message.delivery ?? {}, from) : message.peerId === from))
        return;
      const { remoteDone, fetchedBy = [] } = fileOf(message) ?? {};
      const isCounted = group && (!remoteDone || fetchedBy.length);
      const changed = store.updateFile(message.id, {
        remoteDone: true,
        ...(isCounted && { fetchedBy: [...new Set([...fetchedBy, from])] }),
      });
      if (changed && 'file' in changed && changed.file)
        events.emit('file-update', { id: changed.id, peerId: changed.peerId, file: changed.file });
    },

    READ({ upToTs }, from) {
      if (typeof upToTs !== 'number') return;
      const readTs = now();
      for (const id of store.markReadUpTo(from, upToTs, readTs))
        events.emit('state', { id, peerId: from, state: 'read', readTs });
    },

    TYPING: (_, from) => void events.emit('typing', { peerId: from }),

    AVATAR_REQ(_, _from, answer) {
      const { avatar, avatarHash } = getSelf();
      if (avatar && avatarHash) answer(() => pack('AVATAR', { hash: avatarHash, data: avatar }));
    },

    AVATAR({ hash, data }, from) {
      if (!isId(hash) || !isPortrait(data)) return;
      events.emit('avatar', { deviceId: from, hash, data });
    },
  } satisfies Record<string, Receiver>;

  /** The author may have been away when it was read. */
  function sayRead(peerId: string): void {
    const upToTs = store.newestReceivedTs(peerId);
    if (upToTs && !store.unread.has(peerId)) post([peerId], pack('READ', { upToTs }));
  }

  /** Asks a peer for its picture, unless it is here. */
  function requestAvatar(peerId: string): void {
    const { avatarHash } = getPeer(peerId) ?? {};
    if (avatarHash && avatarHash !== store.getPeerAvatar(peerId)?.hash)
      post([peerId], pack('AVATAR_REQ', {}));
  }

  return {
    receivers,
    sayRead,
    requestAvatar,
    write,
    frameOf,
    take,
    acknowledge,
    asNews,
    flushPending,
    flushChat,
    operations: {
      write,
      sendRich,
      /** The peer's clock may be ahead, and what it wrote last is read too. */
      sendRead: (peerId: string) =>
        post([peerId], pack('READ', { upToTs: Math.max(now(), store.newestReceivedTs(peerId)) })),
      sendTyping: (peerId: string) => post([peerId], pack('TYPING', {})),
      sendFileDone: (peerId: string, messageId: string) =>
        post([peerId], pack('FILE_DONE', { id: messageId })),
    },
  };
}
export type Messages = ReturnType<typeof createMessages>;
