/** Finds where documents have gone that another program has moved or renamed. */
import { basename, sep } from 'node:path';
import type { FmFile, FmMove } from '../../../shared/bridge/library.ts';
import { addTo } from '../../../shared/maps.ts';
import { eachInSteps } from '../../../shared/rests.ts';
import { isInside } from '../paths.ts';
import type { DocumentList } from './document-list.ts';
import type { Scan } from './scan.ts';

/** More at a time would keep the disk busy for long. */
const MAX_MOVED = 300;

export interface Moved extends FmMove {
  isFolder: boolean;
}

export class Moves {
  /** The paths that documents have left or come to, by what stood there. */
  readonly #left = new Map<string, string[]>();
  readonly #reached = new Map<string, string[]>();

  /** All documents that have left a path: it's their own, or that of their folder. */
  leave(path: string, files: readonly FmFile[]): void {
    for (const trace of tracesOf(path, files)) addTo(this.#left, trace, path);
  }
  reach(path: string, files: readonly FmFile[]): void {
    for (const trace of tracesOf(path, files)) addTo(this.#reached, trace, path);
  }

  get all(): Moved[] {
    const sure = new Map<string, Moved>();
    for (const [trace, [from, ...others]] of this.#left) {
      const [to, ...more] = this.#reached.get(trace) ?? [];
      if (from && to && !others.length && !more.length)
        sure.set(from, { from, to, isFolder: trace.startsWith(sep) });
    }
    return [...sure.values()];
  }
}

/** Equal for what is only at another place now; of equal documents the names tell which went where. */
function tracesOf(path: string, files: readonly FmFile[]): string[] {
  if (!files.length) return [];
  const trace = files
    .map(file => [file.path === path ? file.ext : file.path.slice(path.length), file.size, file.mtimeMs])
    .sort()
    .join('\n');
  return [trace, `${trace}\n${basename(path)}`];
}

/** What was moved between two scans where nobody watched, or while the program was off. */
export async function movedBetween(
  before: DocumentList | undefined,
  { list: now, absent }: Pick<Scan, 'list' | 'absent'>,
): Promise<Moved[]> {
  if (!before) return [];
  const moves = new Moves();
  let count = 0;
  await eachInSteps(before, file => {
    if (now.get(file.id) || ++count > MAX_MOVED) return;
    // What lies on a drive that is away may have been copied from there.
    if (!absent.some(root => isInside(root, file.path))) moves.leave(file.path, [file]);
  });
  if (!count || count > MAX_MOVED) return [];
  await eachInSteps(now, file => {
    if (!before.get(file.id)) moves.reach(file.path, [file]);
  });
  return moves.all;
}
