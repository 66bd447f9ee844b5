import { createHash, type Hash } from 'node:crypto';
import { createReadStream, createWriteStream } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { MIB } from '../../shared/units.ts';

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

/** Copies a file over an existing one, and answers its checksum from the same pass. */
export async function copyWithChecksum(from: string, to: string): Promise<string> {
  const hash = createHash('sha256');
  const source = createReadStream(from, { highWaterMark: BLOCK });
  source.on('data', block => hash.update(block));
  await pipeline(source, createWriteStream(to, { highWaterMark: BLOCK }));
  return hash.digest('hex');
}
