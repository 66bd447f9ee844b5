/** Finds the passages that answer a question: by meaning and by words, or by words alone. */
import type { DocSearchHit, DocSearchResult } from '../../../shared/bridge/content.ts';
import { categoryOf } from '../../../shared/file-formats.ts';
import { withWholeAm } from '../../../shared/fold.ts';
import { inBackground } from '../../../shared/rests.ts';
import { unlessLate } from '../../patience.ts';
import { DEFAULT_LIMITS, type DocEmbedder, type NoEmbedder } from '../deps.ts';
import type { Passages } from '../store/passages.ts';
import type { IndexFileRecord, IndexRecords } from '../store/records.ts';
import { headOf } from './head.ts';
import { type Held, Ranking } from './ranking.ts';
import { makeSnippet } from './snippet.ts';

const MAX_QUERY = 500;
const DEFAULT_HITS = 20;
const MAX_HITS = 50;
const HITS_PER_FILE = 3;
/** How much further than the best a passage may be without any of the words; each model has its own scale. */
const COS_BAND = 0.1;
/** With so many words a document tells what it is: its title, its number, whose it is. */
const HEAD_WORDS = 40;
/** As if each passage said them so often, or the one that repeats them would be the best of every contract. */
const HEAD_WEIGHT = 4;
/** Models mostly tell apart less than words do. */
const WORDS_WEIGHT = 2;
const EMBED_MS = 30_000;
/** Nobody waits longer for a server that hangs, or a model that is loading: then words alone find what they can. */
const PATIENCE_MS = 3_000;

interface Found extends Pick<DocSearchHit, 'score' | 'cos' | 'lex' | 'isNamed'> {
  record: IndexFileRecord;
  index: number;
}

export async function searchPassages(
  {
    records,
    passages,
    embedder,
    roots,
    onLost,
  }: {
    records: IndexRecords;
    passages: Passages;
    embedder: DocEmbedder | NoEmbedder;
    /** Those that may be searched. */
    roots: ReadonlySet<string>;
    /** Hears of a document whose texts are gone, as after a power cut. */
    onLost: (record: IndexFileRecord) => void;
  },
  given: string,
  { k, withText }: { k: unknown; withText: boolean },
): Promise<DocSearchResult> {
  const query = withWholeAm(given.trim().slice(0, MAX_QUERY).normalize());
  if (!query) return { ok: true, mode: 'keyword', results: [], indexedFiles: 0 };
  const count = Math.max(1, Math.min(MAX_HITS, Math.floor(Number(k)) || DEFAULT_HITS));
  const pool = records.all().filter(({ status, n, rootId }) => status === 'ok' && n > 0 && roots.has(rootId));
  pool.sort((a, b) => b.mtimeMs - a.mtimeMs);
  const vector = pool.length ? await vectorOf(query, embedder, records) : null;
  // Who searches while typing hasn't come to the last word's end.
  const ranking = new Ranking(query, withText ? [] : records.words);
  const found = await findBest(pool, ranking, vector, count);

  const documents = new Set(found.map(({ record }) => record));
  const read = Array.from(documents, async record => [record, await passages.read(record)] as const);
  const textsOf = new Map(await Promise.all(read));
  // What was read anew meanwhile isn't lost.
  for (const [record, texts] of textsOf) if (!texts && records.get(record.id) === record) onLost(record);
  const results = new Map<string, DocSearchHit>();
  for (const hit of found) {
    const texts = textsOf.get(hit.record);
    // Many offices have a document several times, and an answer needs it once.
    const key = withText ? texts?.[hit.index] : `${results.size}`;
    if (!texts || !key || results.has(key)) continue;
    results.set(key, toHit(hit, texts, query, withText));
    if (results.size === count) break;
  }
  return {
    ok: true,
    mode: vector ? 'semantic' : 'keyword',
    results: [...results.values()],
    indexedFiles: pool.length,
  };
}

/** The best passages, but not all of one document. */
async function findBest(
  pool: IndexFileRecord[],
  ranking: Ranking,
  vector: Float32Array | null,
  count: number,
): Promise<Found[]> {
  const documents: { record: IndexFileRecord; texts: Held[]; cosines: Float32Array }[] = [];
  let nearest = 0;
  function* read() {
    for (const record of pool) {
      const cosines = vector ? cosinesOf(record, vector) : new Float32Array(record.n);
      for (const cos of cosines) nearest = Math.max(nearest, cos);
      documents.push({ record, texts: readPassages(record, ranking), cosines });
      yield;
    }
  }
  await inBackground(read());

  const found: Found[] = [];
  const isNamed = ranking.asksForCode || undefined;
  function* rank() {
    for (const { record, texts, cosines } of documents) {
      if (!texts.some(ranking.hasCode)) continue;
      const own: Found[] = [];
      for (const [index, text] of texts.entries()) {
        const [cos, lex] = [cosines[index]!, ranking.score(text)];
        if (lex || isNamed || (vector && cos >= nearest - COS_BAND))
          own.push({ record, index, cos, lex, score: cos + WORDS_WEIGHT * lex, isNamed });
      }
      found.push(...bestOf(own, HITS_PER_FILE));
      yield;
    }
  }
  await inBackground(rank());
  return bestOf(found, count);
}

/** What each passage has of the question, and with it the document's name and head. A table begins with any of its rows. */
function readPassages({ name, words, n }: IndexFileRecord, ranking: Ranking): Held[] {
  const title = ranking.read(words);
  let { end } = title;
  const isTable = categoryOf(name) === 'sheet';
  const head = isTable ? title : ranking.read(words.subarray(end, end + HEAD_WORDS), 0, title);
  head.counts = head.counts.map(count => count && HEAD_WEIGHT);
  let longest = 0;
  return Array.from({ length: n }, () => {
    const text = ranking.read(words, end, head);
    // What is left for the last one is no better for being short.
    longest = Math.max(longest, text.length);
    text.length = longest;
    ranking.add(text);
    end = text.end;
    return text;
  });
}

const bestOf = (hits: Found[], count: number): Found[] =>
  hits.sort((a, b) => b.score - a.score).slice(0, count);

function toHit(
  { record, index, ...found }: Found,
  texts: string[],
  query: string,
  withText: boolean,
): DocSearchHit {
  const text = texts[index]!;
  const { id, path, name, ext, rootId, locs } = record;
  return {
    fileId: id,
    path,
    name,
    ext,
    rootId,
    loc: locs[index]!,
    ...makeSnippet(text, query),
    ...found,
    ...(withText && {
      text: text.slice(0, DEFAULT_LIMITS.chunkMax),
      head: headOf(record, texts, index),
    }),
  };
}

/** Null when the question can't be compared with what is stored. */
async function vectorOf(
  query: string,
  embedder: DocEmbedder | NoEmbedder,
  { embKey, dim }: IndexRecords,
): Promise<Float32Array | null> {
  if ('error' in embedder || embedder.key !== embKey || !dim) return null;
  const asked = embedder.embed([query], { timeoutMs: EMBED_MS }).catch(() => null);
  const answer = await unlessLate(asked, PATIENCE_MS, null);
  const vector = answer?.ok ? answer.vectors[0] : undefined;
  return vector?.length === dim ? Float32Array.from(vector) : null;
}

/** How near each passage is to the question. */
function cosinesOf({ n, vectors, scales, norms }: IndexFileRecord, vector: Float32Array): Float32Array {
  const length = Math.hypot(...vector) || 1;
  return Float32Array.from({ length: n }, (_, index) => {
    const product = dot(vector, vectors, index * vector.length);
    return (product * scales[index]!) / (length * norms[index]!);
  });
}

/** Four sums, since a processor adds to several at a time. */
function dot(vector: Float32Array, bytes: Int8Array, offset: number): number {
  let a = 0;
  let b = 0;
  let c = 0;
  let d = 0;
  let i = 0;
  for (const whole = vector.length & ~3; i < whole; i += 4) {
    a += vector[i]! * bytes[offset + i]!;
    b += vector[i + 1]! * bytes[offset + i + 1]!;
    c += vector[i + 2]! * bytes[offset + i + 2]!;
    d += vector[i + 3]! * bytes[offset + i + 3]!;
  }
  for (; i < vector.length; i++) a += vector[i]! * bytes[offset + i]!;
  return a + b + c + d;
}
