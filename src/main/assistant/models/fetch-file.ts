import { open } from 'node:fs/promises';
import { setTimeout as pause } from 'node:timers/promises';
import { retryHeld } from '../../disk/replace-file.ts';
import { isDiskFull } from '../../disk/room.ts';
import { failed } from '../failed.ts';

/** The server has no such file, or doesn't give it. */
export class HttpError extends Error {
  constructor(readonly status: number) {
    super(`HTTP ${status}`);
  }
}
/** The line is at fault, so asking again makes sense. */
class BrokenOff extends Error {}

/** Why a file hasn't come, as the page tells the user. */
export const failure = (error: unknown) =>
  failed(isDiskFull(error) ? 'noSpace' : error instanceof BrokenOff ? 'noInternet' : 'download');

const TELL_MS = 200;
/** Together about five minutes: a router starts again in them, and a computer that has slept finds its network. */
const LIMITS = {
  silenceMs: 60_000,
  tries: 10,
  waitMs: (tries: number) => Math.min(1_000 * 2 ** tries, 60_000),
};

/**
 * Writes a file from the Internet, of gigabytes over a slow line: whenever the connection breaks off or falls silent, the
 * next one goes on where it was. Throws when it gives up; what is written by then is the caller's to remove.
 */
export async function fetchFile(options: {
  fetch: typeof globalThis.fetch;
  url: string;
  path: string;
  signal: AbortSignal;
  /** Called now and then, and at the end. `total` is 0 where the server doesn't tell. */
  onReceived: (received: number, total: number) => void;
  limits?: typeof LIMITS;
}): Promise<void> {
  const { url, path, signal, limits = LIMITS } = options;
  let received = 0;
  let total = 0;
  let version: string | null = null;
  let hasBegun = false;
  let told = Number.NEGATIVE_INFINITY;

  function tell() {
    told = performance.now();
    options.onReceived(received, total);
  }

  async function receive() {
    const silent = new AbortController();
    const silence = setTimeout(() => silent.abort(), limits.silenceMs);
    const orBrokenOff = (error: Error) => {
      throw new BrokenOff(error.message, { cause: error });
    };
    try {
      // What was sent without a plain length can't be counted, so all of it has to come again.
      const headers: Record<string, string> = received && total ? { range: `bytes=${received}-` } : {};
      if (headers.range && version) headers['if-range'] = version;
      const either = AbortSignal.any([signal, silent.signal]);
      const response = await options.fetch(url, { headers, signal: either }).catch(orBrokenOff);
      const body = begin(response).getReader();
      const file = await retryHeld(() => open(path, received ? 'a' : 'w'));
      try {
        for (;;) {
          silence.refresh();
          const { done, value } = await body.read().catch(orBrokenOff);
          if (done) break;
          await file.appendFile(value);
          received += value.length;
          if (performance.now() - told > TELL_MS) tell();
        }
        tell();
      } finally {
        await file.close();
        body.cancel().catch(() => {}); // It may have ended by itself.
      }
      if (total && received !== total) throw new BrokenOff('not all has come');
    } finally {
      clearTimeout(silence);
    }
  }

  /** Finds out which part of the file the answer holds. */
  function begin(response: Response): NonNullable<Response['body']> {
    const { status, headers, body } = response;
    if (!response.ok || !body) {
      body?.cancel().catch(() => {}); // Nobody reads it.
      throw status >= 500
        ? new BrokenOff(`HTTP ${status}`, { cause: new HttpError(status) })
        : new HttpError(status);
    }
    // A length counts what is sent, which may be compressed.
    const length = headers.has('content-encoding') ? 0 : Number(headers.get('content-length'));
    if (received && status === 206) {
      if (!headers.get('content-range')?.startsWith(`bytes ${received}-`))
        throw new Error('another part has come');
      return body;
    }
    // In place of the rest comes all of it again, or the page of a proxy that wants the user to log in.
    if (received && total && length !== total) throw new BrokenOff('something else has come');
    hasBegun = true;
    received = 0;
    total = length;
    version = headers.get('etag')?.startsWith('"') ? headers.get('etag') : null;
    return body;
  }

  for (let tries = 0; ; tries++) {
    const before = received;
    try {
      return await receive();
    } catch (error) {
      signal.throwIfAborted();
      if (total && received === total) return; // Only the connection broke off, not the file.
      if (received > before) tries = 0;
      // Without a first answer there is no Internet here, and the user should know at once.
      if (!(error instanceof BrokenOff) || !hasBegun || tries === limits.tries)
        throw (error as Error).cause instanceof HttpError ? (error as Error).cause : error;
      await pause(limits.waitMs(tries), undefined, { signal });
    }
  }
}
