import type { ToPage } from '../../shared/bridge/index.ts';
import { keptAt } from '../../shared/maps.ts';
import { ENDINGS } from '../../shared/messages/bodies.ts';
import { fileOf, type MessageKind, type StoredMessage, traitsOf } from '../../shared/messages/kinds.ts';
import { authorOf } from '../../shared/messages/log.ts';
import { DAY_MS, MIB } from '../../shared/units.ts';
import type { Chat } from '../lan/chat.ts';
import type { Store } from '../store/store.ts';
import type { Files } from './files.ts';

/** What is fetched without a click, and up to which size. Other endings may be programs, whatever the message says. */
const FETCHED: Partial<Record<MessageKind, { ending: RegExp; bytes: number }>> = {
  image: { ending: ENDINGS.image, bytes: 5 * MIB },
  voice: { ending: ENDINGS.voice, bytes: 100 * MIB },
};
/** A day. Anybody in the network could fill the disk; strangers are those whom the user has never written to. */
const FETCHED_A_DAY = { colleagues: 2_000 * MIB, strangers: 200 * MIB };
/** Thousands of tiny files are a burden too. */
const LEAST_COUNTED = 100 * 1024;

function isFetchedAtOnce(message: StoredMessage): boolean {
  const file = fileOf(message);
  const fetched = FETCHED[message.kind];
  return (
    !!fetched && file?.fstate === 'offered' && file.size <= fetched.bytes && fetched.ending.test(file.name)
  );
}

/** What becomes of a message as soon as it is here, whether a page is open or not. */
export function createArrivals(deps: {
  store: Pick<Store, 'addUnread' | 'getById' | 'getFileMessages' | 'markSeen'>;
  chat: Pick<Chat, 'isColleague'>;
  files: Pick<Files, 'acceptFile'>;
  getSelf: () => { deviceId: string };
  toPage: Pick<ToPage, 'onUnread'>;
  now: () => number;
}) {
  const { store, toPage } = deps;
  let fetched = { day: 0, colleagues: 0, strangers: 0 };

  function isWelcome(message: StoredMessage): boolean {
    const day = Math.floor(deps.now() / DAY_MS);
    if (day !== fetched.day) fetched = { day, colleagues: 0, strangers: 0 };
    const who = deps.chat.isColleague(authorOf(message)) ? 'colleagues' : 'strangers';
    const bytes = fetched[who] + Math.max(fileOf(message)?.size ?? 0, LEAST_COUNTED);
    if (bytes > FETCHED_A_DAY[who]) return false;
    fetched[who] = bytes;
    return true;
  }

  /** By author, what could not be fetched because they weren't there. */
  const waiting = new Map<string, Set<string>>();
  const wait = (message: StoredMessage) =>
    void keptAt(waiting, authorOf(message), () => new Set()).add(message.id);
  for (const message of store.getFileMessages()) if (!message.out && isFetchedAtOnce(message)) wait(message);

  function fetch(message: StoredMessage): void {
    if (!isFetchedAtOnce(message) || !isWelcome(message)) return;
    // The card still offers it.
    deps.files.acceptFile(message.id).catch(() => isFetchedAtOnce(message) && wait(message));
  }

  return {
    /** To be called when a colleague is there. */
    isBack(deviceId: string): void {
      const ids = waiting.get(deviceId) ?? [];
      waiting.delete(deviceId);
      for (const message of [...ids].map(store.getById, store)) if (message) fetch(message);
    },
    arrived(message: StoredMessage): void {
      if (traitsOf(message).isDrawn) {
        const isMention = !!message.mentions?.includes(deps.getSelf().deviceId);
        toPage.onUnread({ peerId: message.peerId, ...store.addUnread(message.peerId, isMention) });
      }
      fetch(message);
    },
    /** The user has the chat on the screen. */
    seen(peerId: string): void {
      if (store.markSeen(peerId)) toPage.onUnread({ peerId, unread: 0 });
    },
  };
}
export type Arrivals = ReturnType<typeof createArrivals>;
