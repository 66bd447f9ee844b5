import { readdir, rm, stat } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { HOUR_MS } from '../../shared/units.ts';

export interface FolderLimits {
  maxBytes: number;
  maxAgeMs: number;
}

/** For a folder of things that can be made again: what is old goes, then the oldest of the rest until it fits. */
export async function trimFolder(
  folder: string,
  { maxBytes, maxAgeMs }: FolderLimits,
  now = Date.now(),
): Promise<void> {
  const kept: { path: string; size: number; mtimeMs: number }[] = [];
  for (const name of await readdir(folder).catch(() => [])) {
    const path = join(folder, name);
    const stats = await stat(path).catch(() => null);
    if (!stats?.isFile()) continue;
    const age = now - stats.mtimeMs;
    if (age > maxAgeMs || (extname(name) === '.tmp' && age > HOUR_MS)) await remove(path);
    else kept.push({ path, size: stats.size, mtimeMs: stats.mtimeMs });
  }
  let total = kept.reduce((sum, file) => sum + file.size, 0);
  for (const { path, size } of kept.sort((a, b) => a.mtimeMs - b.mtimeMs)) {
    if (total <= maxBytes) break;
    await remove(path);
    total -= size;
  }
}

/** One that is still open somewhere goes the next time. */
const remove = (path: string) => rm(path, { force: true }).catch(() => {});
