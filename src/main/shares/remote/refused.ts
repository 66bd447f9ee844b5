import type { ShareCode } from '../protocol.ts';

/** Why a colleague's documents don't come: what their computer answered, or what this one found. */
export type RemoteError =
  | ShareCode
  | 'invalid'
  | 'offline'
  | 'unsupported'
  | 'untrusted'
  | 'keyChanged'
  | 'network'
  | 'timeout'
  | 'protocol'
  | 'cancelled'
  | 'integrity'
  | 'noSpace'
  | 'failed';

/** Ends a request or a download with a code that the page has a text for. */
export class Refused extends Error {
  constructor(
    readonly code: RemoteError,
    /** When asking again makes sense. */
    readonly retryMs?: number,
  ) {
    super(code);
  }
}

export type Answer<T> = ({ ok: true } & T) | { ok: false; error: RemoteError; retryMs?: number };

/** Whatever is thrown becomes the answer, and no text or path of this computer is in it. */
export async function answer<T extends object>(work: () => T | Promise<T>): Promise<Answer<T>> {
  try {
    return { ok: true, ...(await work()) };
  } catch (error) {
    return refusal(refusedFor(error));
  }
}

export const refusal = ({ code, retryMs }: Refused): Answer<never> => ({
  ok: false,
  error: code,
  ...(retryMs !== undefined && { retryMs }),
});

export function refusedFor(error: unknown): Refused {
  if (error instanceof Refused) return error;
  // The text of a system error names the file.
  console.error('[share]', (error as NodeJS.ErrnoException).code ?? error);
  return new Refused('failed');
}
