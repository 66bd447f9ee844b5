import { monitorEventLoopDelay } from 'node:perf_hooks';
import type { TestContext } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';

/** Lets a measurement open what tests open, and closes it at the end. `lacking` says why there is none. */
export async function measureAsTest(
  what: string,
  lacking: string | false,
  measure: (t: TestContext) => Promise<unknown>,
): Promise<void> {
  if (lacking) return console.log(`${what}: ${lacking}`);
  const cleanUp: (() => unknown)[] = [];
  try {
    await measure({ after: (work: () => unknown) => cleanUp.push(work) } as unknown as TestContext);
  } finally {
    for (const work of cleanUp) await work();
  }
  process.exit(); // the kit's browser would wait for further tests
}

/** The longest time in milliseconds for which nothing else could run until something held. */
export async function longestBlock(holds: () => boolean): Promise<number> {
  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  while (!holds()) await pause(20);
  delays.disable();
  return delays.max / 1e6 - 1;
}

export const median = (values: number[]) => values.toSorted((a, b) => a - b)[values.length >> 1]!;

/** Takes turns, so that whatever else the machine does slows both alike; answers each one's median and longest block. */
export async function compare(rounds: number, ...works: (() => Promise<unknown>)[]) {
  const results = works.map(() => ({ times: [] as number[], blocks: [] as number[] }));
  for (let round = 0; round <= rounds; round++)
    for (const [i, work] of works.entries()) {
      const delays = monitorEventLoopDelay({ resolution: 1 });
      delays.enable();
      const start = performance.now();
      await work();
      const time = performance.now() - start;
      await pause(20); // what is still on its way to the disk must not slow the other
      delays.disable();
      if (!round) continue; // the first ones warm up
      results[i]!.times.push(time);
      results[i]!.blocks.push(delays.max / 1e6);
    }
  return results.map(({ times, blocks }) => ({ time: median(times), block: median(blocks) }));
}
type Measured = Awaited<ReturnType<typeof compare>>;

export function show(what: string, [ours, bare]: Measured, baseline: string, limit: string) {
  const times = (ours!.time / bare!.time).toFixed(2);
  console.log(
    `${what}: ${ours!.time.toFixed(0)} ms, ${baseline} ${bare!.time.toFixed(0)} ms, ${times} times (${limit}); ` +
      `longest block ${ours!.block.toFixed(0)} ms (at most 50), there ${bare!.block.toFixed(0)} ms`,
  );
}
