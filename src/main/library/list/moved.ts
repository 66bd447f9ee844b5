/** Finds where documents have gone that another program has moved or renamed. */
import { basename, sep } from 'node:path';
import type { FmFile, FmMove } from '../../../shared/bridge/library.ts';
import { addTo } from '../../../shared/maps.ts';
import { eachInSteps } from '../../../shared/rests.ts';
import { isInside } from '../paths.ts';
import type { DocumentList } from './document-list.ts';
import type { Scan } from './scan.ts';

/** To compare more at a time would hold up the program. */
const MAX_MOVED = 5_000;

export interface Moved extends FmMove {
  isFolder?: boolean;
}

/** A path, and all documents that have left it or come there: it's their own, or that of their folder. */
type Group = [path: string, files: readonly FmFile[]];

export class Moves {
  readonly #left: Group[] = [];
  readonly #reached: Group[] = [];

  leave(...group: Group): void {
    this.#left.push(group);
  }
  reach(...group: Group): void {
    this.#reached.push(group);
  }

  get all(): Moved[] {
    const whole = pairs(this.#left, this.#reached);
    // What is left of the folders was merged into others, or went to new ones.
    const known = new Set(whole.flatMap(({ from, to }) => [from, to]));
    const single = (groups: Group[]) =>
      groups.flatMap(([path, files]) =>
        known.has(path) ? [] : files.map((file): Group => [file.path, [file]]),
      );
    return [...whole, ...pairs(single(this.#left), single(this.#reached))];
  }
}

/** What is surely the same at another place. */
function pairs(left: Group[], reached: Group[]): Moved[] {
  const sure = new Map<string, Moved>();
  const places = byTrace(reached);
  if (!places.size) return []; // as when a large folder was deleted
  for (const [trace, [from, ...others]] of byTrace(left)) {
    const [to, ...more] = places.get(trace) ?? [];
    if (from && to && !others.length && !more.length)
      sure.set(from, { from, to, isFolder: trace.startsWith(sep) });
  }
  return [...sure.values()];
}

/** Paths by what stood there, alone and with its name, which tells equal documents apart. */
function byTrace(groups: Group[]): Map<string, string[]> {
  const paths = new Map<string, string[]>();
  for (const [path, files] of groups) {
    if (!files.length) continue;
    const trace = files
      .map(file => [file.path === path ? file.ext : file.path.slice(path.length), file.size, file.mtimeMs])
      .sort()
      .join('\n');
    addTo(paths, trace, path);
    addTo(paths, `${trace}\n${basename(path)}`, path);
  }
  return paths;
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
