import { type Refusal, type RemoteError, refusalOf } from '../refusal.ts';

export type Answer<T> = ({ ok: true } & T) | { ok: false; error: RemoteError; retryMs?: number };

/** Whatever is thrown becomes the answer. */
export async function answer<T extends object>(work: () => T | Promise<T>): Promise<Answer<T>> {
  try {
    return { ok: true, ...(await work()) };
  } catch (error) {
    return refused(refusalOf(error));
  }
}

export const refused = ({ code, retryMs }: Refusal): Answer<never> => ({
  ok: false,
  error: code,
  ...(retryMs !== undefined && { retryMs }),
});
