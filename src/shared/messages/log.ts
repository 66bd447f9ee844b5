import type { StoredMessage } from './kinds.ts';

type Authored = Pick<StoredMessage, 'ts' | 'out' | 'from' | 'peerId' | 'deleted'>;

/** How this device's user is called among authors. No other device may call itself so. */
export const ME = 'me';

export const authorOf = (message: Authored): string => (message.out ? ME : (message.from ?? message.peerId));

/**
 * Sorts changes of one thing in the order in which they count. Two from the same time reach each colleague in another
 * order, and would leave them with different things: their ids decide, which are the same everywhere.
 */
export const inOrder = (a: Pick<StoredMessage, 'ts' | 'id'>, b: Pick<StoredMessage, 'ts' | 'id'>): number =>
  a.ts - b.ts || (a.id < b.id ? -1 : 1);

/** Of the changes of one thing the one that counts. Recalled messages take no part. */
export function latest<M extends Pick<StoredMessage, 'ts' | 'id' | 'deleted'>>(
  changes: Iterable<M>,
): M | undefined {
  let found: M | undefined;
  for (const change of changes) if (!change.deleted && !(found && inOrder(change, found) < 0)) found = change;
  return found;
}

/** Each author's newest message; at equal times the one later in the log. Recalled messages take no part. */
export function latestByAuthor<M extends Authored>(log: Iterable<M>): Map<string, M> {
  const latest = new Map<string, M>();
  for (const message of log) {
    if (message.deleted) continue;
    const author = authorOf(message);
    const known = latest.get(author);
    if (!known || message.ts >= known.ts) latest.set(author, message);
  }
  return latest;
}

/** When a message was written, by the clock here. Whoever shows, finds or sorts messages by time asks this. */
export const placeTs = ({ ts, heardTs, lateTs }: Pick<StoredMessage, 'ts' | 'heardTs' | 'lateTs'>): number =>
  lateTs ?? heardTs ?? ts;

/** Where a message belongs that came late: behind the last one that isn't newer. */
export const latePlace = <T>(
  list: readonly T[],
  late: StoredMessage,
  messageOf: (item: T) => StoredMessage,
): number => list.findLastIndex(item => placeTs(messageOf(item)) <= placeTs(late)) + 1;
