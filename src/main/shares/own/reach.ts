import { createTurns } from '../../../shared/turns.ts';
import { realNative } from '../../library/paths.ts';

const PATIENCE_MS = 5_000;
/** A drive that doesn't answer keeps a thread waiting, of which the whole program has four. */
const AT_ONCE = 2;

/**
 * Finds the real path of a shared folder. Answers null for one that isn't there, and soon also for one on a drive that
 * doesn't answer: then all who ask wait for the same look at it.
 */
export function createReach(find = realNative, patienceMs = PATIENCE_MS) {
  const inTurn = createTurns(AT_ONCE);
  const searches = new Map<string, { found: Promise<string | null>; end: number }>();

  return async (path: string): Promise<string | null> => {
    const search = searches.get(path) ?? {
      found: inTurn(() => find(path).catch(() => null)).finally(() => searches.delete(path)),
      end: performance.now() + patienceMs,
    };
    searches.set(path, search);
    let timer: NodeJS.Timeout | undefined;
    const givenUp = new Promise<null>(resolve => {
      timer = setTimeout(resolve, search.end - performance.now(), null);
    });
    return Promise.race([search.found, givenUp]).finally(() => clearTimeout(timer));
  };
}
export type Reach = ReturnType<typeof createReach>;
