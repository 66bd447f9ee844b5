import { stat } from 'node:fs/promises';
import type { FmRoot } from '../../shared/bridge/library.ts';
import { DocumentList } from './document-list.ts';
import { norm, realRootWithin } from './paths.ts';
import { type Records, toListed } from './records.ts';
import { walk } from './walk.ts';
import { type RootWatch, watchRoot } from './watch.ts';

/** A root as the last scan found it. */
export interface ScannedRoot {
  id: string;
  real: string;
  /** A drive may be mounted over the folder later, or be gone from it. */
  disk: number | undefined;
  watch: RootWatch;
}
export interface Scan {
  list: DocumentList;
  /** The longest path first, so the first that holds a file is the one that owns it. */
  roots: ScannedRoot[];
  /** Roots that the system doesn't watch, or no longer. */
  unwatched: Set<string>;
  /** Configured folders that don't exist now, such as those of a drive that isn't plugged in. */
  absent: string[];
}

/**
 * Lists the documents of all roots that are switched on. Every folder is watched from before it is listed, so whatever
 * changes meanwhile is either found or reported.
 */
export async function scanRoots(
  roots: FmRoot[],
  deps: {
    complete: Records['complete'];
    onProgress: (count: number) => void;
    /** Something changed below a root: see `Watching`. */
    onChange: (root: string, path?: string, isNew?: boolean) => void;
  },
): Promise<Scan> {
  const list = new DocumentList(deps.complete);
  const scan: Scan = { list, roots: [], unwatched: new Set(), absent: [] };
  const enabled = roots.filter(root => root.enabled).sort((a, b) => b.path.length - a.path.length);
  for (const { id, path } of enabled) {
    if (list.truncated) break;
    const real = await realRootWithin(path);
    if (!real) {
      scan.absent.push(path);
      continue;
    }
    const watch = watchRoot(real, {
      onChange: (changed, isNew) => deps.onChange(real, changed, isNew),
      onFailure: () => scan.unwatched.add(id),
    });
    const earlier = new Set(scan.roots.map(root => norm(root.real)));
    scan.roots.push({ id, real, watch, disk: await diskOf(real) });
    await walk(real, 0, {
      enter(folder) {
        if (earlier.has(norm(folder))) return false; // its own root has listed it already
        watch.enter(folder);
        return true;
      },
      found(file, stats) {
        list.truncated = !list.put(toListed(file, id, stats));
        return !list.truncated;
      },
      progress: () => deps.onProgress(list.size),
    });
  }
  deps.onProgress(list.size);
  list.scannedAt = Date.now();
  scan.roots.sort((a, b) => b.real.length - a.real.length);
  return scan;
}

export const diskOf = (folder: string): Promise<number | undefined> =>
  stat(folder).then(
    ({ dev }) => dev,
    () => undefined,
  );

export function stopWatching({ roots }: Scan): void {
  for (const { watch } of roots) watch.stop();
}
