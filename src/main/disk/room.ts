import { statfs } from 'node:fs/promises';
import { MIB } from '../../shared/units.ts';
import { codeOf } from './errors.ts';

/** A download leaves the disk this room, or messages couldn't be saved any more. */
export const SPARE_BYTES = 100 * MIB;

/** What a folder's disk has left. Null where it doesn't tell, as some network drives don't; the write will. */
export async function freeBytes(folder: string): Promise<number | null> {
  try {
    const { blocks, bavail, bsize } = await statfs(folder);
    return blocks ? bavail * bsize : null;
  } catch {
    return null;
  }
}

const FULL = ['ENOSPC', 'EDQUOT', 'EFBIG'];
export const isDiskFull = (error: unknown): boolean => FULL.includes(codeOf(error));

/** Some systems keep the content of small files beside their names. */
const SMALL = 4096;
/** Whether a file of this size has its content elsewhere, as in the cloud: to read it would fetch it. */
export const isElsewhere = (size: number, blocks: number | bigint): boolean => size > SMALL && !blocks;
