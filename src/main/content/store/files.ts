/**
 * The index on the disk: "index.json" with a record for each document, "vectors.bin" with the vectors of all their passages
 * in the same order, and "words.bin" with their words. All carry the number of the save that wrote them: only such vectors
 * are read, while the words can be made anew.
 */
import { randomBytes } from 'node:crypto';
import { rmSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { DocLoc } from '../../../shared/assistant.ts';
import { type Fields, fields } from '../../../shared/fields.ts';
import { takeRests } from '../../../shared/rests.ts';
import { JsonReader } from '../../disk/json-reader.ts';
import {
  renameRetry,
  renameRetrySync,
  retryHeld,
  writeWhole,
  writeWholeSync,
} from '../../disk/replace-file.ts';
import { DEFAULT_LIMITS } from '../deps.ts';
import { WORDS_VERSION } from '../search/words.ts';
import { type FileStatus, type IndexFileRecord, IndexRecords, NO_PASSAGES } from './records.ts';

const INDEX_VERSION = 1;
/** "TVDX" and "TVWX" */
const VEC_MAGIC = 0x58445654;
const WORDS_MAGIC = 0x58575654;
const HEADER = 16;
const ID_RE = /^[0-9a-f]{16}$/;
const STATUSES: readonly unknown[] = ['ok', 'empty', 'skip', 'error'] satisfies FileStatus[];
const LOC_KINDS: readonly unknown[] = ['page', 'sheet', 'slide'] satisfies DocLoc['k'][];
const MAX_LOC_NAME = 80;
/** Between two looks at the clock. */
const BYTES_AT_ONCE = 200_000;

/** A save in the background may still be writing when the program quits, which then takes other names. */
const NEW = '.tmp';
const LAST = '.last';

/** A place as it may stand in a file, or nothing. */
export function validLoc(value: unknown): DocLoc | null {
  const { k, n, n2, name } = fields(value);
  if (!LOC_KINDS.includes(k) || !(Number(n) >= 0) || !Number.isFinite(Number(n))) return null;
  return {
    k: k as DocLoc['k'],
    n: Number(n),
    ...(Number(n2) > Number(n) && Number.isFinite(Number(n2)) && { n2: Number(n2) }),
    ...(typeof name === 'string' && { name: name.slice(0, MAX_LOC_NAME) }),
  };
}

interface IndexJson {
  head: Fields;
  files: unknown[];
}

/** Empty when the files don't fit together or can't be read: then all documents are read again. */
export async function loadIndex(folder: string): Promise<IndexRecords> {
  const [vectors, words] = await Promise.all(
    ['vectors.bin', 'words.bin'].map(name => read(join(folder, name)).catch(() => Buffer.alloc(0))),
  );
  // One of the others is there when the program ended between the two renames of a save.
  for (const ending of ['', NEW, LAST]) {
    const index = await readIndexJson(join(folder, `index.json${ending}`)).catch(() => null);
    if (index && fits(index, vectors!)) return toRecords(index, vectors!, words!);
  }
  return new IndexRecords();
}

/** To make an index anew takes days, so a virus scanner gets nine seconds. */
const read = (path: string): Promise<Buffer> => retryHeld(() => readFile(path), 30);

async function readIndexJson(path: string): Promise<IndexJson> {
  const reader = new JsonReader(await read(path));
  const index: IndexJson = { head: {}, files: [] };
  const rest = takeRests();
  for (const key of reader.members())
    if (key !== 'files') index.head[key] = reader.value();
    else
      for (const { items } of reader.runs(BYTES_AT_ONCE)) {
        for (const item of items) index.files.push(item);
        if (rest.isDue()) await rest();
      }
  reader.end();
  return index;
}

const countOf = (value: unknown): number => (typeof value === 'number' ? value : 0);

const sumOf = ({ files }: IndexJson, field: 'n' | 'words'): number =>
  files.reduce((sum: number, file) => sum + countOf(fields(file)[field]), 0);

const isWhole = (file: Buffer, length: number, header: number[]): boolean =>
  file.length === HEADER + length && header.every((value, i) => file.readUInt32LE(4 * i) === value);

function fits(index: IndexJson, vectors: Buffer): boolean {
  const { version, gen, dim } = index.head;
  if (version !== INDEX_VERSION) return false;
  const need = countOf(dim) * sumOf(index, 'n');
  return !need || isWhole(vectors, need, [VEC_MAGIC, 1, countOf(gen) >>> 0, countOf(dim)]);
}

async function toRecords(index: IndexJson, vectors: Buffer, words: Buffer): Promise<IndexRecords> {
  const { head, files } = index;
  const records = new IndexRecords();
  if (typeof head.embKey === 'string') records.embKey = head.embKey;
  records.dim = countOf(head.dim);
  if (typeof head.words === 'string') for (const word of head.words.split(' ')) records.words.add(word);
  records.wordsVersion = words.length < HEADER ? 0 : words.readUInt32LE(4);
  const hasWords = isWhole(words, 2 * sumOf(index, 'words'), [
    WORDS_MAGIC,
    WORDS_VERSION,
    countOf(head.gen) >>> 0,
  ]);
  let [at, wordsAt] = [HEADER, HEADER];
  const rest = takeRests();
  for (const file of files) {
    const { n, words: count } = fields(file);
    const [end, wordsEnd] = [at + countOf(n) * records.dim, wordsAt + 2 * countOf(count)];
    const own = hasWords ? words.subarray(wordsAt, wordsEnd) : Buffer.alloc(0);
    const record = toRecord(fields(file), vectors.subarray(at, end), own);
    if (record) records.set(record);
    [at, wordsAt] = [end, wordsEnd]; // also behind those of a record that isn't taken
    if (rest.isDue()) await rest();
  }
  return records;
}

function toRecord(file: Fields, vectors: Buffer, words: Buffer): IndexFileRecord | null {
  const { id, path, rootId, name, ext, size, mtimeMs, status, reason, at, n, locs, scales, norms } = file;
  const texts = [id, path, rootId, name, ext];
  if (!texts.every(text => typeof text === 'string') || !ID_RE.test(id as string)) return null;
  if (!Number.isFinite(size) || !Number.isFinite(mtimeMs) || !STATUSES.includes(status)) return null;
  const count = countOf(n);
  if (!Number.isInteger(count) || count < 0 || count > DEFAULT_LIMITS.maxChunksPerFile) return null;
  const isList = (list: unknown): list is unknown[] => Array.isArray(list) && list.length === count;
  if (count && !(isList(locs) && isList(scales) && isList(norms))) return null;
  return {
    ...({ id, path, rootId, name, ext, size, mtimeMs, status } as IndexFileRecord),
    ...(typeof reason === 'string' && { reason }),
    at: countOf(at),
    ...(count
      ? {
          n: count,
          locs: (locs as unknown[]).map(validLoc),
          scales: (scales as unknown[]).map(Number),
          norms: (norms as unknown[]).map(Number),
          vectors: new Int8Array(vectors.buffer, vectors.byteOffset, vectors.length),
          words: new Uint16Array(new Uint8Array(words).buffer), // a copy, since two bytes must begin at an even place
        }
      : NO_PASSAGES),
  };
}

/** What each file holds, made piece by piece of the records as they are now. The index comes last. */
function imagesOf(folder: string, records: IndexRecords): { path: string; pieces: Generator<Buffer> }[] {
  const gen = randomBytes(4).readUInt32LE();
  const { embKey, dim } = records;
  const files = records.all();
  function* binary(of: 'vectors' | 'words', magic: number, version: number, dim: number): Generator<Buffer> {
    const header = Buffer.alloc(HEADER);
    for (const [i, value] of [magic, version, gen, dim].entries()) header.writeUInt32LE(value, 4 * i);
    yield header;
    for (const { n, [of]: numbers } of files)
      if (n) yield Buffer.from(numbers.buffer, numbers.byteOffset, numbers.byteLength);
  }
  function* index(): Generator<Buffer> {
    const words = [...records.words].join(' ');
    const head = JSON.stringify({ version: INDEX_VERSION, embKey, dim, gen, words });
    yield Buffer.from(`${head.slice(0, -1)},"files":[`);
    for (const [i, record] of files.entries()) yield Buffer.from((i ? ',' : '') + toJson(record));
    yield Buffer.from(']}');
  }
  return [
    { path: join(folder, 'vectors.bin'), pieces: binary('vectors', VEC_MAGIC, 1, dim) },
    { path: join(folder, 'words.bin'), pieces: binary('words', WORDS_MAGIC, WORDS_VERSION, 0) },
    { path: join(folder, 'index.json'), pieces: index() },
  ];
}

/** The id comes first, by which `JsonReader` knows where a record begins. */
const toJson = ({ vectors: _, words, ...record }: IndexFileRecord): string =>
  JSON.stringify({ ...record, words: words.length });

/**
 * Rejects when the disk doesn't take it; what was there before is still good then. Nothing is replaced when it is no
 * longer wanted once all is written.
 */
export async function saveIndex(
  folder: string,
  records: IndexRecords,
  isWanted: () => boolean,
): Promise<void> {
  const images = imagesOf(folder, records);
  try {
    for (const { path, pieces } of images) await writeWhole(path + NEW, pieces);
    if (!isWanted()) return removeNew(images, NEW);
  } catch (error) {
    removeNew(images, NEW);
    throw error;
  }
  for (const { path } of images) await renameRetry(path + NEW, path);
}

/** The same while the whole process waits. */
export function saveIndexSync(folder: string, records: IndexRecords): void {
  const images = imagesOf(folder, records);
  try {
    for (const { path, pieces } of images) writeWholeSync(path + LAST, pieces);
  } catch (error) {
    removeNew(images, LAST);
    throw error;
  }
  for (const { path } of images) renameRetrySync(path + LAST, path);
}

/** On a full disk they take the room that others need. */
function removeNew(images: { path: string }[], ending: string): void {
  for (const { path } of images) rmSync(path + ending, { force: true });
}
