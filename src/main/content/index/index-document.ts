import { isReadable } from '../../../shared/file-formats.ts';
import { isDiskFull } from '../../disk/room.ts';
import type { DocEmbedder, DocIndexDeps, IndexedFile, IndexLimits } from '../deps.ts';
import type { Extractor } from '../extract/extract-file.ts';
import type { ExtractError } from '../extract/result.ts';
import { numbersOfAll } from '../search/words.ts';
import { type FileStatus, type IndexRecords, NO_PASSAGES } from '../store/records.ts';
import type { IndexStore } from '../store/store.ts';
import { joinVectors, knownVectors, quantize } from '../store/vectors.ts';
import { isOnlyInCloud } from './cloud-file.ts';
import { embedAll, isAnswering } from './embed.ts';

/** One run over the documents. What it began ends with `signal`. */
export interface Pass {
  records: IndexRecords;
  /** Those that are indexed now. */
  roots: ReadonlySet<string>;
  signal: AbortSignal;
}
/** "away": the document's drive has gone. What follows ends the pass. */
export type Outcome = 'done' | 'away' | 'otherModel' | 'embedFail' | 'diskFull';

const STATUS_OF: Partial<Record<ExtractError, FileStatus>> = {
  empty: 'empty',
  unsupported: 'skip',
  tooBig: 'skip',
  denied: 'skip',
};

/** Brings what the index knows of one document up to date. */
export function createDocumentIndexer(deps: {
  library: Pick<DocIndexDeps['library'], 'locate'>;
  /** Whether the folder of a root can be reached now. */
  isThere: (rootId: string) => Promise<boolean>;
  extractor: Extractor;
  store: IndexStore;
  limits: IndexLimits;
}) {
  const { extractor, store, limits } = deps;
  const { maxTotalChunks, maxChunksPerFile, embedBatch } = limits;

  return async function indexDocument(
    file: IndexedFile,
    embedder: DocEmbedder,
    { records, roots, signal }: Pass,
  ): Promise<Outcome> {
    const { id, path, rootId, name, ext, size, mtimeMs } = file;
    const about = { id, path, rootId, name, ext, size, mtimeMs };
    const before = records.get(id);
    const record = (status: FileStatus, reason: string): Outcome => {
      // Some can never be read, and are tried again and again: that alone is nothing to save.
      const isNews = before?.reason !== reason || before.size !== size || before.mtimeMs !== mtimeMs;
      if (isNews) store.put({ ...about, status, reason, at: Date.now(), ...NO_PASSAGES });
      return 'done';
    };

    const found = await deps.library.locate(path);
    signal.throwIfAborted();
    if (!found || !roots.has(found.rootId))
      return (await deps.isThere(rootId)) ? record('skip', 'denied') : 'away';
    Object.assign(about, { path: found.path, rootId: found.rootId, ext: found.ext });
    if (!isReadable(found.ext)) return record('skip', 'unsupported');
    const room = maxTotalChunks - records.chunks + (before?.n ?? 0);
    if (room <= 0) return record('skip', 'limit');
    if (await isOnlyInCloud(found.path).catch(() => false)) return record('skip', 'cloud');

    const maxChunks = Math.min(maxChunksPerFile, room);
    const text = await extractor.readPassages(found.path, found.ext, maxChunks, signal);
    signal.throwIfAborted();
    if (!text.ok) return record(STATUS_OF[text.error] ?? 'error', text.error);
    const { chunks } = text;
    if (!chunks.length) return record('empty', 'empty');

    const texts = chunks.map(chunk => chunk.text);
    const vectors = await knownVectors(before, store.passages);
    const unknown = [...new Set(texts)].filter(text => !vectors.has(text));
    if (unknown.length) {
      // With the document's name, which a question often mentions.
      const named = unknown.map(text => `${name}\n${text}`);
      const made = await embedAll(named, embedder, { batch: embedBatch, signal });
      // One document must not keep all others waiting.
      if (!made) return (await isAnswering(embedder, signal)) ? record('error', 'failed') : 'embedFail';
      const dim = made[0]!.length;
      // A server may have got another model under the same name.
      if (records.dim && records.dim !== dim) return 'otherModel';
      records.dim = dim;
      for (const [i, text] of unknown.entries()) vectors.set(text, quantize(made[i]!));
    }
    const at = Date.now();
    try {
      await store.passages.write({ id, at }, texts);
    } catch (error) {
      return isDiskFull(error) ? 'diskFull' : record('error', 'write');
    }
    const n = chunks.length;
    store.put({
      ...about,
      status: 'ok',
      ...(text.truncated && { reason: 'truncated' }),
      at,
      n,
      locs: chunks.map(chunk => chunk.loc),
      words: await numbersOfAll([name, ...texts], records.words),
      ...joinVectors(texts.map(text => vectors.get(text)!)),
    });
    return 'done';
  };
}
