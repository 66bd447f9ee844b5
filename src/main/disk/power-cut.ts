/** Systems write files to the disk some seconds late. These see to it that a power cut until then does no harm. */
import { open } from 'node:fs/promises';
import { MIB } from '../../shared/units.ts';
import { codeOf } from './errors.ts';

const BLOCK = MIB;

/** Settles when all of a file is on the disk itself. */
export async function writeThrough(path: string): Promise<void> {
  try {
    const file = await open(path, 'r+');
    await file.datasync().finally(() => file.close());
  } catch (error) {
    // Not every drive can promise it, and the file is there all the same.
    console.warn('[file] not written through:', codeOf(error));
  }
}

/** How many of the bytes counted in a file are really there. Windows shows what it had no time to write as zeros. */
export async function soundLength(path: string, counted: number): Promise<number> {
  const file = await open(path);
  try {
    let end = Math.min(counted, (await file.stat()).size);
    while (end > 0) {
      const start = Math.max(0, end - BLOCK);
      const { buffer } = await file.read(Buffer.alloc(end - start), 0, end - start, start);
      const last = buffer.findLastIndex(byte => byte !== 0);
      if (last >= 0) return start + last + 1;
      end = start;
    }
    return 0;
  } finally {
    await file.close();
  }
}
