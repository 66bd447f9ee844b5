/** For folders that may lie on a file server, as the downloads do in many offices. */
import { access } from 'node:fs/promises';
import { parse } from 'node:path';
import { createTurns } from '../../shared/turns.ts';
import { SECOND_MS } from '../../shared/units.ts';

/** Each question without an answer holds one of the four threads that all files of the program share. */
const AT_ONCE = 2;
/** So long a disk may take to wake up. */
const PATIENCE_MS = 10 * SECOND_MS;

const drives = new Map<string, ReturnType<typeof createDrive>>();

/** A drive on Windows, "/mnt/server" elsewhere. */
const driveOf = (path: string): string => {
  const { root } = parse(path);
  return root === '/' ? path.split('/', 3).join('/') : root.toLowerCase();
};

function createDrive() {
  const inTurn = createTurns(AT_ONCE);
  /** Whoever waits behind a question that isn't answered. */
  const waiting = new Set<() => void>();
  let silent = 0;

  return <T>(question: () => Promise<T>, patience: number): Promise<T> =>
    new Promise((resolve, reject) => {
      const giveUp = () =>
        reject(Object.assign(new Error('The folder does not answer'), { code: 'ETIMEDOUT' }));
      if (silent) return giveUp();
      waiting.add(giveUp);
      void inTurn(async () => {
        if (!waiting.delete(giveUp)) return;
        let isLate = false;
        const timer = setTimeout(() => {
          isLate = true;
          silent++;
          for (const each of [giveUp, ...waiting]) each();
          waiting.clear();
        }, patience);
        await question().then(resolve, reject);
        clearTimeout(timer);
        if (isLate) silent--;
      });
    });
}

/** Rejects when there is no answer in time, and at once while an earlier question still waits for one. */
export function askFar<T>(path: string, question: () => Promise<T>, patience = PATIENCE_MS): Promise<T> {
  const drive = driveOf(path);
  const ask = drives.get(drive) ?? createDrive();
  drives.set(drive, ask);
  return ask(question, patience);
}

export const isThere = (path: string): Promise<boolean> =>
  askFar(path, () =>
    access(path).then(
      () => true,
      () => false,
    ),
  );
