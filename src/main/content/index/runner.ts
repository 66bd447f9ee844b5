import { setTimeout as pause } from 'node:timers/promises';
import type { DocIndexStatus, IndexPause } from '../../../shared/bridge/content.ts';
import { HOUR_MS } from '../../../shared/units.ts';
import type { DocEmbedder, DocIndexDeps, IndexedFile } from '../deps.ts';
import type { IndexStore } from '../store/store.ts';
import { type createComparison, isPassing } from './compare.ts';
import { isAnswering } from './embed.ts';
import type { createDocumentIndexer, Pass } from './index-document.ts';

export type Progress = Pick<
  DocIndexStatus,
  'done' | 'total' | 'running' | 'current' | 'paused' | 'embedder' | 'lastRunAt'
>;
const NOTHING_DONE: Progress = {
  done: 0,
  total: 0,
  running: false,
  current: null,
  paused: null,
  embedder: null,
  lastRunAt: 0,
};

/** Nobody tells when a cloud drive has fetched a document, or when one can be read that couldn't be before. */
const LOOK_AGAIN_MS = HOUR_MS;
/**
 * The first run may take days. What is saved or deleted meanwhile waits for so many documents, but those that some
 * program writes all the time don't keep the others waiting.
 */
const BEFORE_NEWS = 30;
const SOON_MS = 1_000;

/** Goes through the library's documents and indexes those that are new or have changed, one at a time. */
export function createRunner(deps: {
  library: Pick<DocIndexDeps['library'], 'scan'>;
  embedder: DocIndexDeps['embedder'];
  activeRoots: () => Promise<Set<string>>;
  isEnabled: () => boolean;
  compare: ReturnType<typeof createComparison>;
  indexDocument: ReturnType<typeof createDocumentIndexer>;
  store: IndexStore;
  /** Between two documents. */
  throttleMs?: number;
  /** A model or drive that didn't answer is asked again after so long, and then after twice as long each time. */
  retryMs?: number;
  /** Hears of each step; of those that are `important` at once. */
  onProgress: (isImportant: boolean) => void;
}) {
  const { store, onProgress, throttleMs = 60, retryMs = 60_000 } = deps;
  const progress = { ...NOTHING_DONE };
  let running: Promise<void> | undefined;
  let isWanted = false;
  let ending = new AbortController();
  let timer: NodeJS.Timeout | undefined;
  /** When the next run begins. */
  let due = Infinity;
  /** How often it has waited since a document last came into the index. */
  let waits = 0;

  function run(): void {
    isWanted = true;
    running ??= runAll().finally(() => {
      running = undefined;
      Object.assign(progress, { running: false, current: null });
      onProgress(true);
    });
  }

  async function runAll(): Promise<void> {
    progress.done = 0;
    while (isWanted && deps.isEnabled()) {
      isWanted = false;
      ending = new AbortController();
      const { signal } = ending;
      try {
        await runOnce(signal);
      } catch (error) {
        if (!signal.aborted) console.error('[doc-index]', error);
      }
    }
  }

  function wait(paused: IndexPause): void {
    progress.paused = paused;
    kick(Math.min(retryMs * 2 ** waits++, LOOK_AGAIN_MS));
  }

  /** Null while there is none, of which the status tells. */
  function findEmbedder(): DocEmbedder | null {
    const embedder = deps.embedder();
    const isThere = 'embed' in embedder;
    progress.paused = isThere ? null : embedder.error;
    progress.embedder = isThere ? embedder.kind : null;
    return isThere ? embedder : null;
  }

  async function runOnce(signal: AbortSignal): Promise<void> {
    const records = await store.records();
    signal.throwIfAborted();
    let embedder = findEmbedder();
    if (embedder && records.embKey !== embedder.key) {
      // For an address with a typing mistake nobody wants to lose the work of days.
      if (records.chunks && !(await isAnswering(embedder, signal))) {
        embedder = null;
        wait('embedFail');
      } else {
        store.drop(records.all().map(({ id }) => id));
        Object.assign(records, { embKey: embedder.key, dim: 0 });
      }
    }

    const pass = { records, roots: await deps.activeRoots(), signal };
    const files = await deps.library.scan().catch(error => console.error('[doc-index] no list:', error));
    signal.throwIfAborted();
    if (!files) return wait('scanFailed');
    // Also without a model, or whatever is deleted meanwhile would be found for ever.
    const pending = await deps.compare(files, pass);
    if (!embedder) return;
    progress.total = progress.done + pending.length;
    if (pending.length) {
      progress.running = true;
      onProgress(true);
      await indexAll(pending, pass);
      signal.throwIfAborted();
    }
    progress.lastRunAt = Date.now();
    if (!progress.paused && records.all().some(isPassing)) kick(LOOK_AGAIN_MS);
  }

  async function indexAll(pending: IndexedFile[], pass: Pass): Promise<void> {
    const { records, signal } = pass;
    const away = new Set<string>();
    for (const [i, file] of pending.entries()) {
      if (isWanted && i >= BEFORE_NEWS) return;
      if (away.has(file.rootId)) continue;
      const embedder = findEmbedder();
      if (!embedder) return;
      progress.current = file.name;
      onProgress(false);
      const isSame = embedder.key === records.embKey;
      const outcome = isSame ? await deps.indexDocument(file, embedder, pass) : 'otherModel';
      if (outcome === 'embedFail' || outcome === 'diskFull') return wait(outcome);
      if (outcome === 'otherModel') {
        if (isSame) records.embKey = ''; // under its name stands another one, so all begins anew
        isWanted = true;
        return;
      }
      if (outcome === 'away') away.add(file.rootId);
      if (records.get(file.id)?.n) waits = 0;
      progress.done++;
      onProgress(false);
      await pause(throttleMs, undefined, { signal });
    }
  }

  /** Later calls don't put it off, or a folder that changes all the time would never be looked at. */
  function kick(delayMs = 0): void {
    const wanted = performance.now() + delayMs;
    if (!deps.isEnabled() || due <= wanted) return;
    clearTimeout(timer);
    due = wanted;
    timer = setTimeout(() => {
      due = Infinity;
      run();
    }, delayMs).unref();
  }

  /** Ends what runs without keeping what it is at, until the next kick. Resolves when it has stopped. */
  async function stop(): Promise<void> {
    clearTimeout(timer);
    due = Infinity;
    isWanted = false;
    ending.abort();
    await running;
  }

  return {
    progress: () => progress,
    kick,
    stop,
    forget: () => Object.assign(progress, NOTHING_DONE),
    isRunning: () => !!running,
    /** Resolves when nothing runs, and nothing will soon. */
    async idle(): Promise<void> {
      while (running || due < performance.now() + SOON_MS) await (running ?? pause(20));
    },
  };
}
