import { excerptOf } from '../../../shared/messages/excerpt.ts';
import { fileOf, type Reply, type StoredMessage } from '../../../shared/messages/kinds.ts';
import { authorOf, ME } from '../../../shared/messages/log.ts';
import type { Channel } from '../packets.ts';

/** In every language. */
const SIGNS: { [kind: string]: string } = { image: '🖼', voice: '🎤' };

const textOf = (message: StoredMessage): string =>
  excerptOf(message.text) || SIGNS[message.kind] || `📎 ${fileOf(message)?.name ?? ''}`;

/**
 * An answer brings along what it answers, in whatever words its author likes. Where that message is here, it speaks for
 * itself: the page may not have loaded it.
 */
export function correctQuote({ peerId, replyTo }: StoredMessage, { store, getSelf }: Channel): void {
  const original = replyTo && store.getById(replyTo.id);
  if (!original || original.peerId !== peerId) return;
  const author = authorOf(original);
  const name = author === ME ? getSelf().name : store.getPeer(author)?.name;
  const text = original.deleted ? '' : textOf(original);
  Object.assign(replyTo, { text, senderName: name ?? original.senderName } satisfies Partial<Reply>);
}
