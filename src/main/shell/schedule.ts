/** Work that waits until the start is over: once, or again and again. */
export function createSchedule() {
  const timers = new Set<NodeJS.Timeout>();
  const once = (afterMs: number, work: () => unknown) => {
    const timer = setTimeout(() => {
      timers.delete(timer);
      work();
    }, afterMs);
    timers.add(timer);
  };
  return {
    once,
    every(firstMs: number, periodMs: number, work: () => unknown) {
      once(firstMs, () => {
        timers.add(setInterval(work, periodMs));
        work();
      });
    },
    stop() {
      for (const timer of timers) clearTimeout(timer);
      timers.clear();
    },
  };
}
