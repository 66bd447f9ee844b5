import { keptAt } from './maps.ts';

/** Runs a few pieces of work at a time. What comes later waits and begins in its order, but what is urgent first. */
export function createTurns(maxAtOnce: number) {
  let running = 0;
  const waiting: (() => void)[] = [];

  return async function inTurn<T>(work: () => Promise<T>, isUrgent = false): Promise<T> {
    if (running < maxAtOnce) running++;
    // Takes over the place of one that has ended.
    else await new Promise<void>(begin => waiting[isUrgent ? 'unshift' : 'push'](begin));
    try {
      return await work();
    } finally {
      const next = waiting.shift();
      if (next) next();
      else running--;
    }
  };
}
type InTurn = ReturnType<typeof createTurns>;

/** The same for each thing by itself, such as a file, a program or a colleague. */
export function createTurnsOfEach(maxAtOnce: number) {
  const turns = new Map<string, { inTurn: InTurn; users: number }>();

  return async function inTurn<T>(key: string, work: () => Promise<T>, isUrgent = false): Promise<T> {
    const own = keptAt(turns, key, () => ({ inTurn: createTurns(maxAtOnce), users: 0 }));
    own.users++;
    try {
      return await own.inTurn(work, isUrgent);
    } finally {
      if (!--own.users) turns.delete(key);
    }
  };
}

/**
 * For reading a list anew after each change: one run at a time, and whoever asks meanwhile shares the next one, which
 * sees everything that has happened until it begins.
 */
export function createReload<T>(read: () => Promise<T>): () => Promise<T> {
  let last: Promise<unknown> = Promise.resolve();
  let next: Promise<T> | null = null;
  const run = () => {
    next = null;
    const now = read();
    last = now;
    return now;
  };
  return () => {
    next ??= last.then(run, run);
    return next;
  };
}
