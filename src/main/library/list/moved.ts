/** Finds where documents have gone that another program has moved or renamed. */
import { sep } from 'node:path';
import type { FmFile } from '../../../shared/bridge/library.ts';
import { addTo } from '../../../shared/maps.ts';
import { eachInSteps } from '../../../shared/rests.ts';
import { isInside } from '../paths.ts';
import type { DocumentList } from './document-list.ts';
import type { Scan } from './scan.ts';

/** More at a time would keep the disk busy for long. */
const MAX_MOVED = 300;

export interface Moved {
  from: string;
  to: string;
  isFolder: boolean;
}

export class Moves {
  /** The paths that documents have left or come to, by what stood there. */
  readonly #left = new Map<string, string[]>();
  readonly #reached = new Map<string, string[]>();

  /** All documents that have left a path: it's their own, or that of their folder. */
  leave(path: string, files: readonly FmFile[]): void {
    if (files.length) addTo(this.#left, traceOf(path, files), path);
  }
  reach(path: string, files: readonly FmFile[]): void {
    if (files.length) addTo(this.#reached, traceOf(path, files), path);
  }

  get all(): Moved[] {
    return [...this.#left].flatMap(([trace, [from, ...others]]) => {
      const [to, ...more] = this.#reached.get(trace) ?? [];
      const isSure = !others.length && !more.length; // else nobody knows which of equal ones went where
      return from && to && isSure ? { from, to, isFolder: trace.startsWith(sep) } : [];
    });
  }
}

/** Equal for what is only at another place now. */
const traceOf = (path: string, files: readonly FmFile[]): string =>
  files
    .map(file => [file.path === path ? file.ext : file.path.slice(path.length), file.size, file.mtimeMs])
    .sort()
    .join('\n');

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
