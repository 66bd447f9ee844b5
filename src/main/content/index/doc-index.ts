import { join } from 'node:path';
import type { DocIndexStatus, DocSearchResult, IndexChanged } from '../../../shared/bridge/content.ts';
import { createTurns } from '../../../shared/turns.ts';
import { realFolder } from '../../disk/far-folder.ts';
import type { DocumentsChange } from '../../library/deps.ts';
import { DEFAULT_LIMITS, type DocIndexDeps } from '../deps.ts';
import { createExtractor } from '../extract/extract-file.ts';
import type { FileText } from '../extract/result.ts';
import { searchPassages } from '../search/search.ts';
import type { IndexFileRecord } from '../store/records.ts';
import {
  deleteSettings,
  type IndexSettings,
  isRootId,
  MAX_ROOTS,
  readSettings,
  writeSettings,
} from '../store/settings-file.ts';
import { createIndexStore } from '../store/store.ts';
import { createComparison } from './compare.ts';
import { createDocumentIndexer } from './index-document.ts';
import { createRunner } from './runner.ts';
import { createStatusPush } from './status-push.ts';

const FIRST_MS = 300;
const ROOTS_MS = 500;
/** A document is often saved several times in a row. */
const CHANGED_MS = 3000;

/** Finds passages of the user's documents by what they mean. Off until the user turns it on. */
export function createDocIndex(deps: DocIndexDeps) {
  const { library } = deps;
  const limits = { ...DEFAULT_LIMITS, ...deps.limits };
  const folder = join(deps.dataDir, 'fm-index');
  let settings = readSettings(folder);
  let isDisposed = false;
  const isEnabled = () => settings.enabled && !isDisposed;

  const extractor = createExtractor(deps.extractWorker, limits, deps.locale);
  /** Another one, so that nobody waits for the index who has a document summed up. */
  const reader = createExtractor(deps.extractWorker, limits, deps.locale);
  const { push, stop: stopPushes } = createStatusPush(() => deps.onStatus(status()));
  const store = createIndexStore(folder, {
    isBusy: () => runner.isRunning(),
    onRenewal: () => push(false),
  });
  const runner = createRunner({
    ...deps,
    activeRoots,
    isEnabled,
    store,
    onProgress: push,
    compare: createComparison({ store, isThere, limits }),
    indexDocument: createDocumentIndexer({ library, isThere, extractor, store, limits }),
  });

  /** Chosen for the index, and switched on in the library. */
  async function activeRoots(): Promise<Set<string>> {
    const enabled = (await library.getRoots()).filter(root => root.enabled).map(root => root.id);
    return new Set(settings.roots.filter(id => enabled.includes(id)));
  }

  async function isThere(rootId: string): Promise<boolean> {
    const root = (await library.getRoots()).find(({ id }) => id === rootId);
    return !!root && !!(await realFolder(root.path));
  }

  function status(): DocIndexStatus {
    const { enabled, roots } = settings;
    const summary = store.summary();
    const renewed = store.renewed();
    const progress = { ...runner.progress(), ...(renewed && { ...renewed, running: true }) };
    return {
      enabled,
      roots: [...roots],
      ...summary,
      ...progress,
      pending: progress.running ? Math.max(0, progress.total - progress.done) : 0,
      limitHit: summary.chunks >= limits.maxTotalChunks,
    };
  }

  /** Throws when the disk doesn't take it; then nothing has changed. */
  function change(next: Partial<IndexSettings>): void {
    const changed = { ...settings, ...next };
    writeSettings(folder, changed);
    settings = changed;
  }
  /** The user may already tick the next box. */
  const inTurn = createTurns(1);
  const refuse = (error: string): IndexChanged => ({ ok: false, error, status: status() });
  function accept(): IndexChanged {
    push(true);
    return { ok: true, status: status() };
  }

  return {
    /** Tells what was known when the index was last used; `load` makes sure that it was. */
    status,
    load: store.loadSummary,

    setEnabled: (on: unknown): Promise<IndexChanged> =>
      inTurn(async () => {
        if (typeof on !== 'boolean') return refuse('invalid');
        const embedder = on ? deps.embedder() : null;
        if (embedder && 'error' in embedder) return refuse(embedder.error);
        change({ enabled: on });
        if (on) runner.kick(FIRST_MS);
        else void runner.stop();
        return accept();
      }),

    setRoots: (rootIds: unknown): Promise<IndexChanged> =>
      inTurn(async () => {
        if (!Array.isArray(rootIds) || rootIds.length > MAX_ROOTS || !rootIds.every(isRootId))
          return refuse('invalid');
        const known = (await library.getRoots()).map(({ id }) => id);
        const roots = [...new Set(rootIds)].filter(id => known.includes(id));
        change({ roots });
        const records = (await store.records()).all();
        store.drop(records.filter(({ rootId }) => !roots.includes(rootId)).map(({ id }) => id));
        void runner.stop();
        runner.kick(ROOTS_MS);
        return accept();
      }),

    /** Reads again what failed or was left out. */
    async reindex(): Promise<IndexChanged> {
      if (!settings.enabled) return refuse('disabled');
      for (const record of (await store.records()).all()) if (record.status !== 'ok') store.readAgain(record);
      runner.kick();
      return accept();
    },

    /** Deletes the index from the disk and turns it off. Rejects when something is left. */
    clear: (): Promise<IndexChanged> =>
      inTurn(async () => {
        deleteSettings(folder); // before all else, or a power cut would turn it on again
        settings = { enabled: false, roots: [] };
        await runner.stop();
        runner.forget();
        try {
          await store.clear();
        } finally {
          push(true);
        }
        return { ok: true, status: status() };
      }),

    /** With `withText` each hit holds its whole passage. */
    async search(
      query: string,
      { k, rootIds, withText = false }: { k?: unknown; rootIds?: unknown; withText?: boolean } = {},
    ): Promise<DocSearchResult> {
      const records = await store.records();
      const roots = await activeRoots();
      if (Array.isArray(rootIds)) for (const id of roots) if (!rootIds.includes(id)) roots.delete(id);
      const { passages } = store;
      const onLost = (record: IndexFileRecord) => {
        store.readAgain(record);
        runner.kick(CHANGED_MS);
      };
      const index = { records, passages, embedder: deps.embedder(), roots, onLost };
      return searchPassages(index, query, { k, withText });
    },

    /** The text of one document of the library, whether or not the index is on. */
    async extractFile(
      path: unknown,
      { signal, maxChars }: { signal?: AbortSignal; maxChars: number },
    ): Promise<FileText> {
      const file = await library.locate(path);
      if (!file) return { ok: false, error: 'denied' };
      const text = await reader.read(file.path, file.ext, maxChars, signal);
      return text.ok ? { name: file.name, ...text } : text;
    },

    /** Hears of each change of the library. */
    onFmChanged({ upserted, removed }: DocumentsChange): void {
      if (!settings.enabled) return;
      // What was moved is among both, and keeps its vectors in the next pass.
      if (!upserted.length) store.drop(removed);
      runner.kick(CHANGED_MS);
    },

    /** Looks for something to do after a while. */
    kick: runner.kick,

    dispose(): void {
      isDisposed = true;
      void runner.stop();
      stopPushes();
      store.dispose();
      extractor.dispose();
      reader.dispose();
    },

    /** Resolves when there is nothing left to do, and all is saved. */
    async idle(): Promise<void> {
      await runner.idle();
      await store.save();
    },
  };
}
export type DocIndex = ReturnType<typeof createDocIndex>;
