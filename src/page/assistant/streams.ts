/** Answers that come piece by piece. The back end sends all pieces on one stream, each with the id of its answer. */
import { listen } from '../shell/events.ts';
import { API } from '../state.ts';

/** Who waits for the pieces of which answer. */
const streams = new Map<string, (piece: string) => void>();

export const followStreams = () =>
  listen(API.ai.onChatToken, ({ streamId, token }) => streams.get(streamId)?.(token));

/** Hears the pieces that come while `ask` waits for its whole answer. */
export async function streamed<T>(
  take: (piece: string) => void,
  ask: (streamId: string) => Promise<T>,
): Promise<T> {
  const streamId = Math.random().toString(36).slice(2);
  streams.set(streamId, take);
  try {
    return await ask(streamId);
  } finally {
    streams.delete(streamId);
  }
}
