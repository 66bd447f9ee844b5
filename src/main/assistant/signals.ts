/** Signals that end a call early. */
import { failed } from './failed.ts';

/** The result of some work, unless the signal fires first. The work still comes to its end. */
export function unlessAborted<T>(signal: AbortSignal, work: Promise<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    const abort = () => reject(signal.reason);
    if (signal.aborted) abort();
    signal.addEventListener('abort', abort);
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', abort));
  });
}

/** Whoever cancels is answered at once, though the work still comes to its end. */
export const unlessCancelled = <T>(signal: AbortSignal | undefined, work: Promise<T>) =>
  signal
    ? unlessAborted(signal, work).catch(error => {
        if (signal.aborted) return failed('cancelled');
        throw error;
      })
    : work;
