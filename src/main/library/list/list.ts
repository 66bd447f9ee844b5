import { dirname } from 'node:path';
import type { FmChange, FmFile, FmMove, FmRoot, FmScan } from '../../../shared/bridge/library.ts';
import type { LongAnswer } from '../../../shared/bridge/long-answer.ts';
import { createReload, createTurns } from '../../../shared/turns.ts';
import { diskOf, isThere, realFolder } from '../../disk/far-folder.ts';
import { logged } from '../answer.ts';
import type { FmDeps } from '../deps.ts';
import { fileId, isOfficeFile } from '../paths.ts';
import { ChangeBatch, type Changes } from './change-batch.ts';
import { applyChanges, isReached } from './changes.ts';
import { type DocumentList, toPageList } from './document-list.ts';
import { createListCache } from './list-cache.ts';
import type { Moved } from './moved.ts';
import type { Records } from './records.ts';
import { type Scan, scanRoots, stopWatching } from './scan.ts';

const EVERYTHING: FmChange = { upserted: [], removed: [], full: true, reason: 'rescan' };
/** More new records at a time would hold up the program, as when a large folder is moved in: the page asks for them. */
const MAX_TOLD = 5_000;
/** So many times as long as a scan took, none follows by itself. */
const REST = 3;
const NONE: Changes = new Map();
/** An album is several files, and the log is read once for all of them. */
const SOURCES_DELAY_MS = 300;

/** The library's list: scanned once, then kept right by what the system reports. */
export function createList(
  deps: Pick<
    FmDeps,
    | 'dataDir'
    | 'watchWorker'
    | 'onProgress'
    | 'onChanged'
    | 'onOtherList'
    | 'pollMs'
    | 'watchDebounceMs'
    | 'cacheSaveMs'
  > & {
    records: Records;
    getRoots: () => Promise<FmRoot[]>;
    /** What the user has noted of documents goes along. */
    follow: (moved: readonly Moved[]) => Promise<void>;
    /** A new scan is through; `before` is the list until then, of the same folders. */
    onScanned: (scan: Scan, before: Promise<DocumentList | undefined>) => void;
  },
) {
  const { pollMs = 120_000, watchDebounceMs = 400, cacheSaveMs = 3_000 } = deps;
  const { complete, toFile, reloadOrigins } = deps.records;
  const cache = createListCache(deps.dataDir, cacheSaveMs);
  const batch = new ChangeBatch(watchDebounceMs, () => void applyBatch().catch(logged));
  let current: Scan | undefined;
  /** What `enabledPaths` answered for the roots of the current scan. */
  let scannedPaths = '';
  /** The ids of all roots that were there since the start. */
  const listed = new Set<string>();
  let scanning: Promise<DocumentList> | undefined;
  /** A scan that began before the last change of the roots has listed the wrong ones. */
  let rootChanges = 0;
  /** Until then no scan follows by itself: a program that changes thousands of files would have us scan without end. */
  let restsUntil = 0;
  let restTimer: NodeJS.Timeout | undefined;
  const inTurn = createTurns(1);
  let pollTimer: NodeJS.Timeout | undefined;
  let sourcesTimer: NodeJS.Timeout | undefined;
  let isDisposed = false;

  async function scan({ force = false } = {}): Promise<DocumentList> {
    if (current && !force) return current.list;
    scanning ??= scanAll().finally(() => {
      scanning = undefined;
      if (!batch.isEmpty && !isDisposed) batch.arm(); // it has waited for the scan
    });
    return scanning;
  }

  async function scanAll(): Promise<DocumentList> {
    for (;;) {
      const changesBefore = rootChanges;
      touchSources();
      const roots = await deps.getRoots();
      const next = await scanRoots(roots, {
        dataDir: deps.dataDir,
        watchWorker: deps.watchWorker,
        complete,
        onProgress: deps.onProgress,
        onChange: noteChange,
      });
      if (changesBefore === rootChanges) {
        scannedPaths = enabledPaths(roots);
        await adopt(next, roots);
      } else stopWatching(next);
      if (changesBefore === rootChanges) return next.list;
    }
  }

  async function adopt(next: Scan, roots: FmRoot[]): Promise<void> {
    // Read while the new one isn't written yet.
    const before = current ? Promise.resolve(current.list) : cache.lastTime(roots, deps.records);
    if (current) stopWatching(current); // only now, so that nothing went unseen
    clearTimeout(restTimer);
    restTimer = undefined;
    current = next;
    if (isDisposed) return stopWatching(next);
    for (const { id } of next.roots) listed.add(id);
    pollTimer ??= setInterval(() => void poll().catch(logged), pollMs).unref();
    // What was reported meanwhile may have happened in folders that were listed already.
    const changes = batch.take();
    if (changes) await apply(changes);
    else batch.add();
    await cache.scanned(next.list);
    deps.onScanned(next, before);
    deps.onOtherList?.();
  }

  /** What has come in since was told meanwhile, unless it was too much again. */
  function endRest(): void {
    restTimer = undefined;
    batch.add();
  }

  async function rescan(): Promise<void> {
    const start = performance.now();
    await scan({ force: true });
    const end = performance.now();
    restsUntil = end + REST * (end - start);
    if (!isDisposed) deps.onChanged(EVERYTHING);
  }

  /** Finds what no watcher tells. */
  async function poll(): Promise<void> {
    if (current?.unwatched.size) await rescan();
    else await findRoots();
  }

  /**
   * A drive may have come or gone. The chats' folder comes into being with its first file, and the user may have chosen
   * another one.
   */
  const findRoots = createReload(async () => {
    if (!current) return;
    const { roots, absent } = current;
    let isOther = enabledPaths(await deps.getRoots()) !== scannedPaths;
    for (const { path, real, disk } of roots)
      isOther ||= (await realFolder(path)) !== real || (await diskOf(path)) !== disk;
    for (const path of absent) isOther ||= !!(await realFolder(path));
    if (isOther) await rescan();
  });

  function noteChange(root: string, path?: string, isNew = false): void {
    const matters = !path || ((isNew || isOfficeFile(path)) && isReached(root, path));
    if (matters && !isDisposed) batch.add(path, isNew);
  }

  async function applyBatch(): Promise<void> {
    if (isDisposed) return;
    // The scan may have passed their folders already, so its result takes them, too.
    const changes = scanning ? (batch.changes ?? NONE) : batch.take();
    const rest = restsUntil - performance.now();
    if (changes) await apply(changes);
    else if (rest > 0) restTimer ??= setTimeout(endRest, rest);
    else if (current) await rescan();
  }

  /** One batch after the other, so that the last look at a file counts. */
  const apply = (changes: Changes): Promise<void> => inTurn(() => applyTo(current, changes)).catch(logged);

  async function applyTo(scanned: Scan | undefined, changes: Changes): Promise<void> {
    if (!scanned || !changes.size) return;
    const change = await applyChanges(scanned, changes, toFile);
    if (change) await deps.follow(change.moved);
    if (scanned !== current || isDisposed) return; // a newer scan has seen it
    if (!change) return scanning ? undefined : batch.add();
    const { upserted, removed, moved } = change;
    if (!upserted.length && !removed.length) return;
    tell(upserted.length > MAX_TOLD ? EVERYTHING : { upserted, removed, moved, reason: 'watch' });
  }

  function tell(change: FmChange): void {
    if (isDisposed) return;
    deps.onChanged(change);
    cache.outdated();
  }

  /** What has become of the documents meanwhile was told already. */
  function tellOwn(files: FmFile[], ids: string[], moved?: FmMove[]): void {
    const isListed = (id: string) => !!current?.list.get(id);
    const upserted = current ? files.filter(({ id }) => isListed(id)) : files;
    const removed = ids.filter(id => !isListed(id));
    tell({ upserted, removed, moved: upserted.length ? moved : [], reason: 'watch' });
  }

  /** Tells the page of documents whose chat is another than before. */
  function touchSources(): void {
    const paths = reloadOrigins();
    if (!current || isDisposed) return;
    const { list } = current;
    const upserted = paths.flatMap(path => list.get(fileId(path)) ?? []);
    if (upserted.length) deps.onChanged({ upserted, removed: [], reason: 'sources' });
  }

  return {
    scan,

    /** What can be shown at once, before a scan is through. */
    async getCached(): Promise<LongAnswer<FmScan> | null> {
      if (current) return toPageList(current.list, { cached: true });
      reloadOrigins();
      return cache.read(await deps.getRoots(), toFile);
    },

    /** The real paths of those on another computer. */
    remoteRoots: (): string[] => current?.roots.flatMap(({ isRemote, real }) => (isRemote ? real : [])) ?? [],

    /** Looks for the roots at once, and answers the ids of those that can't be reached. */
    async findAbsentRoots(): Promise<string[]> {
      await findRoots();
      const absent = new Set(current?.absent);
      const found: string[] = [];
      for (const { id, path, builtin } of await deps.getRoots())
        if (absent.has(path) && (listed.has(id) || !builtin || !(await isUnused(path).catch(() => false))))
          found.push(id);
      return found;
    },

    touchSources,
    /** A file was sent or has arrived: some documents may now belong to a chat. */
    originsChanged(): void {
      if (isDisposed) return;
      sourcesTimer ??= setTimeout(() => {
        sourcesTimer = undefined;
        touchSources();
        void findRoots().catch(logged);
      }, SOURCES_DELAY_MS);
    },

    /** The roots are others now: whoever asks for the list next has a new scan made. */
    rootsChanged(): void {
      rootChanges++;
      if (current) stopWatching(current);
      current = undefined;
      deps.onOtherList?.();
    },

    find: (id: string): FmFile | undefined => current?.list.get(id),
    // The library's own changes: in the list at once, so that no watcher finds anything to tell.
    add(file: FmFile): void {
      if (current && !current.list.get(file.id)) current.list.put(file);
      tellOwn([file], []);
    },
    rename: (id: string, file: FmFile): void => current?.list.rename(id, file),
    remove: (id: string): void => void current?.list.delete(id),
    /** Comes right before the operation's answer, or a document that is open would seem gone for a moment. */
    tellOwn,

    watchStatus() {
      const unwatched = [...(current?.unwatched ?? [])];
      const roots = new Set(current?.roots.map(({ id }) => id));
      const watching = [...roots].filter(id => !unwatched.includes(id));
      return { watching, unwatched, polling: unwatched.length > 0 };
    },

    dispose(): void {
      isDisposed = true;
      if (current) stopWatching(current);
      batch.stop();
      clearTimeout(restTimer);
      clearTimeout(sourcesTimer);
      clearInterval(pollTimer);
      cache.dispose();
    },
  };
}
export type List = ReturnType<typeof createList>;

const enabledPaths = (roots: readonly FmRoot[]): string =>
  roots.flatMap(({ path, enabled }) => (enabled ? path : [])).join('\n');

/** A standard folder comes into being when something is put there; until then a folder above it is all there is. */
async function isUnused(path: string): Promise<boolean> {
  for (let folder = dirname(path); folder !== dirname(folder); folder = dirname(folder)) {
    if (await isThere(folder)) return true;
  }
  return false;
}
