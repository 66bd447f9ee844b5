/** The listed documents among those that were used last. */
import type { FmFile, FmRecent } from '../../shared/bridge/library.ts';
import { filesChanged, library, pathKey } from './library.ts';
import { marks, marksChanged } from './marks.ts';

export interface RecentFile extends Omit<FmRecent, 'path'> {
  file: FmFile;
}

let known: ReadonlyMap<string, RecentFile> | null = null;
const forget = () => {
  known = null;
};
filesChanged.on(forget);
marksChanged.on(forget);

/** By the ids of the documents, newest first. */
export function recentFiles(): ReadonlyMap<string, RecentFile> {
  if (known) return known;
  // Few paths have the length of a recent one, and only those are worth comparing.
  const lengths = new Set(marks.recent.map(({ path }) => path.length));
  const files = new Map<string, FmFile>();
  for (const file of library.files.values())
    if (lengths.has(file.path.length)) files.set(pathKey(file.path), file);
  const found = new Map<string, RecentFile>();
  for (const { path, ts, kind } of marks.recent) {
    const file = files.get(pathKey(path));
    if (file) found.set(file.id, { file, ts, kind });
  }
  known = found;
  return found;
}
