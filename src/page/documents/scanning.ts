/** Keeps the page's copy of the library like the back end's: the last list, a scan, and then what changes. */
import type { FmChange, FmFile, FmMove, FmScan } from '../../shared/bridge/library.ts';
import { SECOND_MS } from '../../shared/units.ts';
import { isWindowShown } from '../shell/window.ts';
import { API, answerOf, quietly } from '../state.ts';
import { whenQuiet } from '../ui/on.ts';
import { whenAtRest } from './aim.ts';
import { cleaning, cleaningChanged } from './cleanup/cleaning.ts';
import { isShown } from './draw.ts';
import { changeFiles, filesById, holdFiles, library, libraryChanged, scanProgressed } from './library.ts';
import { loadMarks, loadRecent } from './marks.ts';

const CHANGES_MS = 150;
const DUPLICATES_MS = 1500;
/** The back end drops the marks of vanished documents after a scan, and is through with it by then. */
const MARKS_MS = 1800;

let scans = 0;
/** The back end has another list, which is fetched as soon as somebody looks and the one on its way is here. */
let isStale = false;
/** What was reported since the list was last changed or asked for. */
let pending: { put: Map<string, FmFile>; gone: Set<string>; moved: FmMove[] } | null = null;

/** Listens for the life of the page. */
export function followLibrary() {
  API.fm.onChanged(onChanged);
  API.fm.onProgress(({ count }) => {
    if (library.found === null) return;
    library.found = count;
    scanProgressed();
  });
}

const read = async ({ files, truncated }: FmScan) => ({ files: await filesById(files), truncated });

function install({ files, truncated }: Awaited<ReturnType<typeof read>>, from: typeof library.from) {
  Object.assign(library, { from, truncated });
  holdFiles(files);
}

/** The list of the back end; `force` has it look at the disk again. When that fails, the held list stays. */
export async function scan({ force = false } = {}) {
  const own = ++scans;
  isStale = false;
  pending = null; // the list that is asked for here holds it
  library.found = 0;
  scanProgressed();
  const answer = await answerOf(API.fm.scan({ force }));
  const list = answer && (await read(answer));
  await new Promise<void>(whenAtRest);
  if (own !== scans) return; // a newer one holds the truth
  library.found = null;
  scanProgressed();
  if (list) {
    install(list, 'scan');
    if (isStale && isShown()) return scan();
    void findAbsent();
    void findDuplicates();
    loadMarksLater();
  } else isStale = true;
  if (pending) applySoon();
}

const loadMarksLater = whenQuiet(() => Promise.all([loadMarks(), loadRecent()]), MARKS_MS);

/** Shows the list of last time until the first scan has ended; not before `isReady`. */
async function loadCached(isReady: Promise<unknown>) {
  const cached = await quietly(API.fm.getCached());
  const list = cached?.files.length && (await read(cached));
  await isReady;
  if (list && !library.from) install(list, 'cache');
}

/** Nothing tells that a drive is back, and a question to a server that is off takes a while. */
const ABSENT_MS = 5 * SECOND_MS;
const findAgain = whenQuiet(() => isShown() && isWindowShown() && whenAtRest(findAbsent), ABSENT_MS);

/** Drives and file servers come and go. What has come back is scanned at once, and the page hears of it. */
export async function findAbsent() {
  const absent = (await quietly(API.fm.findAbsentRoots())) ?? [];
  if (absent.length) findAgain();
  if (`${absent}` === `${library.absent}`) return;
  library.absent = absent;
  libraryChanged();
}

/** The screen is shown: brings the list up to date where it isn't. */
export async function refresh(isReady: Promise<unknown>) {
  if (library.found !== null) return;
  if (library.from !== 'scan' || isStale) void scan();
  if (!library.from) await loadCached(isReady);
}

function onChanged(change: FmChange) {
  if (!library.from && library.found === null) return; // nobody has looked yet
  if (change.full) {
    isStale = true;
    if (isShown() && library.found === null) void scan();
    return;
  }
  pending ??= { put: new Map(), gone: new Set(), moved: [] };
  for (const file of change.upserted) {
    pending.put.set(file.id, file);
    pending.gone.delete(file.id);
  }
  for (const id of change.removed) {
    pending.gone.add(id);
    pending.put.delete(id);
  }
  pending.moved.push(...(change.moved ?? []));
  applySoon();
}

const applySoon = whenQuiet(() => whenAtRest(applyNews), CHANGES_MS);
function applyNews() {
  if (!pending || library.found !== null) return; // the end of the scan takes it up again
  const { put, gone, moved } = pending;
  pending = null;
  if (searches) searchLater(); // also where some are gone: the back end lets no last one go of those it has found
  changeFiles({ put: [...put.values()], gone: [...gone], moved });
  if (gone.size) loadMarksLater(); // they may have gone along to another place
}

// The search for equal files

let searches = 0;
const searchSoon = whenQuiet(findDuplicates, DUPLICATES_MS);

async function findDuplicates() {
  const own = ++searches;
  searchSoon.stop();
  const found = await quietly(API.fm.findDuplicates({ everywhere: !!cleaning.tab }));
  await new Promise<void>(whenAtRest);
  if (own !== searches || !found) return;
  library.duplicates = found;
  libraryChanged();
  findTheRest();
}

/** Whoever cleans up wants to know of all copies. */
const findTheRest = () => void (cleaning.tab && library.duplicates?.isPartial && findDuplicates());
cleaningChanged.on(findTheRest);

/** A search that is at work may find what is no longer equal. */
function searchLater() {
  searches++;
  searchSoon();
}
