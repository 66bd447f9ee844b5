/** The same numbers for the same seed, so that a failure can be seen again. */
export function createRandom(seed: number) {
  let last = seed;
  const random = (below: number): number => {
    last = (last * 48_271) % 2_147_483_647;
    return last % below;
  };
  return { random, pick: <T>(list: readonly T[]): T => list[random(list.length)]! };
}
