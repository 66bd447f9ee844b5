import { randomUUID } from 'node:crypto';
import { keyOf, type News, type Topic } from '../../store/waiting.ts';
import type { Channel } from '../packets.ts';

/**
 * Makes the frame that says it, as things are when it is written. Null keeps it from a reader for now; undefined says
 * that there is nothing left to tell.
 */
export type Speaker = (id: string, reader: string) => (() => Buffer) | null | undefined;

const RECEIPT = 'news:';

/**
 * What has become of messages and groups is said until each colleague has heard it: at once to whoever is there, and
 * again whenever they come back.
 */
export function createNewsroom(
  { store, getPeer, now, pack, send }: Channel,
  deps: {
    speakers: () => Record<Topic, Speaker>;
    /** Sends the messages that a peer lacks; false when it can't be reached. */
    flush: (peerId: string) => Promise<boolean>;
    onHeard: (news: News, peerId: string) => void;
  },
) {
  /** The newest receipt asked for each: one for what was said before may still come, and doesn't count. */
  const receipts = new Map<string, string>();
  function newReceipt(news: News): string {
    const id = `${RECEIPT}${randomUUID()}`;
    receipts.set(keyOf(news), id);
    return id;
  }

  /** To be called when a peer is back, or there is something new for it. */
  async function sayTo(peerId: string): Promise<void> {
    // Behind what waits: else a message would come after its own change.
    if (!store.getUntold(peerId).length || !(await deps.flush(peerId))) return;
    for (const news of store.getUntold(peerId)) {
      const speak = () => deps.speakers()[news.topic](news.id, peerId);
      const frame = speak();
      if (frame === undefined) store.wasTold(news, peerId);
      if (!frame) continue;
      // Most such packets get no receipt. So an empty message follows: each version acknowledges it, and none keeps it.
      const id = receipts.get(keyOf(news)) ?? newReceipt(news);
      const receipt = () => pack('MSG', { id, to: peerId, ts: now(), body: { kind: 'text' } });
      // By the time there is a connection it may have been undone, or the reader be out of the group.
      const makeFrame = () => {
        const said = speak();
        if (said === null) newReceipt(news); // so that this one doesn't count
        return Buffer.concat([said?.() ?? Buffer.alloc(0), receipt()]);
      };
      if ((await send(peerId, makeFrame, id)) === 'unreachable') return;
    }
  }

  /** To be called before it happens: if the program ends between the two, nobody hears of what didn't. */
  function note(news: News, readers: string[]): void {
    newReceipt(news);
    store.addUntold(news, readers);
  }
  /** Tells whoever of them is there. */
  function say(readers: string[]): void {
    for (const reader of readers) if (getPeer(reader)?.online) void sayTo(reader);
  }

  return {
    sayTo,
    note,
    say,
    /** Tells these of what `happen` does. */
    tell(news: News, readers: string[], happen = () => {}): void {
      note(news, readers);
      happen();
      say(readers);
    },
    /** To be called with the id of each message that a peer acknowledges. */
    heard(id: string, peerId: string): void {
      if (!id.startsWith(RECEIPT)) return;
      const news = store.getUntold(peerId).find(each => receipts.get(keyOf(each)) === id);
      if (!news) return;
      store.wasTold(news, peerId);
      deps.onHeard(news, peerId);
    },
  };
}
export type Newsroom = ReturnType<typeof createNewsroom>;
