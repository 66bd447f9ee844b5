import type { Dirent } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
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
  const folders = (await entriesIn(folder)).filter(entry => entry.isDirectory());
  for (const { name: ofPeer } of folders.slice(0, MAX_FOLDERS)) {
    const parts = (await entriesIn(join(folder, ofPeer))).filter(isPart);
    for (const { name } of parts.slice(0, MAX_PARTS)) {
      const part = join(folder, ofPeer, name);
      const stats = await askFar(part, () => lstat(part)).catch(() => null);
      if (!stats || Date.now() - stats.mtimeMs <= maxAgeMs || isFetching(name.replace(PART_RE, ''))) continue;
      await discard(part).catch(() => {}); // One that is still open somewhere goes the next time.
    }
  }
}

const isPart = (entry: Dirent) => entry.isFile() && PART_RE.test(entry.name);

/** None of a folder that isn't there. */
const entriesIn = (folder: string): Promise<Dirent[]> =>
  askFar(folder, () => readdir(folder, { withFileTypes: true })).catch(() => []);
