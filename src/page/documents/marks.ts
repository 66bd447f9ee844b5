/** The page's copy of stars, tags, collections and recent documents; every answer of the back end replaces it. */
import type { FmFile, FmMeta, FmRecent } from '../../shared/bridge/library.ts';
import { API, quietly } from '../state.ts';
import { signal } from '../ui/signal.ts';
import { pathKey } from './library.ts';

interface Collection {
  id: string;
  name: string;
  /** Documents by their `pathKey`, also those outside the folders in use. */
  paths: ReadonlySet<string>;
}

/** Everything goes by the `pathKey` of a document. */
export const marks = {
  stars: new Set() as ReadonlySet<string>,
  tags: new Map() as ReadonlyMap<string, readonly string[]>,
  collections: [] as readonly Collection[],
  /** Newest first, one for each document. */
  recent: [] as readonly FmRecent[],
  /** When each of them was last used. */
  used: new Map() as ReadonlyMap<string, number>,
};

/** To be called after any change of `marks`. */
export const marksChanged = signal();

/** The back end writes its keys as the paths of its own system, so they are made alike first. */
export function holdMarks({ stars = [], tags = {}, collections = [] }: Partial<FmMeta>) {
  marks.stars = new Set(stars.map(pathKey));
  marks.tags = new Map(Object.entries(tags).map(([path, list]) => [pathKey(path), list]));
  marks.collections = collections.map(({ id, name, paths }) => ({
    id,
    name,
    paths: new Set(paths.map(pathKey)),
  }));
  marksChanged();
}

export async function loadMarks() {
  const meta = await quietly(API.fm.getMeta());
  if (meta) holdMarks(meta);
}

export const isStarred = (file: FmFile): boolean => marks.stars.has(pathKey(file.path));
export const tagsOf = (file: FmFile): readonly string[] => marks.tags.get(pathKey(file.path)) ?? [];
export const collectionsOf = (file: FmFile): Collection[] =>
  marks.collections.filter(({ paths }) => paths.has(pathKey(file.path)));
/** Whether the user has put it in order by anything but its folder. */
export const isMarked = (file: FmFile): boolean =>
  isStarred(file) || tagsOf(file).length > 0 || collectionsOf(file).length > 0;

/** Every tag in use with how many documents have it, the commonest first. Capitals don't tell tags apart. */
export function allTags(): { tag: string; files: number }[] {
  const all = new Map<string, { tag: string; files: number }>();
  for (const list of marks.tags.values())
    for (const tag of list) {
      const known = all.get(tag.toLowerCase());
      if (known) known.files++;
      else all.set(tag.toLowerCase(), { tag, files: 1 });
    }
  return [...all.values()].sort((a, b) => b.files - a.files || (a.tag < b.tag ? -1 : 1));
}

const MOST_RECENT = 40;

function holdRecent(recent: readonly FmRecent[]) {
  marks.recent = recent.slice(0, MOST_RECENT);
  const known = marks.used;
  marks.used = new Map(
    marks.recent.map(({ path, ts }) => [pathKey(path), Math.max(ts, known.get(pathKey(path)) ?? 0)]),
  );
  marksChanged();
}

export const loadRecent = async () => holdRecent((await quietly(API.fm.getRecent())) ?? []);

/** The document was opened or edited here. On a slow disk the user may look at the recent ones before that is noted. */
export async function touchRecent({ path }: FmFile, kind: FmRecent['kind']) {
  marks.used = new Map(marks.used).set(pathKey(path), Date.now());
  const answer = await quietly(API.fm.touchRecent(path, kind));
  if (answer?.ok) holdRecent(answer.recent);
}
