import type { Stats } from 'node:fs';
import { basename, dirname } from 'node:path';
import type { FmFile, FmSource } from '../../shared/bridge/library.ts';
import { EXT_CAT, extOf, fileId, norm } from './paths.ts';

/** Builds a document's record, with the chat that it came from or went to. */
export type ToFile = (real: string, rootId: string, stats: Pick<Stats, 'size' | 'mtimeMs'>) => FmFile;
/** By the path's `norm`. */
export type Origins = ReadonlyMap<string, FmSource>;

export const createToFile =
  (origins: () => Origins): ToFile =>
  (path, rootId, { size, mtimeMs }) => {
    const name = basename(path);
    const ext = extOf(name);
    const source = origins().get(norm(path));
    return {
      ...{ id: fileId(path), path, name, ext, size, mtimeMs },
      ...{ cat: EXT_CAT.get(ext)!, rootId, dir: dirname(path) },
      ...(source && { source }),
    };
  };
