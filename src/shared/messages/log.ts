import type { StoredMessage } from './kinds.ts';

/** Who wrote a message, for counting one voice per person; `me` stands for this device's user. */
export const authorOf = (message: StoredMessage, me = 'me'): string =>
  message.out ? me : (message.from ?? message.peerId);

/** Each author's newest message; at equal times the one later in the log. Recalled messages take no part. */
export function latestByAuthor<M extends StoredMessage>(log: Iterable<M>, me?: string): Map<string, M> {
  const latest = new Map<string, M>();
  for (const message of log) {
    if (message.deleted) continue;
    const author = authorOf(message, me);
    const known = latest.get(author);
    if (!known || message.ts >= known.ts) latest.set(author, message);
  }
  return latest;
}
