import { existsSync } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { categoryOf } from '../../../shared/file-formats.ts';
import { codeOf } from '../../disk/errors.ts';
import type { IndexedFile } from '../deps.ts';
import { AS_SEEN_SINCE, numbersOfAll } from '../search/words.ts';
import { loadIndex, saveIndex, saveIndexSync } from './files.ts';
import { createPassages } from './passages.ts';
import { type IndexFileRecord, IndexRecords, type IndexSummary } from './records.ts';

const SAVE_MS = 8_000;
/** Each save writes everything, and the first run takes days: a large index is saved every few minutes. */
const BYTES_PER_MS = 200;
/** The words of a passage, beside its vector. */
const WORDS_BYTES = 800;
/** A full disk gets room again. */
const RETRY_MS = 60_000;
/** The index of a whole office takes a hundred megabytes, and nobody asks it all day. */
const REST_MS = 5 * 60_000;

const isAsSeen = ({ n, name }: IndexFileRecord, version: number): boolean =>
  !n || version >= (AS_SEEN_SINCE[categoryOf(name)!] ?? 0);

/** Holds the index in memory while it is used, and keeps the disk up to date. */
export function createIndexStore(
  folder: string,
  { isBusy, onRenewal }: { isBusy: () => boolean; onRenewal: () => void },
) {
  const passages = createPassages(join(folder, 't'));
  let loading: Promise<IndexRecords> | undefined;
  /** Settles when the documents that an older version has stored have their words, too. */
  let renewing = Promise.resolve();
  let renewed: { done: number; total: number } | undefined;
  let loaded: IndexRecords | undefined;
  /** What the records told when they were last in memory. */
  let summary: IndexSummary | undefined;
  let isDirty = false;
  /** The save that was begun last. */
  let saving = Promise.resolve();
  let isSaving = false;
  let saveTimer: NodeJS.Timeout | undefined;
  let restTimer: NodeJS.Timeout | undefined;
  let isDisposed = false;

  async function load(): Promise<IndexRecords> {
    const records = await loadIndex(folder);
    await passages.keepOnly(id => !!records.get(id)?.n);
    loaded = records;
    // All at once, since a save halfway tells nothing of the version before.
    for (const record of records.all()) if (!isAsSeen(record, records.wordsVersion)) readAgain(record);
    const old = records.all().filter(({ n, words }) => n && !words.length);
    if (old.length) renewing = renew(old, records);
    return records;
  }
  async function renew(old: IndexFileRecord[], records: IndexRecords): Promise<void> {
    for (const [done, record] of old.entries()) {
      if (isDisposed) return;
      renewed = { done, total: old.length };
      onRenewal();
      await findWords(records, record);
    }
    renewed = undefined;
    onRenewal();
  }
  /** Older versions stored texts without their words, or with others. */
  async function findWords(records: IndexRecords, record: IndexFileRecord): Promise<void> {
    const texts = await passages.read(record);
    if (!texts) return readAgain(record);
    put({ ...record, words: await numbersOfAll([record.name, ...texts], records.words) });
  }
  /** In the next pass, as if the document had changed. */
  function readAgain(record: IndexFileRecord): void {
    if (record.size >= 0) put({ ...record, size: -1 });
  }

  function changed(delayMs = SAVE_MS): void {
    isDirty = true;
    if (saveTimer || isDisposed) return;
    const bytes = loaded ? loaded.chunks * (loaded.dim + WORDS_BYTES) : 0;
    saveTimer = setTimeout(() => void save(), Math.max(delayMs, bytes / BYTES_PER_MS)).unref();
  }

  async function save(): Promise<void> {
    clearTimeout(saveTimer);
    saveTimer = undefined;
    saving = saving.then(write);
    await saving;
  }

  async function write(): Promise<void> {
    if (!isDirty || !loaded || isDisposed) return;
    isDirty = false;
    isSaving = true;
    try {
      await mkdir(folder, { recursive: true });
      await saveIndex(folder, loaded, () => !isDisposed);
    } catch (error) {
      console.error('[doc-index] not saved:', codeOf(error) || error);
      changed(RETRY_MS);
    }
    isSaving = false;
  }

  function rest(): void {
    clearTimeout(restTimer);
    if (isDisposed) return;
    restTimer = setTimeout(() => {
      if (isDirty || isSaving || isBusy()) return rest();
      summary = loaded?.summary();
      loaded = loading = undefined;
    }, REST_MS).unref();
  }

  function put(record: IndexFileRecord): void {
    const before = loaded?.set(record);
    if (before?.n && !record.n) passages.remove(record.id);
    changed();
  }

  /** The records, which stay in memory for a while from now on. */
  function read(): Promise<IndexRecords> {
    rest();
    loading ??= load();
    return loading;
  }
  /** The records, once all of them have the words that a search needs. */
  async function records(): Promise<IndexRecords> {
    const records = await read();
    await renewing;
    return records;
  }

  return {
    passages,
    records,
    /** How many documents of an older version can be searched already, as long as some can't. */
    renewed: () => renewed,
    /** Nothing before `loadSummary` or the first use. */
    summary: (): IndexSummary => loaded?.summary() ?? summary ?? new IndexRecords().summary(),
    async loadSummary(): Promise<void> {
      if (!loaded && !summary) await read();
    },
    /** To be called after the texts of its passages were written. */
    put,
    readAgain,
    /** For a document that only lies elsewhere now. False when it has to be read again. */
    async move(before: IndexFileRecord, { id, path, rootId }: IndexedFile): Promise<boolean> {
      const texts = await passages.read(before);
      if (!texts) return false;
      try {
        await passages.write({ id, at: before.at }, texts);
      } catch {
        return false; // reading it again tells what is wrong with the disk
      }
      put({ ...before, id, path, rootId });
      return true;
    },
    /** Nothing happens to documents that aren't known, or while nothing is in memory. */
    drop(ids: Iterable<string>): void {
      for (const id of ids) {
        const before = loaded?.delete(id);
        if (before?.n) passages.remove(id);
        if (before) changed();
      }
    },
    save,
    /** Deletes everything from the disk. */
    async clear(): Promise<void> {
      clearTimeout(saveTimer);
      saveTimer = undefined;
      isDirty = false;
      await saving;
      await loading;
      await renewing;
      loaded = new IndexRecords();
      loading = Promise.resolve(loaded);
      await rm(folder, { recursive: true, force: true, maxRetries: 10 });
    },
    dispose(): void {
      clearTimeout(saveTimer);
      clearTimeout(restTimer);
      isDisposed = true;
      if (!(isDirty || isSaving) || !loaded || !existsSync(folder)) return;
      try {
        saveIndexSync(folder, loaded);
      } catch (error) {
        console.error('[doc-index] not saved:', error); // the documents are read again
      }
    },
  };
}
export type IndexStore = ReturnType<typeof createIndexStore>;
