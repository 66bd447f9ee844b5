import { createHash, type Hash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { copyFile, open } from 'node:fs/promises';
import { MIB } from '../../shared/units.ts';

/** From this size on files travel without a checksum. */
const LIMIT = 200 * MIB;
const BLOCK = MIB;

/** Takes the first bytes of a file, or all of it, into the hash. */
export async function hashFile(hash: Hash, path: string, length = Infinity): Promise<Hash> {
  if (length > 0)
    for await (const block of createReadStream(path, { highWaterMark: BLOCK, end: length - 1 }))
      hash.update(block);
  return hash;
}

export const sha256Of = async (path: string): Promise<string> =>
  (await hashFile(createHash('sha256'), path)).digest('hex');

/** The SHA-256 of a file that is small enough to carry one. */
export const checksum = async (path: string, size: number): Promise<string | undefined> =>
  size < LIMIT ? sha256Of(path) : undefined;

/** Copies a file over an existing one, and answers its checksum from the same pass. */
export async function copyWithChecksum(from: string, to: string, size: number): Promise<string | undefined> {
  if (size >= LIMIT) {
    await copyFile(from, to);
    return;
  }
  const hash = createHash('sha256');
  const target = await open(to, 'w');
  try {
    for await (const block of createReadStream(from, { highWaterMark: BLOCK })) {
      hash.update(block);
      await target.writeFile(block);
    }
  } finally {
    await target.close();
  }
  return hash.digest('hex');
}
