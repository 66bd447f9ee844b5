/** The page's copy of the document library. It is changed only here, and only by what the back end tells. */
import type { FmDuplicates, FmFile, FmMove, FmRoot } from '../../shared/bridge/library.ts';
import { eachInSteps } from '../../shared/rests.ts';
import { API, quietly } from '../state.ts';
import { signal } from '../ui/signal.ts';

export const library = {
  roots: [] as FmRoot[],
  /** The ids of those that can't be reached now. */
  absent: [] as readonly string[],
  /** By their ids, in the order in which they came. A record is replaced, never changed. */
  files: new Map<string, FmFile>() as ReadonlyMap<string, FmFile>,
  /** Where the list comes from; null until there is one. */
  from: null as 'cache' | 'scan' | null,
  /** There are more documents than the list takes. */
  truncated: false,
  /** How many documents the running scan has found so far; null while none runs. */
  found: null as number | null,
  /** What the last search for equal files has found; null until the first one has ended. */
  duplicates: null as FmDuplicates | null,
};

/** Some documents are new, changed or gone; null when the whole list is another one. */
export type FilesChange = {
  put: readonly FmFile[];
  gone: readonly string[];
  /** In the order in which it happened. */
  moved: readonly FmMove[];
} | null;
/** For whoever keeps something about each document. */
export const filesChanged = signal<FilesChange>();
/** To be called after any change of `library`, except that a scan has found more. */
export const libraryChanged = signal();
export const scanProgressed = signal();

export async function filesById(files: readonly FmFile[]): Promise<typeof library.files> {
  const byId = new Map<string, FmFile>();
  await eachInSteps(files, file => byId.set(file.id, file));
  return byId;
}

/** Replaces the whole list. */
export function holdFiles(files: typeof library.files) {
  library.files = files;
  filesChanged(null);
  libraryChanged();
}

/**
 * Known documents stay at their place, new ones come last. Whoever changes a document here says so themselves, though the
 * back end tells it, too: its news wait until a scan has ended, which may take minutes.
 */
export function changeFiles({ put = [], gone = [], moved = [] }: Partial<NonNullable<FilesChange>>) {
  const files = library.files as Map<string, FmFile>;
  for (const id of gone) files.delete(id);
  for (const file of put) files.set(file.id, file);
  filesChanged({ put, gone, moved });
  libraryChanged();
}

/** Equal for two paths of one document on Windows, however they are written. */
export const pathKey = (path: string): string => path.replaceAll('/', '\\').toLowerCase();

/** The document at a path, or null. One that the list doesn't hold yet comes into it. */
export async function findFile(path: string): Promise<FmFile | null> {
  const listed = fileAt(path);
  if (listed) return listed;
  const found = await quietly(API.fm.locate(path));
  if (found) changeFiles({ put: [found] });
  return found;
}

/** Where letter case tells two files apart, the one that is written so. */
function fileAt(path: string): FmFile | undefined {
  const key = pathKey(path);
  let alike: FmFile | undefined;
  for (const file of library.files.values()) {
    if (file.path === path) return file;
    if (file.path.length === path.length && !alike && pathKey(file.path) === key) alike = file;
  }
  return alike;
}
