/** Converted documents are kept, so that a file that hasn't changed opens at once the next time. */
import { createHash, randomBytes } from 'node:crypto';
import { copyFile, mkdir, open, readdir, rename, rm, stat, utimes } from 'node:fs/promises';
import { extname, join, resolve } from 'node:path';
import type { ConvEngineId, ConvTarget } from '../../../shared/bridge/library.ts';
import { norm } from '../paths.ts';

const HOUR = 3_600_000;
const PACKAGE_START = '504b0304';

/** What makes a result that of a file: another time, size or engine means another result. */
export interface Source {
  path: string;
  size: number;
  mtimeMs: number;
  target: ConvTarget;
  engine: ConvEngineId;
}

export function createResultCache(deps: {
  folder: string;
  maxBytes: number;
  maxAgeMs: number;
  now: () => number;
}) {
  const { folder, now } = deps;
  const placeOf = ({ path, size, mtimeMs, target, engine }: Source): string => {
    const key = [norm(resolve(path)), size, Math.round(mtimeMs), target, engine].join('|');
    return join(folder, `${createHash('sha256').update(key).digest('hex').slice(0, 40)}.${target}`);
  };

  return {
    /** The result's path. It then counts as recently used. */
    async find(source: Source): Promise<string | null> {
      const path = placeOf(source);
      if (!(await isPackage(path))) return null;
      const time = new Date(now());
      await utimes(path, time, time).catch(() => {}); // it only leaves a little earlier
      return path;
    },

    async store(source: Source, result: string): Promise<string> {
      const path = placeOf(source);
      const temporary = `${path}.${randomBytes(3).toString('hex')}.tmp`;
      await mkdir(folder, { recursive: true });
      try {
        await copyFile(result, temporary);
        await rename(temporary, path);
      } catch (error) {
        await rm(temporary, { force: true });
        // Windows doesn't replace a file that is being read. Then another job has stored the same.
        if (!(await isPackage(path))) throw error;
      }
      return path;
    },

    /** Removes what is old, then what was used longest ago until the rest fits. */
    async trim(): Promise<void> {
      const time = now();
      const kept: { path: string; size: number; mtimeMs: number }[] = [];
      for (const name of await readdir(folder).catch(() => [])) {
        const path = join(folder, name);
        const stats = await stat(path).catch(() => null);
        if (!stats?.isFile()) continue;
        const age = time - stats.mtimeMs;
        if (age > deps.maxAgeMs || (extname(name) === '.tmp' && age > HOUR)) await remove(path);
        else kept.push({ path, size: stats.size, mtimeMs: stats.mtimeMs });
      }
      let total = kept.reduce((sum, file) => sum + file.size, 0);
      for (const { path, size } of kept.sort((a, b) => a.mtimeMs - b.mtimeMs)) {
        if (total <= deps.maxBytes) break;
        await remove(path);
        total -= size;
      }
    },
  };
}

/** One that is still open somewhere goes the next time. */
const remove = (path: string) => rm(path, { force: true }).catch(() => {});

/** Whether a file begins as every new Office document does. */
export async function isPackage(path: string): Promise<boolean> {
  const file = await open(path).catch(() => null);
  if (!file) return false;
  try {
    const start = Buffer.alloc(4);
    const { bytesRead } = await file.read(start, 0, 4, 0);
    return bytesRead === 4 && start.toString('hex') === PACKAGE_START;
  } catch {
    return false; // a folder
  } finally {
    await file.close();
  }
}
