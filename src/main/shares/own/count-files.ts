import { join } from 'node:path';
import { isShared, isVisible, publicName } from '../names.ts';
import { SHARE_MAX_SEGS } from '../protocol.ts';
import { Refusal } from '../refusal.ts';
import { entersAny } from './folder.ts';
import { entriesIn, isFolderIn } from './listing.ts';

const MAX_ENTRIES = 10_000;
const MAX_MS = 2_000;

/**
 * How many documents a colleague finds in a shared folder, as far as that is known within two seconds. Null when its
 * drive has fallen silent.
 */
export async function countFiles(
  folder: string,
  without: string[] = [],
): Promise<{ count: number; truncated: boolean } | null> {
  const end = performance.now() + MAX_MS;
  const folders = [{ path: folder, depth: 1 }];
  let count = 0;
  let seen = 0;
  for (let next = folders.pop(); next; next = folders.pop()) {
    const { path, depth } = next;
    try {
      for (const entry of await entriesIn(path, MAX_ENTRIES)) {
        if (++seen > MAX_ENTRIES || performance.now() > end) return { count, truncated: true };
        const { name } = entry;
        if (!isVisible(publicName(name)) || entersAny(without, path, join(path, name))) continue;
        const isFolder = await isFolderIn(path, entry);
        if (isFolder && depth < SHARE_MAX_SEGS) folders.push({ path: join(path, name), depth: depth + 1 });
        else if (isFolder === false && isShared(name)) count++;
      }
    } catch (error) {
      if (error instanceof Refusal) return null;
      // A folder that can't be read shows nothing to colleagues either.
    }
  }
  return { count, truncated: false };
}
