import type { ToPage } from '../../shared/bridge/index.ts';
import { keptAt } from '../../shared/maps.ts';
import { ENDINGS } from '../../shared/messages/bodies.ts';
import { isLocalChat } from '../../shared/messages/chats.ts';
import { fileOf, type MessageKind, type StoredMessage, traitsOf } from '../../shared/messages/kinds.ts';
import { authorOf, placeTs } from '../../shared/messages/log.ts';
import { changesOnlySteps } from '../../shared/messages/tasks.ts';
import { createTurnsOfEach } from '../../shared/turns.ts';
import { DAY_MS, MIB } from '../../shared/units.ts';
import type { Chat } from '../lan/chat.ts';
import { CodedError } from '../refusal.ts';
import type { Store } from '../store/store.ts';
import { FETCHED_WITHIN_MS } from '../store/waiting.ts';
import type { Files } from './files.ts';

/** What is fetched without a click, and up to which size. Other endings may be programs, whatever the message says. */
const FETCHED: Partial<Record<MessageKind, { ending: RegExp; bytes: number }>> = {
  image: { ending: ENDINGS.image, bytes: 5 * MIB },
  voice: { ending: ENDINGS.voice, bytes: 100 * MIB },
};
/** A day. Anybody in the network could fill the disk; strangers are those whom the user has never written to. */
const roomOfDay = (day: number) => ({
  day,
  colleagues: { bytes: 2_000 * MIB },
  strangers: { bytes: 200 * MIB },
});
/** Thousands of tiny files are a burden too. */
const LEAST_COUNTED = 100 * 1024;
/** From one colleague: a whole group may fetch an album there, and every transfer takes memory and a share of the line. */
const AT_ONCE = 3;

/** Also what broke off: it goes on from where it was. */
function isFetchedAtOnce(message: StoredMessage): boolean {
  const file = fileOf(message);
  const fetched = FETCHED[message.kind];
  const isLacking = file?.fstate === 'offered' || file?.fstate === 'failed';
  return !!fetched && isLacking && file.size <= fetched.bytes && fetched.ending.test(file.name);
}

const missingOf = (message: StoredMessage): number => {
  const { size = 0, received = 0 } = fileOf(message) ?? {};
  return size - received;
};

/** What becomes of a message as soon as it is here, whether a page is open or not. */
export function createArrivals(deps: {
  store: Pick<Store, 'getById' | 'getFileMessages' | 'getTask' | 'unread'>;
  chat: Pick<Chat, 'isColleague'>;
  files: Pick<Files, 'acceptFile'>;
  getSelf: () => { deviceId: string };
  toPage: Pick<ToPage, 'onUnread'>;
  now: () => number;
}) {
  const { store, toPage } = deps;
  let room = roomOfDay(0);

  function roomFor(message: StoredMessage) {
    const day = Math.floor(deps.now() / DAY_MS);
    if (day !== room.day) room = roomOfDay(day);
    return deps.chat.isColleague(authorOf(message)) ? room.colleagues : room.strangers;
  }

  /** By author, what didn't come since they were last seen to come. Of what is older, few have kept the file. */
  const lacking = new Map<string, Set<string>>();
  const lackingOf = (message: StoredMessage) => keptAt(lacking, authorOf(message), () => new Set<string>());
  const isKept = (message: StoredMessage) => deps.now() - placeTs(message) < FETCHED_WITHIN_MS;
  for (const message of store.getFileMessages())
    if (!message.out && isFetchedAtOnce(message) && isKept(message)) lackingOf(message).add(message.id);

  const isMention = ({ mentions }: StoredMessage) => !!mentions?.includes(deps.getSelf().deviceId);

  /** Whoever does a task ticks one step after the other. Only in an own task they are news. */
  const isNoted = (message: StoredMessage): boolean =>
    message.kind === 'task-update' &&
    changesOnlySteps(message.taskUpdate) &&
    store.getTask(message.taskUpdate.taskId)?.assignee !== deps.getSelf().deviceId;

  const inTurn = createTurnsOfEach(AT_ONCE);
  async function fetch(message: StoredMessage, isAgain = false): Promise<void> {
    const today = roomFor(message);
    const bytes = Math.max(missingOf(message), LEAST_COUNTED);
    if (!isFetchedAtOnce(message) || bytes > today.bytes) return;
    today.bytes -= bytes;
    let since: Set<string> | undefined;
    const accept = () => {
      since = lackingOf(message);
      return deps.files.acceptFile(message.id);
    };
    try {
      await inTurn(authorOf(message), accept, message.kind === 'voice');
    } catch (error) {
      // The card still offers it.
      today.bytes += missingOf(message);
      // A connection can stay silent for longer than its colleague was away, or break while nobody saw them gone.
      const isBroken = error instanceof CodedError && error.code === 'interrupted';
      if (since !== lackingOf(message) || (isBroken && !isAgain)) return fetch(message, isBroken);
      since.add(message.id);
    }
  }

  return {
    /** To be called when a colleague can be reached again. */
    isBack(deviceId: string): void {
      const ids = lacking.get(deviceId) ?? [];
      lacking.delete(deviceId);
      for (const message of [...ids].map(store.getById, store)) if (message) void fetch(message);
    },
    arrived(message: StoredMessage, isHistory = false): void {
      if (traitsOf(message).isDrawn && !isNoted(message)) {
        const unread = store.unread.add(message, { isMention: isMention(message), isHistory });
        toPage.onUnread({ peerId: message.peerId, ...unread });
      }
      void fetch(message);
    },
    /** Its author hears whether the new words were read; in a group nobody does. */
    changed({ id, peerId }: { id: string; peerId: string }): void {
      const message = store.getById(id);
      if (message && !message.out && !message.from)
        toPage.onUnread({ peerId, ...store.unread.addChange(peerId) });
    },
    /** Whoever expected it, such as an event that is called off, comes to it all the same. A notice may have told them. */
    takenBack({ id, peerId }: { id: string; peerId: string }, isTold?: boolean): void {
      const message = store.getById(id);
      if (!message) return;
      const left = store.unread.takeBack(message, isMention);
      const unread =
        isTold === undefined ? left : { ...store.unread.add(message), ...(isTold && { told: id }) };
      if (unread) toPage.onUnread({ peerId, ...unread });
    },
    /** The user is to look at a message again: its chat is unread until then, and leads there once nothing new waits. */
    bringUp(id: string, isFirst = false): void {
      const message = store.getById(id);
      if (!message || isLocalChat(message.peerId)) return;
      const { peerId } = message;
      toPage.onUnread({ peerId, ...store.unread.bringUp(peerId, id, isFirst) });
    },
    /** The user has deleted a message here, and can't look at it again. */
    deletedHere({ peerId }: { peerId: string }): void {
      toPage.onUnread({ peerId, ...store.unread.of(peerId) });
    },
    /** The user has the chat's end on the screen, and has come to what waited further up. */
    seen(peerId: string, foundId?: string): void {
      if (store.unread.seen(peerId, foundId, isMention))
        toPage.onUnread({ peerId, ...store.unread.of(peerId) });
    },
  };
}
export type Arrivals = ReturnType<typeof createArrivals>;
