/** For folders that may lie on a file server, as the downloads and the documents do in many offices. */
import { access, realpath, stat, statfs } from 'node:fs/promises';
import { homedir } from 'node:os';
import { sep } from 'node:path';
import { keptAt } from '../../shared/maps.ts';
import { createTurns } from '../../shared/turns.ts';
import { SECOND_MS } from '../../shared/units.ts';

/** Each question without an answer holds one of the four threads that all files of the program share. */
const AT_ONCE = 2;
/** So long a disk may take to wake up. */
const PATIENCE_MS = 10 * SECOND_MS;

const HOME = homedir().toLowerCase() + sep;
/** A server or a drive on Windows, "/mnt/server" elsewhere. */
const DRIVE = /^(?:\\\\[^\\]+|[a-z]:|\/(?:media\/|run\/media\/)?[^/]+\/?[^/]*)/;
/** What goes silent as a whole. In the user's own folder each one may lie elsewhere, as in a cloud. */
function driveOf(given: string): string {
  const path = given.toLowerCase();
  if (path.startsWith(HOME)) return path.split(sep, HOME.split(sep).length).join(sep);
  return DRIVE.exec(path)?.[0] ?? '';
}
const drives = new Map<string, ReturnType<typeof createDrive>>();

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
  return keptAt(drives, driveOf(path), createDrive)(question, patience);
}

export const isThere = (path: string): Promise<boolean> =>
  askFar(path, () =>
    access(path).then(
      () => true,
      () => false,
    ),
  );

/** Where a folder really lies; null when it isn't there now, or doesn't answer. */
export const realFolder = (path: string): Promise<string | null> =>
  askFar(path, () => realpath(path)).catch(() => null);

/** Another drive may be mounted over a folder. */
export const diskOf = (folder: string): Promise<number | undefined> =>
  askFar(folder, () => stat(folder)).then(
    ({ dev }) => dev,
    () => undefined,
  );

/** What Linux calls file systems whose files lie on other computers, or whose program may stop answering. */
const NETWORK = new Set([
  0x6969, // NFS
  0x517b, // SMB
  0xfe53_4d42,
  0xff53_4d42,
  0x6573_5546, // FUSE, as for SSH and WebDAV
  0x0102_1997, // folders of a virtual machine's host
  0x00c3_6400, // Ceph
]);
/** Whether a folder lies on another computer, by its real path. */
export const isNetwork = async (real: string): Promise<boolean> =>
  process.platform === 'win32'
    ? real.startsWith('\\\\')
    : askFar(real, () => statfs(real)).then(
        ({ type }) => NETWORK.has(type),
        () => false,
      );
