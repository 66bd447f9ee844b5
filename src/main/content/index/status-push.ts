const REST_MS = 400;
const TRAILING_MS = 450;

/** Lets `tell` run now and then, however often something happens; at once when that is important. */
export function createStatusPush(tell: () => void) {
  let last = Number.NEGATIVE_INFINITY;
  let timer: NodeJS.Timeout | undefined;
  let isStopped = false;

  function push(isImportant: boolean): void {
    if (isStopped) return;
    if (isImportant || performance.now() - last > REST_MS) {
      clearTimeout(timer);
      timer = undefined;
      last = performance.now();
      tell();
    } else timer ??= setTimeout(push, TRAILING_MS, true).unref();
  }
  return {
    push,
    stop(): void {
      isStopped = true;
      clearTimeout(timer);
    },
  };
}
