/** Answers that come piece by piece. The back end sends all pieces on one stream, each with the id of its answer. */
import { listen } from '../shell/events.ts';
import { API } from '../state.ts';

/** Who waits for the pieces of which answer. */
const streams = new Map<string, (piece: string) => void>();

export const followStreams = () =>
  listen(API.ai.onChatToken, ({ streamId, token }) => streams.get(streamId)?.(token));

/** The back end may still be writing for the page as it was before it was loaded anew: its ids must not come again. */
const loaded = Date.now().toString(36);
let count = 0;

/** Hears the pieces that come while `ask` waits for its whole answer. `kind` is what the stream's id begins with. */
export async function streamed<T>(
  kind: 'asst' | 'tr' | 'sum',
  take: (piece: string) => void,
  ask: (streamId: string) => Promise<T>,
): Promise<T> {
  const streamId = `${kind}-${loaded}-${++count}`;
  streams.set(streamId, take);
  try {
    return await ask(streamId);
  } finally {
    streams.delete(streamId);
  }
}
