import type { TextKey } from '../../shared/texts.ts';
import { unlessAborted } from '../patience.ts';

type Reason<Key = TextKey> = Key extends `ai.err.${infer Name}` ? Name : never;

/** Why a call has no result, as the page tells the user. */
export const failed = (reason: Reason) => ({ ok: false as const, error: `ai.err.${reason}` });

/** Whoever cancels is answered at once, though the work still comes to its end. */
export const unlessCancelled = <T>(signal: AbortSignal | undefined, work: Promise<T>) =>
  signal
    ? unlessAborted(signal, work).catch(error => {
        if (signal.aborted) return failed('cancelled');
        throw error;
      })
    : work;
