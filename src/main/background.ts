import { takeRests } from '../shared/rests.ts';

const SLICE_MS = 4;

/** Does long work in small steps, while everything else goes on. */
export async function inBackground(steps: Iterable<unknown>): Promise<void> {
  const rest = takeRests(SLICE_MS);
  for (const _ of steps) if (rest.isDue()) await rest();
}
