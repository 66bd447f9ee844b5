import type { FmRoot } from '../../shared/bridge/library.ts';
import { diskOf, isNetwork, realFolder } from '../disk/far-folder.ts';
import { DocumentList } from './document-list.ts';
import { norm, WIN } from './paths.ts';
import { type Records, toListed } from './records.ts';
import { walk } from './walk.ts';
import { type RootWatch, UNWATCHED, watchRoot } from './watch.ts';

/** A root as the last scan found it. */
export interface ScannedRoot {
  id: string;
  path: string;
  real: string;
  /** A drive may be mounted over the folder later, or be gone from it. */
  disk: number | undefined;
  /** On another disk than the program's own: see `walk`. */
  isFar: boolean;
  /** On another computer. */
  isRemote: boolean;
  /** The list had room for all its documents. */
  isWhole: boolean;
  watch: RootWatch;
}
export interface Scan {
  list: DocumentList;
  /** The longest path first, so the first that holds a file is the one that owns it. */
  roots: ScannedRoot[];
  /** Roots that the system doesn't watch, or no longer. */
  unwatched: Set<string>;
  /** Configured folders that don't exist or answer now, such as those of a drive that isn't plugged in. */
  absent: string[];
}

/**
 * Lists the documents of all roots that are switched on, in the roots' order: when the list is full, the standard folders
 * are in it. Every folder is watched from before it is listed, so whatever changes meanwhile is either found or reported.
 */
export async function scanRoots(
  roots: FmRoot[],
  deps: {
    dataDir: string;
    complete: Records['complete'];
    onProgress: (count: number) => void;
    /** Something changed below a root: see `Watching`. */
    onChange: (root: string, path?: string, isNew?: boolean) => void;
  },
): Promise<Scan> {
  const list = new DocumentList(deps.complete);
  const scan: Scan = { list, roots: [], unwatched: new Set(), absent: [] };
  const ownDisk = await diskOf(deps.dataDir);
  const enabled = roots.filter(root => root.enabled);
  const places = await Promise.all(enabled.map(({ path }) => realFolder(path)));
  const ofRoots = new Set(places.map(real => real && norm(real)));
  const listed = new Set<string>();

  /** Answers nothing where the root's disk doesn't. */
  async function scanRoot({ id, path }: FmRoot, real: string): Promise<ScannedRoot | undefined> {
    const disk = await diskOf(path);
    if (disk === undefined) return;
    const isFar = ownDisk !== undefined && disk !== ownDisk;
    const isRemote = isFar && (await isNetwork(real));
    const isWatched = WIN || !isRemote;
    const onFailure = () => scan.unwatched.add(id);
    const onChange = (changed?: string, isNew?: boolean) => deps.onChange(real, changed, isNew);
    const watch = isWatched ? watchRoot(real, { onChange, onFailure }) : UNWATCHED;
    const isThere = await walk(real, 0, {
      enter(folder) {
        const isOther = folder === real ? listed.has(norm(real)) : ofRoots.has(norm(folder));
        if (isOther || list.truncated) return false; // what belongs to another root is listed there
        watch.enter(folder);
        return true;
      },
      found(file, stats) {
        list.truncated = !list.put(toListed(file, id, stats));
        return !list.truncated;
      },
      progress: () => deps.onProgress(list.size),
      far: isFar && path,
    });
    listed.add(norm(real));
    if (!isThere) return void watch.stop();
    if (!isWatched) scan.unwatched.add(id);
    return { id, path, real, disk, isFar, isRemote, isWhole: !list.truncated, watch };
  }

  for (const [at, root] of enabled.entries()) {
    const real = places[at];
    const scanned = real && (await scanRoot(root, real));
    if (scanned) scan.roots.push(scanned);
    else scan.absent.push(root.path);
  }
  deps.onProgress(list.size);
  list.scannedAt = Date.now();
  scan.roots.sort((a, b) => b.real.length - a.real.length);
  return scan;
}

export function stopWatching({ roots }: Scan): void {
  for (const { watch } of roots) watch.stop();
}
