import type { StoredMessage } from '../../shared/messages/kinds.ts';
import { placeTs } from '../../shared/messages/log.ts';
import type { ChatLog } from './chat-log.ts';

/** The newest messages that a test takes, newest first; equal times stay in the order of the chats. */
export function newestOf(
  chats: Iterable<ChatLog>,
  limit: number,
  takes: (message: StoredMessage) => boolean,
): StoredMessage[] {
  let found: StoredMessage[] = [];
  /** Nothing older can be among the answers. */
  let oldest = Number.NEGATIVE_INFINITY;
  const best = () => found.sort((a, b) => b.ts - a.ts).slice(0, limit);
  for (const chat of chats) {
    const here: StoredMessage[] = [];
    for (const message of chat.backwards()) {
      if (message.ts < oldest || (here.length >= limit && message.ts < here.at(-1)!.ts)) break;
      if (takes(message)) here.push(message);
    }
    found = found.concat(here.reverse());
    if (found.length < 2 * limit) continue;
    found = best();
    oldest = found.at(-1)?.ts ?? oldest;
  }
  return best().sort((a, b) => placeTs(b) - placeTs(a));
}
