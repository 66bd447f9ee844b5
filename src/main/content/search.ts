/** Finds the passages that answer a question: by meaning and by words, or by words alone. */
import { setImmediate as yieldLoop } from 'node:timers/promises';
import type { DocSearchHit, DocSearchResult } from '../../shared/bridge/content.ts';
import { columnsOf } from './columns.ts';
import { DEFAULT_LIMITS, type DocEmbedder, type NoEmbedder } from './deps.ts';
import type { Passages, StoredTexts } from './passages.ts';
import type { IndexFileRecord, IndexRecords } from './records.ts';
import { makeSnippet } from './snippet.ts';
import { subjectTokens } from './terms.ts';
import { findWords, type WordHits } from './words.ts';

const MAX_QUERY = 500;
const DEFAULT_HITS = 20;
const MAX_HITS = 50;
const HITS_PER_FILE = 3;
/** Of a document that the question names, whose answer may share no word with it. */
const HITS_OF_NAMED = 6;
/** How much further than the best a passage may be without any of the words; each model has its own scale. */
const COS_BAND = 0.1;
const WORDS_WEIGHT = 0.5;
const EMBED_MS = 30_000;
/** For so long at most the event loop waits. */
const WORK_MS = 8;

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
  }: {
    records: IndexRecords;
    passages: Passages;
    embedder: DocEmbedder | NoEmbedder;
    /** Those that may be searched. */
    roots: ReadonlySet<string>;
  },
  given: string,
  { k, withText, isWanted = () => true }: { k: unknown; withText: boolean; isWanted?: () => boolean },
): Promise<DocSearchResult> {
  const query = given.trim().slice(0, MAX_QUERY).normalize();
  if (!query) return { ok: true, mode: 'keyword', results: [], indexedFiles: 0 };
  const count = Math.max(1, Math.min(MAX_HITS, Math.floor(Number(k)) || DEFAULT_HITS));
  const pool = records.all().filter(({ status, n, rootId }) => status === 'ok' && n > 0 && roots.has(rootId));
  pool.sort((a, b) => b.mtimeMs - a.mtimeMs);
  const [vector, words] = await Promise.all([
    pool.length ? vectorOf(query, embedder, records) : null,
    findWords(query, pool, passages, isWanted),
  ]);
  const meaning = vector && (await compare(pool, vector));
  const found = rank(pool, words, meaning, { count, isForAnswer: withText });

  const tokens = subjectTokens(query);
  const results: DocSearchHit[] = [];
  for (const hit of found) {
    const texts = await passages.read(hit.record);
    if (texts) results.push(toHit(hit, texts, tokens, withText));
  }
  return {
    ok: true,
    mode: vector ? 'semantic' : 'keyword',
    results,
    indexedFiles: pool.length,
    ...(words.isCut && { isCut: true }),
  };
}

/** The best passages, but not all of one document. */
function rank(
  pool: IndexFileRecord[],
  words: WordHits,
  meaning: { cosines: Map<IndexFileRecord, Float32Array>; best: number } | null,
  { count, isForAnswer }: { count: number; isForAnswer: boolean },
): Found[] {
  const found: Found[] = [];
  for (const record of pool) {
    if (words.isOther(record)) continue;
    const isNamed = isForAnswer && words.isNamed(record);
    const own: Found[] = [];
    const cosines = meaning?.cosines.get(record);
    for (let index = 0; index < record.n; index++) {
      const { lex, isMeant } = words.scoreOf(record, index);
      const cos = cosines?.[index] ?? 0;
      const fits = meaning ? lex > 0 || cos >= meaning.best - COS_BAND : isMeant;
      if (!fits && !isNamed) continue;
      const score = meaning ? cos + WORDS_WEIGHT * lex : lex;
      const hit = { record, index, cos, lex, score, ...(isNamed && { isNamed }) };
      keepBest(own, hit, isNamed ? HITS_OF_NAMED : HITS_PER_FILE);
    }
    for (const hit of own) keepBest(found, hit, count);
  }
  return found;
}

/** Puts a hit in its place among the best, after others that are as good. */
function keepBest(best: Found[], hit: Found, count: number): void {
  if (best.length === count && hit.score <= best.at(-1)!.score) return;
  const place = best.findIndex(other => other.score < hit.score);
  best.splice(place < 0 ? best.length : place, 0, hit);
  if (best.length > count) best.pop();
}

function toHit(
  { record, index, ...found }: Found,
  texts: StoredTexts,
  tokens: string[],
  withText: boolean,
): DocSearchHit {
  const text = texts.at(index);
  const { id, path, name, ext, rootId, locs } = record;
  return {
    fileId: id,
    path,
    name,
    ext,
    rootId,
    loc: locs[index]!,
    ...makeSnippet(text, tokens),
    ...found,
    ...(withText && {
      text: text.slice(0, DEFAULT_LIMITS.chunkMax),
      columns: columnsOf(record, texts, index),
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
  const answer = await embedder.embed([query], { timeoutMs: EMBED_MS }).catch(() => null);
  const vector = answer?.ok ? answer.vectors[0] : undefined;
  return vector?.length === dim ? Float32Array.from(vector) : null;
}

/** How near each passage is to the question. */
async function compare(pool: IndexFileRecord[], vector: Float32Array) {
  const cosines = new Map<IndexFileRecord, Float32Array>();
  const length = Math.hypot(...vector) || 1;
  let best = -1;
  let since = performance.now();
  for (const record of pool) {
    const { n, vectors, scales, norms } = record;
    const own = new Float32Array(n);
    for (let index = 0; index < n; index++) {
      const product = dot(vector, vectors, index * vector.length);
      own[index] = (product * scales[index]!) / (length * norms[index]!);
      best = Math.max(best, own[index]!);
    }
    cosines.set(record, own);
    if (performance.now() - since < WORK_MS) continue;
    await yieldLoop();
    since = performance.now();
  }
  return { cosines, best };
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
