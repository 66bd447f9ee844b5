/** The company's announcements: one post reaches every device ever seen, and each reader tells its author. */
import { randomUUID } from 'node:crypto';
import { ANNOUNCE_CHAT_ID } from '../../../shared/messages/chats.ts';
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import type { Channel } from '../packets.ts';
import type { Messages } from './messages.ts';
import type { Newsroom, Speaker } from './news.ts';

export function createAnnouncements(
  { store, getPeer }: Channel,
  { write, frameOf, flushChat }: Messages,
  news: Newsroom,
) {
  /** Answers what is stored, like `sendRich`. */
  function sendAnnounce(text: string): StoredMessage {
    const id = randomUUID();
    const recipients = store.getPeers().map(({ deviceId }) => deviceId);
    const post = write(ANNOUNCE_CHAT_ID, 'announce', text, {
      id,
      delivery: Object.fromEntries(recipients.map(peer => [peer, false])),
      announce: { announceId: id, text },
    });
    // What a reader hasn't acknowledged goes first, so that everybody reads the posts in their order.
    for (const peer of recipients) if (getPeer(peer)?.online) void flushAnnounceTo(peer);
    return post;
  }

  /** A device that joined later gets the earlier posts too. */
  const flushAnnounceTo = (peerId: string) => flushChat(ANNOUNCE_CHAT_ID, peerId, frameOf);

  /** One receipt for one post. */
  function sendAnnounceRead(announceId: string, announcerId: string): void {
    const id = randomUUID();
    news.tell({ topic: 'read', id }, [announcerId], () =>
      write(ANNOUNCE_CHAT_ID, 'announce-read', '', {
        id,
        state: 'delivered',
        announceRead: { refId: announceId },
      }),
    );
  }

  /** The author may have been away when the user read the posts. */
  const read: Speaker = (id, reader) => {
    const receipt = store.getOwn(id);
    return receipt && (() => frameOf(receipt, reader));
  };

  return { operations: { sendAnnounce, sendAnnounceRead }, flushAnnounceTo, speakers: { read } };
}
