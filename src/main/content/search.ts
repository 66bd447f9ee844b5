/** Finds the passages that answer a question: by meaning and by words, or by words alone. */
import { setImmediate as yieldLoop } from 'node:timers/promises';
import type { DocSearchHit, DocSearchResult } from '../../shared/bridge/content.ts';
import { DEFAULT_LIMITS, type DocEmbedder, type NoEmbedder } from './deps.ts';
import { foldText } from './fold.ts';
import type { Passages } from './passages.ts';
import type { IndexFileRecord, IndexRecords } from './records.ts';
import { makeSnippet, queryTokens } from './snippet.ts';

const MAX_QUERY = 500;
const DEFAULT_HITS = 20;
const MAX_HITS = 50;
const HITS_PER_FILE = 3;
const MIN_CANDIDATES = 40;
/** How much further than the best a passage may be without any of the words; each model has its own scale. */
const COS_BAND = 0.1;
const WORDS_WEIGHT = 0.25;
const MAX_WORDS = 1.5;
const PHRASE_BONUS = 0.5;
const MIN_PHRASE = 4;
const EMBED_MS = 30_000;
const KEYWORD_MS = 1500;
/** For so long at most the event loop waits. */
const WORK_MS = 8;

interface Candidate {
  record: IndexFileRecord;
  index: number;
  cos: number;
}

interface Found extends Candidate, Pick<DocSearchHit, 'score' | 'lex'> {
  text: string;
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
  { k, withText }: { k: unknown; withText: boolean },
): Promise<DocSearchResult> {
  const query = given.trim().slice(0, MAX_QUERY).normalize();
  if (!query) return { ok: true, mode: 'keyword', results: [], indexedFiles: 0 };
  const count = Math.max(1, Math.min(MAX_HITS, Math.floor(Number(k)) || DEFAULT_HITS));
  const pool = records.all().filter(({ status, n, rootId }) => status === 'ok' && n > 0 && roots.has(rootId));
  const tokens = queryTokens(query);
  const wordsIn = wordScore(tokens, foldText(query.replace(/\s+/g, ' ')));

  let found: Found[] = [];
  const vector = pool.length ? await vectorOf(query, embedder, records) : null;
  if (vector) {
    const candidates = await nearest(pool, vector, Math.max(4 * count, MIN_CANDIDATES));
    for (const { record, index, cos } of candidates) {
      const text = (await passages.read(record))?.at(index);
      if (text === undefined) continue;
      const lex = wordsIn(text);
      if (lex === 0 && cos < candidates[0]!.cos - COS_BAND) continue;
      found.push({ record, index, text, cos, lex, score: cos + WORDS_WEIGHT * Math.min(lex, MAX_WORDS) });
    }
    found = bestOf(found, count);
  } else if (tokens.length) {
    const enough = (tokens.length >= 3 ? 2 / 3 : 1) - 1e-9;
    const end = performance.now() + KEYWORD_MS;
    // A large index isn't read to its end.
    for (const record of pool.sort((a, b) => b.mtimeMs - a.mtimeMs)) {
      if (performance.now() > end) break;
      const texts = await passages.read(record);
      const hits: Found[] = [];
      for (let index = 0; texts && index < record.n; index++) {
        const text = texts.at(index);
        const lex = wordsIn(text);
        if (lex >= enough) hits.push({ record, index, text, cos: 0, lex, score: lex });
      }
      if (hits.length) found = bestOf([...found, ...hits], count);
    }
  }
  const results = found.map(hit => toHit(hit, tokens, withText));
  return { ok: true, mode: vector ? 'semantic' : 'keyword', results, indexedFiles: pool.length };
}

function toHit(
  { record, index, text, score, cos, lex }: Found,
  tokens: string[],
  withText: boolean,
): DocSearchHit {
  const { id, path, name, ext, rootId, locs } = record;
  return {
    fileId: id,
    path,
    name,
    ext,
    rootId,
    loc: locs[index]!,
    ...makeSnippet(text, tokens),
    score,
    cos,
    lex,
    ...(withText && { text: text.slice(0, DEFAULT_LIMITS.chunkMax) }),
  };
}

/** The share of the words that a passage holds, and more when it holds the whole phrase. */
const wordScore = (tokens: string[], phrase: string) => (text: string) => {
  if (!tokens.length) return 0;
  const folded = foldText(text.replace(/\s+/g, ' '));
  const found = tokens.filter(token => folded.includes(token)).length;
  const hasPhrase = phrase.length >= MIN_PHRASE && folded.includes(phrase);
  return found / tokens.length + (hasPhrase ? PHRASE_BONUS : 0);
};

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

/** The passages nearest to the question, the best first. */
async function nearest(pool: IndexFileRecord[], vector: Float32Array, count: number): Promise<Candidate[]> {
  const best: Candidate[] = [];
  const length = Math.hypot(...vector) || 1;
  let since = performance.now();
  for (const record of pool) {
    compare(record, vector, length, best, count);
    if (performance.now() - since < WORK_MS) continue;
    await yieldLoop();
    since = performance.now();
  }
  return best;
}

/** Puts the passages of a document in their places among the best. */
function compare(
  record: IndexFileRecord,
  vector: Float32Array,
  length: number,
  best: Candidate[],
  count: number,
): void {
  const { n, vectors, scales, norms } = record;
  for (let index = 0; index < n; index++) {
    const cos = (dot(vector, vectors, index * vector.length) * scales[index]!) / (length * norms[index]!);
    if (best.length === count && cos <= best.at(-1)!.cos) continue;
    const place = best.findIndex(other => other.cos < cos);
    best.splice(place < 0 ? best.length : place, 0, { record, index, cos });
    if (best.length > count) best.pop();
  }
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

/** In the order of their scores, and not all of one document. */
function bestOf(found: Found[], count: number): Found[] {
  const perFile = new Map<string, number>();
  const kept: Found[] = [];
  for (const hit of found.sort((a, b) => b.score - a.score)) {
    const ofFile = perFile.get(hit.record.id) ?? 0;
    if (ofFile === HITS_PER_FILE) continue;
    perFile.set(hit.record.id, ofFile + 1);
    if (kept.push(hit) === count) break;
  }
  return kept;
}
