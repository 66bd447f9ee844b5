/** Timers stand still while the computer sleeps, and its clock may be set, so the time is looked at this often. */
const LOOK_MS = 30_000;

/** Rings once, when the clock on the wall shows the time it was last set to. */
export function createAlarm(now: () => number) {
  let timer: NodeJS.Timeout | undefined;
  const stop = () => clearTimeout(timer);
  function set(at: number, ring: () => void) {
    stop();
    const wait = Math.min(Math.max(at - now(), 0), LOOK_MS);
    timer = setTimeout(() => (now() < at ? set(at, ring) : ring()), wait);
  }
  return { set, stop };
}
