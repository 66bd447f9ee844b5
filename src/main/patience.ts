/** Waits for some work only so long: answers something else then, though the work still comes to its end. */
export async function unlessLate<T, L>(work: Promise<T>, ms: number, otherwise: L): Promise<T | L> {
  let patience: NodeJS.Timeout | undefined;
  const late = new Promise<L>(resolve => {
    patience = setTimeout(resolve, ms, otherwise);
  });
  return Promise.race([work, late]).finally(() => clearTimeout(patience));
}

/** Fires when the caller has had enough, if it can, or when the time is over. */
export function within(timeoutMs: number, signal?: AbortSignal): AbortSignal {
  const time = AbortSignal.timeout(timeoutMs);
  if (!signal) return time;
  time.addEventListener('abort', () => {}); // or Node 20 drops it when it next frees memory, and it never fires
  return AbortSignal.any([signal, time]);
}

/** The result of some work, unless the signal fires first. The work still comes to its end. */
export function unlessAborted<T>(signal: AbortSignal, work: Promise<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    const abort = () => reject(signal.reason);
    if (signal.aborted) abort();
    signal.addEventListener('abort', abort);
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', abort));
  });
}
