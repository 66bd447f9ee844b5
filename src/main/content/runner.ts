import { lstat } from 'node:fs/promises';

import { setTimeout as pause, setImmediate as yieldLoop } from 'node:timers/promises';
import type { DocIndexStatus, IndexPause } from '../../shared/bridge/content.ts';
import { runsOf } from '../../shared/runs.ts';
import { isGone } from '../library/answer.ts';
import { isHiddenName } from '../library/paths.ts';
import type { DocIndexDeps, IndexedFile, IndexLimits } from './deps.ts';
import { INDEX_EXTS, UNSUPPORTED_EXTS } from './extract/formats.ts';
import type { createDocumentIndexer, Pass } from './index-document.ts';
import { isFileId } from './index-files.ts';
import type { IndexStore } from './index-store.ts';
import type { IndexFileRecord, IndexRecords } from './records.ts';

export type Progress = Pick<
  DocIndexStatus,
  'done' | 'total' | 'running' | 'current' | 'paused' | 'embedder' | 'limitHit' | 'lastRunAt'
>;
const NOTHING_DONE: Progress = {
  ...{ done: 0, total: 0, running: false, current: null, paused: null },
  ...{ embedder: null, limitHit: false, lastRunAt: 0 },
};

/** Between two turns of the event loop. */
const FILES_AT_ONCE = 500;
/** What may go better the next time, though the document is the same. */
const PASSING: readonly unknown[] = ['read', 'write', 'denied'];
/** A model or drive that didn't answer is asked again, also when nothing else happens. */
const RETRY_MS = 10 * 60_000;

/** Goes through the library's documents and indexes those that are new or have changed, one at a time. */
export function createRunner(deps: {
  documents: Pick<DocIndexDeps, 'listFiles' | 'embedder'>;
  activeRoots: () => Promise<Set<string>>;
  isThere: (rootId: string) => Promise<boolean>;
  isEnabled: () => boolean;
  indexDocument: ReturnType<typeof createDocumentIndexer>;
  store: IndexStore;
  limits: IndexLimits;
  throttleMs: number;
  /** Hears of each step; of those that are `important` at once. */
  onProgress: (isImportant: boolean) => void;
}) {
  const { documents, store, onProgress } = deps;
  const progress = { ...NOTHING_DONE };
  let running: Promise<void> | undefined;
  let isWantedAgain = false;
  let ending = new AbortController();
  let timer: NodeJS.Timeout | undefined;
  let retryTimer: NodeJS.Timeout | undefined;

  function run(): Promise<void> {
    isWantedAgain = true;
    running ??= runAll().finally(() => {
      running = undefined;
      onProgress(true);
    });
    return running;
  }

  async function runAll(): Promise<void> {
    while (isWantedAgain && deps.isEnabled()) {
      isWantedAgain = false;
      ending = new AbortController();
      const { signal } = ending;
      try {
        await runOnce(signal);
      } catch (error) {
        if (!signal.aborted) console.error('[doc-index]', error);
      }
      Object.assign(progress, { running: false, current: null });
    }
  }

  function wait(paused: IndexPause): void {
    progress.paused = paused;
    clearTimeout(retryTimer);
    retryTimer = setTimeout(() => void run(), RETRY_MS).unref();
  }

  async function runOnce(signal: AbortSignal): Promise<void> {
    const embedder = documents.embedder();
    if ('error' in embedder) {
      Object.assign(progress, { paused: embedder.error, embedder: null });
      return;
    }
    Object.assign(progress, { paused: null, embedder: embedder.kind });
    const records = await store.records();
    signal.throwIfAborted();
    if (records.embKey && records.embKey !== embedder.key) store.drop(records.all().map(({ id }) => id));
    records.embKey = embedder.key;

    const roots = await deps.activeRoots();
    const files = await documents.listFiles().catch(error => console.error('[doc-index] no list:', error));
    signal.throwIfAborted();
    if (!files) return wait('scanFailed');
    const pending = await compare(files, { records, roots, signal, embedder });
    Object.assign(progress, { total: pending.length, done: 0, limitHit: false });
    if (pending.length) {
      progress.running = true;
      onProgress(true);
      await indexAll(pending, { records, roots, signal, embedder });
      signal.throwIfAborted();
    }
    progress.lastRunAt = Date.now();
  }

  /** Drops what is known of documents that are gone. Answers those to be read, the newest first. */
  async function compare(files: Iterable<IndexedFile>, pass: Pass): Promise<IndexedFile[]> {
    const { records, roots, signal } = pass;
    const listed = new Set<string>();
    const pending: IndexedFile[] = [];
    const withoutRoom: IndexedFile[] = [];
    for (const run of runsOf(files, FILES_AT_ONCE)) {
      for (const file of run) {
        const known = records.get(file.id);
        if (!isWanted(file, roots)) {
          if (known) store.drop([file.id]);
          continue;
        }
        listed.add(file.id);
        if (!known || isOutdated(file, known)) pending.push(file);
        else if (known.reason === 'limit') withoutRoom.push(file);
        // A folder inside another root has become one itself.
        else if (known.rootId !== file.rootId) store.put({ ...known, rootId: file.rootId });
      }
      await yieldLoop();
      signal.throwIfAborted();
    }
    await dropMissing(records, listed, roots);
    signal.throwIfAborted();
    if (records.chunks < deps.limits.maxTotalChunks) for (const file of withoutRoom) pending.push(file);
    return pending.sort((a, b) => b.mtimeMs - a.mtimeMs);
  }

  /** A network drive that has gone for a while comes back, and reading its documents again would take hours. */
  async function dropMissing(
    records: IndexRecords,
    listed: Set<string>,
    roots: Set<string> | ReadonlySet<string>,
  ) {
    const missing = records.all().filter(({ id }) => !listed.has(id));
    const gone = new Set<string>();
    for (const { id, path, rootId } of missing)
      if (!roots.has(rootId) || (await lstat(path).then(() => false, isGone))) gone.add(id);
    // Asked last: a drive that goes now has taken the files that were just looked for.
    const away = new Set<string>();
    for (const rootId of new Set(missing.map(record => record.rootId)))
      if (roots.has(rootId) && !(await deps.isThere(rootId))) away.add(rootId);
    store.drop(missing.filter(({ id, rootId }) => gone.has(id) && !away.has(rootId)).map(({ id }) => id));
  }

  async function indexAll(pending: IndexedFile[], pass: Pass): Promise<void> {
    for (const file of pending) {
      const embedder = documents.embedder();
      if ('error' in embedder) {
        Object.assign(progress, { paused: embedder.error, embedder: null });
        return;
      }
      if (embedder.key !== pass.embedder.key) {
        isWantedAgain = true; // another model's vectors mean something else, so all begins anew
        return;
      }
      progress.current = file.name;
      onProgress(false);
      const outcome = await deps.indexDocument(file, { ...pass, embedder });
      if (outcome === 'embedFail' || outcome === 'diskFull') return wait(outcome);
      if (outcome === 'full') progress.limitHit = true;
      progress.done++;
      onProgress(false);
      await pause(deps.throttleMs, undefined, { signal: pass.signal });
    }
  }

  function kick(delayMs = 0): void {
    clearTimeout(timer);
    timer = undefined;
    if (!deps.isEnabled()) return;
    timer = setTimeout(() => {
      timer = undefined;
      void run();
    }, delayMs).unref();
  }

  /** Ends a pass without keeping what it is at. Resolves when it has stopped. */
  async function stop(): Promise<void> {
    clearTimeout(timer);
    clearTimeout(retryTimer);
    timer = undefined;
    isWantedAgain = false;
    ending.abort();
    await running;
  }

  return {
    progress: () => progress,
    kick,
    /** Calls off what runs now; whoever wants another pass kicks. */
    callOff: () => ending.abort(),
    stop,
    forget: () => Object.assign(progress, NOTHING_DONE),
    isRunning: () => !!running,
    /** Resolves when nothing runs, and nothing will soon. */
    async idle(): Promise<void> {
      while (running || timer) await (running ?? pause(20));
    },
  };
}

const isWanted = ({ id, name, ext, rootId }: IndexedFile, roots: ReadonlySet<string>): boolean =>
  isFileId(id) &&
  roots.has(rootId) &&
  !isHiddenName(name) &&
  (INDEX_EXTS.has(ext) || UNSUPPORTED_EXTS.has(ext));

const isOutdated = (file: IndexedFile, known: IndexFileRecord): boolean =>
  known.size !== file.size || known.mtimeMs !== file.mtimeMs || PASSING.includes(known.reason);
