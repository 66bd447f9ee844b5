import type { Stats } from 'node:fs';
import { basename, dirname, resolve } from 'node:path';
import type { FmFile, FmSource } from '../../shared/bridge/library.ts';
import type { FmDeps } from './deps.ts';
import { EXT_CAT, extOf, fileId, norm } from './paths.ts';

/** Builds a document's record, with the chat that it came from or went to. */
export type ToFile = (real: string, rootId: string, stats: Pick<Stats, 'size' | 'mtimeMs'>) => FmFile;

/** Makes the library's records. The chats that files belong to are read from the log now and then, not for each file. */
export function createRecords(sources: FmDeps['sources']) {
  let origins = new Map<string, FmSource>();
  const originOf = (path: string) => origins.get(norm(path));

  /** Neighbours mostly have folder and extension in common, and share these texts in memory too. */
  const last = { dir: '', ext: '' };
  function shared(field: keyof typeof last, text: string): string {
    if (last[field] !== text) last[field] = text;
    return last[field];
  }

  const toFile: ToFile = (path, rootId, { size, mtimeMs }) => {
    const dir = shared('dir', dirname(path));
    const name = basename(path);
    const ext = shared('ext', extOf(name));
    const cat = EXT_CAT.get(ext)!;
    // One plain literal: put together from parts, 50,000 records take ten times as long.
    const file: FmFile = {
      id: fileId(path),
      path,
      name,
      ext,
      size,
      mtimeMs,
      cat,
      rootId,
      dir,
    };
    const source = originOf(path);
    if (source) file.source = source;
    return file;
  };

  return {
    toFile,
    originOf,
    /** A file sent more than once belongs to the newest message. */
    reloadOrigins(): void {
      origins = new Map();
      try {
        for (const { path, ...source } of sources()) {
          if (typeof path !== 'string' || !path) continue;
          const key = norm(resolve(path));
          const known = origins.get(key);
          if (!known || source.ts > known.ts) origins.set(key, source);
        }
      } catch (error) {
        console.error('[library] origins:', (error as Error).message); // the documents are there without them
      }
    },
  };
}
export type Records = ReturnType<typeof createRecords>;
