import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { FmRoot } from '../../../shared/bridge/library.ts';
import { askFar, diskOf, isNetwork, realFolder } from '../../disk/far-folder.ts';
import { removeOldTemporary } from '../../disk/place.ts';
import { isInside, norm, WIN } from '../paths.ts';
import { isReached } from './changes.ts';
import { DocumentList } from './document-list.ts';
import { type Records, toListed } from './records.ts';
import { walk } from './walk.ts';
import { type RootWatch, UNWATCHED, type Watching, watchRoot } from './watch.ts';
import { watchRemote } from './watch-remote.ts';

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
    watchWorker: string;
    complete: Records['complete'];
    onProgress: (count: number) => void;
    /** Something changed below a root: see `Watching`. */
    onChange: (root: string, path?: string, isNew?: boolean) => void;
  },
): Promise<Scan> {
  const list = new DocumentList(deps.complete);
  const scan: Scan = { list, roots: [], unwatched: new Set(), absent: [] };
  const ownDisk = await diskOf(deps.dataDir);
  const enabled = await placesOf(roots.filter(root => root.enabled));
  const ofRoots = new Set(enabled.map(({ real }) => real && norm(real)));
  const listed = new Set<string>();

  function watchPlace(real: string, isRemote: boolean, watching: Watching): RootWatch | Promise<RootWatch> {
    if (!isRemote) return watchRoot(real, watching);
    // Elsewhere nothing is told of others' changes.
    return WIN ? watchRemote(deps.watchWorker, real, watching) : UNWATCHED;
  }

  /** Answers nothing where the root's disk doesn't. */
  async function scanRoot({ id, path }: Place, real: string): Promise<ScannedRoot | undefined> {
    const disk = await diskOf(path);
    if (disk === undefined) return;
    const isFar = ownDisk !== undefined && disk !== ownDisk;
    const isRemote = isFar && (await isNetwork(real));
    const watch = await watchPlace(real, isRemote, {
      onFailure: () => scan.unwatched.add(id),
      onChange: (changed, isNew) => deps.onChange(real, changed, isNew),
    });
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
      left: file => void askFar(path, () => removeOldTemporary(file)).catch(() => {}), // the next scan finds it, too
      progress: () => deps.onProgress(list.size),
      far: isFar && path,
    });
    listed.add(norm(real));
    if (!isThere) return void watch.stop();
    if (watch === UNWATCHED) scan.unwatched.add(id);
    return { id, path, real, disk, isFar, isRemote, isWhole: !list.truncated, watch };
  }

  for (const place of enabled) {
    const scanned = place.real && (await scanRoot(place, place.real));
    if (scanned) scan.roots.push(scanned);
    else scan.absent.push(place.path);
  }
  deps.onProgress(list.size);
  list.scannedAt = Date.now();
  scan.roots.sort((a, b) => b.real.length - a.real.length);
  return scan;
}

interface Place {
  /** Of the root that it belongs to. */
  id: string;
  path: string;
  real: string | null;
}

/** The roots, each with the disks that are mounted below it: one that falls silent must hold up no other folder. */
async function placesOf(roots: FmRoot[]): Promise<Place[]> {
  const places: Place[] = await Promise.all(
    roots.map(async ({ id, path }) => ({ id, path, real: await realFolder(path) })),
  );
  for (const mount of await findMounts()) {
    const owners = places.filter(({ real }) => real && isInside(real, mount));
    const owner = owners.sort((a, b) => b.real!.length - a.real!.length)[0];
    if (owner && owner.real !== mount && isReached(owner.real!, join(mount, 'any')))
      places.splice(places.indexOf(owner) + 1, 0, { id: owner.id, path: mount, real: mount });
  }
  return places;
}

/** Linux alone mounts disks anywhere. It writes blanks in their names in octal. */
async function findMounts(): Promise<string[]> {
  const table = await readFile('/proc/self/mountinfo', 'utf8').catch(() => '');
  return table
    .split('\n')
    .flatMap(line => line.split(' ')[4] ?? [])
    .map(path => path.replace(/\\(\d{3})/g, (_, code) => String.fromCharCode(Number.parseInt(code, 8))));
}

export function stopWatching({ roots }: Scan): void {
  for (const { watch } of roots) watch.stop();
}
