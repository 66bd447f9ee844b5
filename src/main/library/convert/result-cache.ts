/** Converted documents are kept, so that a file that hasn't changed opens at once the next time. */
import { hash, randomBytes } from 'node:crypto';
import { copyFile, mkdir, open, rename, rm, utimes } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import type { ConvEngineId, ConvTarget } from '../../../shared/bridge/library.ts';
import { isZip } from '../../../shared/office/zip.ts';
import type { Locale } from '../../../shared/texts.ts';
import { type FolderLimits, trimFolder } from '../../disk/trim-folder.ts';
import { norm } from '../paths.ts';

/** What makes a result that of a file: another time, size, engine or language means another result. */
export interface Source {
  path: string;
  size: number;
  mtimeMs: number;
  target: ConvTarget;
  engine: ConvEngineId;
  locale: Locale;
}

export function createResultCache(deps: FolderLimits & { folder: string; now: () => number }) {
  const { folder, now } = deps;
  const placeOf = ({ path, size, mtimeMs, target, engine, locale }: Source): string => {
    const key = [norm(resolve(path)), size, Math.round(mtimeMs), target, engine, locale].join('|');
    return join(folder, `${hash('sha256', key).slice(0, 40)}.${target}`);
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

    trim: () => trimFolder(folder, deps, now()),
  };
}

/** Whether a file begins as every new Office document does. */
export async function isPackage(path: string): Promise<boolean> {
  const file = await open(path).catch(() => null);
  if (!file) return false;
  try {
    const start = Buffer.alloc(4);
    const { bytesRead } = await file.read(start, 0, 4, 0);
    return bytesRead === 4 && isZip(start);
  } catch {
    return false; // a folder
  } finally {
    await file.close();
  }
}
