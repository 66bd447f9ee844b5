import { lstat } from 'node:fs/promises';
import { basename, relative, sep } from 'node:path';
import type { FmFile } from '../../../shared/bridge/library.ts';
import { codeOf, isGone } from '../../disk/errors.ts';
import { askFar } from '../../disk/far-folder.ts';
import { fileId, isHiddenName, isInside, isOfficeFile, isSkippedFolder, norm } from '../paths.ts';
import type { Changes } from './change-batch.ts';
import { type Moved, Moves } from './moved.ts';
import type { ToFile } from './records.ts';
import type { Scan, ScannedRoot } from './scan.ts';
import { MAX_DEPTH, walk } from './walk.ts';

/** The names from a root down to a path. */
const stepsTo = (root: string, path: string) => relative(root, path).split(sep);

/** Whether a scan of the root would come to this path. */
export function isReached(root: string, path: string): boolean {
  const folders = stepsTo(root, path).slice(0, -1);
  return (
    folders.length <= MAX_DEPTH &&
    !isHiddenName(basename(path)) &&
    !folders.some(name => isHiddenName(name) || isSkippedFolder(name))
  );
}

/**
 * Brings the list in line with the disk at the given paths; each tells whether it is new there. Answers what differs, or
 * nothing where it takes a new scan: a root itself has come, gone or fallen silent, or a new document comes before those
 * that fill the list.
 */
export async function applyChanges(
  { list, roots, absent }: Scan,
  changes: Changes,
  toFile: ToFile,
): Promise<{ upserted: FmFile[]; removed: string[]; moved: Moved[] } | null> {
  /** The ids of all that were put or dropped. */
  const changed = new Set<string>();
  const rootPaths = new Set([...absent, ...roots.map(root => root.real)].map(norm));
  const ownerOf = (path: string) =>
    roots.find(({ real }) => norm(real) !== norm(path) && isInside(real, path));

  /** What has left the path that is looked at, and what has come there. */
  let gone: FmFile[] = [];
  let come: FmFile[] = [];
  const moves = new Moves();

  /** A document has no room that a new scan would list before others. */
  let isMissed = false;
  function put(file: FmFile, { isWhole }: ScannedRoot): void {
    const known = list.get(file.id);
    const isSame =
      known?.size === file.size && known.mtimeMs === file.mtimeMs && known.rootId === file.rootId;
    if (isSame && known.path === file.path) return; // on Windows it may be in another letter case now
    if (!list.put(file)) {
      isMissed ||= isWhole;
      return;
    }
    changed.add(file.id);
    if (!known) come.push(file);
  }
  function drop(id: string): void {
    const known = list.get(id);
    if (!known) return;
    list.delete(id);
    changed.add(id);
    gone.push(known);
  }

  /** Whatever stood in the folder before, what is there now counts. */
  async function look(folder: string, owner: ScannedRoot): Promise<boolean> {
    const { id, real, watch } = owner;
    const before = new Set(list.below(folder));
    let hasRoot = false;
    const isThere = await walk(folder, stepsTo(real, folder).length, {
      enter(path) {
        hasRoot ||= rootPaths.has(norm(path));
        watch.enter(path);
        return true;
      },
      found(path, stats) {
        const file = toFile(path, id, stats);
        before.delete(file.id);
        put(file, owner);
        return true;
      },
      far: owner.isFar && owner.path,
    });
    if (isThere) before.forEach(drop);
    return isThere && !hasRoot;
  }

  // Folders first, so that all that has left one counts as its own.
  for (const [path, isNew] of [...changes].sort(([a], [b]) => a.length - b.length)) {
    gone = [];
    come = [];
    if (isNew && rootPaths.has(norm(path))) return null;
    const owner = ownerOf(path);
    if (!owner) continue;
    const stats = await askFar(owner.path, () => lstat(path)).catch(error =>
      isGone(error) ? null : codeOf(error),
    );
    if (stats === 'ETIMEDOUT' && owner.isFar) return null;
    if (typeof stats === 'string') continue; // it is there, though nobody may look at it now
    if (isOfficeFile(path)) {
      if (stats?.isFile()) put(toFile(path, owner.id, stats), owner);
      else drop(fileId(path));
    }
    if (!stats?.isDirectory()) list.below(path).forEach(drop);
    else if (isNew && !isSkippedFolder(basename(path)) && stepsTo(owner.real, path).length <= MAX_DEPTH)
      if (!(await look(path, owner))) return null;
    moves.leave(path, gone);
    moves.reach(path, come);
  }
  if (isMissed) return null;
  // The user may have renamed or removed some of them since they were looked at.
  const upserted = [...changed].flatMap(id => list.get(id) ?? []);
  for (const { id } of upserted) changed.delete(id);
  return { upserted, removed: [...changed], moved: moves.all };
}
