import { access, writeFile } from 'node:fs/promises';
import { retryHeld } from './replace-file.ts';

/** Zone 3 is the Internet. */
export const MOTW_TEXT = '[ZoneTransfer]\r\nZoneId=3\r\n';

const markOf = (path: string) => `${path}:Zone.Identifier`;

/**
 * Windows asks before it opens a program that bears this mark, and Office opens documents protected. Answers whether
 * the file has it: some drives can't keep one.
 */
export async function markWeb(path: string, isWanted = process.platform === 'win32'): Promise<boolean> {
  if (!isWanted) return false;
  try {
    // A scanner looks at every new file at once.
    await retryHeld(() => writeFile(markOf(path), MOTW_TEXT));
    return true;
  } catch {
    return false;
  }
}

/** A copy is no safer than what it was made of. */
export async function copyMark(from: string, to: string): Promise<void> {
  if (process.platform !== 'win32') return;
  const isMarked = await access(markOf(from)).then(
    () => true,
    () => false,
  );
  if (isMarked) await markWeb(to);
}
