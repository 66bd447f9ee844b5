import { setTimeout as pause } from 'node:timers/promises';
import type { DocEmbedder } from '../deps.ts';

const BATCH_MS = 180_000;
const SINGLE_MS = 120_000;
/** Some servers take only a few calls in a while. A long document would never come in if it began anew each time. */
const FIRST_WAIT_MS = 1_000;
const LONGEST_WAIT_MS = 32_000;
/** What fits into the smallest model. */
const SHORT = 1000;

/** A vector for each text, all of one length; null when the model gives none. */
export async function embedAll(
  texts: string[],
  embedder: DocEmbedder,
  { batch, signal }: { batch: number; signal: AbortSignal },
): Promise<number[][] | null> {
  async function ask(some: string[], timeoutMs: number, wait = FIRST_WAIT_MS): Promise<number[][] | null> {
    signal.throwIfAborted();
    const answer = await embedder.embed(some, { signal, timeoutMs }).catch(() => null);
    signal.throwIfAborted();
    if (answer?.ok === false && answer.error === 'ai.err.busy' && wait <= LONGEST_WAIT_MS) {
      await pause(wait, undefined, { signal });
      return ask(some, timeoutMs, 2 * wait);
    }
    const isWhole = answer?.ok && answer.vectors.length === some.length && answer.vectors.every(isSound);
    return isWhole ? answer.vectors : null;
  }

  const vectors: number[][] = [];
  for (let start = 0; start < texts.length; start += batch) {
    const some = texts.slice(start, start + batch);
    const together = await ask(some, BATCH_MS);
    if (together) vectors.push(...together);
    // One text that is too long for the model spoils the others' answer.
    else
      for (const text of some) {
        const alone = (await ask([text], SINGLE_MS)) ?? (await ask([text.slice(0, SHORT)], SINGLE_MS));
        if (!alone) return null;
        vectors.push(...alone);
      }
  }
  return vectors.every(({ length }) => length === vectors[0]!.length) ? vectors : null;
}

export const isAnswering = async (embedder: DocEmbedder, signal: AbortSignal): Promise<boolean> =>
  !!(await embedAll(['a'], embedder, { batch: 1, signal }));

function isSound(vector: unknown): boolean {
  if (!Array.isArray(vector)) return false;
  for (const value of vector) if (!Number.isFinite(value)) return false;
  return vector.length > 0;
}
