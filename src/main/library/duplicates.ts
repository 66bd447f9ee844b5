import { createHash } from 'node:crypto';
import { open } from 'node:fs/promises';
import { setImmediate as yieldLoop } from 'node:timers/promises';
import type { FmDuplicates, FmFile } from '../../shared/bridge/library.ts';
import { MIB } from '../../shared/units.ts';
import { isElsewhere } from '../disk/room.ts';
import type { DocumentList } from './document-list.ts';
import { READ_ITSELF } from './open.ts';

const READ_BYTES = MIB;

/** Documents of equal content, those first that would free the most room. Hashes only files of equal size. */
export async function findDuplicates(list: DocumentList): Promise<FmDuplicates> {
  const groups: FmFile[][] = [];
  const buffer = Buffer.allocUnsafe(READ_BYTES);
  for (const sameSize of list.ofEqualSize()) {
    const hashes = new Map<string, FmFile[]>();
    const seen = new Set<string>();
    for (const file of sameSize) {
      const hash = await hashFile(file, buffer, seen).catch(() => null);
      if (hash) hashes.set(hash, [...(hashes.get(hash) ?? []), file]);
      await yieldLoop();
    }
    groups.push(...[...hashes.values()].filter(group => group.length > 1));
  }
  const spare = (group: FmFile[]) => group[0]!.size * (group.length - 1);
  groups.sort((a, b) => spare(b) - spare(a));
  return { groups, reclaimable: groups.reduce((sum, group) => sum + spare(group), 0) };
}

/** Rejects for one that can't be compared, or was `seen` under another path. */
async function hashFile({ path, size }: FmFile, buffer: Buffer, seen: Set<string>): Promise<string> {
  const hash = createHash('sha256');
  const file = await open(path, READ_ITSELF);
  try {
    const { dev, ino, blocks } = await file.stat({ bigint: true });
    // All others that are as long would be fetched, too.
    if (isElsewhere(size, blocks)) throw new Error('not on this disk');
    // A server may share a folder twice, and both be in the library. Whoever removed such a copy would lose the document.
    const identity = `${dev} ${ino}`;
    if (ino && seen.has(identity)) throw new Error('the same file');
    seen.add(identity);
    for (let length = 0; ; ) {
      const { bytesRead } = await file.read(buffer, 0, buffer.length, null);
      length += bytesRead;
      hash.update(buffer.subarray(0, bytesRead));
      // Most files end where they are expected to, and need no second look.
      if (!bytesRead || (length === size && bytesRead < buffer.length)) return hash.digest('hex');
    }
  } finally {
    await file.close();
  }
}
