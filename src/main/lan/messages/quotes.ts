import { excerptOf } from '../../../shared/messages/excerpt.ts';
import { fileOf, type StoredMessage } from '../../../shared/messages/kinds.ts';
import { authorOf, ME } from '../../../shared/messages/log.ts';
import { quotedIn, quoteOf, setQuote } from '../../../shared/messages/quotes.ts';
import type { Store } from '../../store/store.ts';

/** In every language. */
const SIGNS: { [kind: string]: string } = { image: '🖼', voice: '🎤' };

const textOf = (message: StoredMessage, store: Pick<Store, 'getTitle'>): string =>
  excerptOf(message.kind === 'task' ? store.getTitle(message) : message.text) ||
  SIGNS[message.kind] ||
  `📎 ${fileOf(message)?.name ?? ''}`;

/** The page quotes without line breaks and bold marks. */
const lettersOf = (text: unknown): string => String(text).replace(/[\s*]/g, '');

/**
 * An answer or pin brings along what it is about, in whatever words its author likes. Where that message is here, it
 * speaks for itself: the page may not have loaded it.
 */
export function correctQuote(
  message: StoredMessage,
  {
    store,
    getSelf,
  }: { store: Pick<Store, 'getById' | 'getPeer' | 'getTitle'>; getSelf: () => { name: string } },
): void {
  const original = store.getById(quotedIn(message) ?? '');
  if (!original || original.peerId !== message.peerId) return;
  const text = original.deleted ? '' : textOf(original, store);
  // Who answers may not have heard of the change yet, and would agree to what they never read.
  const isOther = original.edited && lettersOf(quoteOf(message)) !== lettersOf(text);
  setQuote(message, text);
  if (!message.replyTo) return;
  if (isOther) message.replyTo.edited = true;
  const author = authorOf(original);
  const name = author === ME ? getSelf().name : store.getPeer(author)?.name;
  message.replyTo.senderName = name ?? original.senderName;
}
