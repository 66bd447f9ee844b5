import type { Dirent } from 'node:fs';
import { lstat, opendir } from 'node:fs/promises';
import { join } from 'node:path';
import { askFar } from '../../disk/far-folder.ts';
import { discard, PART_RE } from './partial-files.ts';

const MAX_FOLDERS = 500;
const MAX_PARTS = 5_000;

/** Deletes partial downloads that nobody has gone on with for long. `folder` holds the colleagues' folders. */
export async function sweepParts(
  folder: string,
  { maxAgeMs, isFetching }: { maxAgeMs: number; isFetching: (name: string) => boolean },
): Promise<void> {
  for (const ofPeer of await namesIn(folder, MAX_FOLDERS, entry => entry.isDirectory()))
    for (const name of await namesIn(join(folder, ofPeer), MAX_PARTS, isPart)) {
      const part = join(folder, ofPeer, name);
      const stats = await askFar(part, () => lstat(part)).catch(() => null);
      if (!stats || Date.now() - stats.mtimeMs <= maxAgeMs || isFetching(name.replace(PART_RE, ''))) continue;
      await discard(part).catch(() => {}); // One that is still open somewhere goes the next time.
    }
}

const isPart = (entry: Dirent) => entry.isFile() && PART_RE.test(entry.name);

/** The first names that pass; none of a folder that isn't there. */
async function namesIn(folder: string, max: number, passes: (entry: Dirent) => boolean): Promise<string[]> {
  const names: string[] = [];
  const read = async () => {
    for await (const entry of await opendir(folder)) {
      if (passes(entry)) names.push(entry.name);
      if (names.length === max) break;
    }
  };
  await askFar(folder, read).catch(() => {}); // What could be read is enough.
  return names;
}
