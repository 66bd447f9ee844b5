import { execFileSync } from 'node:child_process';
import { closeSync, openSync } from 'node:fs';

/** Another program has the file open, so that nothing can take its place. Answers how to let go; null where the system has no such state for us. */
export function holdFile(path: string): (() => void) | null {
  if (process.platform === 'win32') {
    const file = openSync(path, 'r+');
    return () => closeSync(file);
  }
  return mount('--bind', path, path);
}

/** An empty drive is mounted over the folder. Answers how to take it away; null where that can't be done. */
export const mountDrive = (folder: string) => mount('-t', 'tmpfs', 'tmpfs', folder);

/** Nobody can write in the folder any more. Answers how to give it back; null where that can't be done. */
export const lockFolder = (folder: string) => mount('-o', 'bind,ro', folder, folder);

function mount(...args: [...string[], path: string]): (() => void) | null {
  try {
    execFileSync('mount', args, { stdio: 'ignore' });
  } catch {
    return null; // only for root
  }
  return () => void execFileSync('umount', ['-l', args.at(-1)!]);
}

/** From now on no file of this process grows beyond so many bytes, as on a disk that is full. */
export function limitFiles(bytes: number | 'unlimited'): boolean {
  process.on('SIGXFSZ' as NodeJS.Signals, () => {}); // else it ends the process
  try {
    execFileSync('prlimit', [`--pid=${process.pid}`, `--fsize=${bytes}:`], { stdio: 'ignore' });
    return true;
  } catch {
    return false;
  }
}
