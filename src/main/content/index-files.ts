/**
 * The index on the disk: "index.json" with a record for each document, and "vectors.bin" with the vectors of all their
 * passages in the same order. Both carry the number of the save that wrote them, and only such a pair is read.
 */
import { randomBytes } from 'node:crypto';
import { rmSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as yieldLoop } from 'node:timers/promises';
import type { DocLoc } from '../../shared/assistant.ts';
import { type Fields, fields } from '../../shared/fields.ts';
import { runsOf } from '../../shared/runs.ts';
import { JsonReader } from '../disk/json-reader.ts';
import { renameRetry, renameRetrySync, retryHeld, writeWhole, writeWholeSync } from '../disk/replace-file.ts';
import { DEFAULT_LIMITS } from './deps.ts';
import { type FileStatus, type IndexFileRecord, IndexRecords, NO_PASSAGES } from './records.ts';

const INDEX_VERSION = 1;
/** "TVDX" */
const VEC_MAGIC = 0x58445654;
const HEADER = 16;
const ID_RE = /^[0-9a-f]{16}$/;
const STATUSES: readonly unknown[] = ['ok', 'empty', 'skip', 'error'] satisfies FileStatus[];
const LOC_KINDS: readonly unknown[] = ['page', 'sheet', 'slide'] satisfies DocLoc['k'][];
const MAX_LOC_NAME = 80;
/** Between two turns of the event loop. */
const BYTES_AT_ONCE = 200_000;
const RECORDS_AT_ONCE = 500;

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
  const vectors = await read(join(folder, 'vectors.bin')).catch(() => Buffer.alloc(0));
  // One of the others is there when the program ended between the two renames of a save.
  for (const ending of ['', NEW, LAST]) {
    const index = await readIndexJson(join(folder, `index.json${ending}`)).catch(() => null);
    if (index && fits(index, vectors)) return toRecords(index, vectors);
  }
  return new IndexRecords();
}

/** To make an index anew takes days, so a virus scanner gets nine seconds. */
const read = (path: string): Promise<Buffer> => retryHeld(() => readFile(path), 30);

async function readIndexJson(path: string): Promise<IndexJson> {
  const reader = new JsonReader(await read(path));
  const index: IndexJson = { head: {}, files: [] };
  for (const key of reader.members())
    if (key !== 'files') index.head[key] = reader.value();
    else
      for (const { items } of reader.runs(BYTES_AT_ONCE)) {
        for (const item of items) index.files.push(item);
        await yieldLoop();
      }
  reader.end();
  return index;
}

const countOf = (value: unknown): number => (typeof value === 'number' ? value : 0);

function fits({ head, files }: IndexJson, vectors: Buffer): boolean {
  if (head.version !== INDEX_VERSION) return false;
  const dim = countOf(head.dim);
  const need = dim * files.reduce((sum: number, file) => sum + countOf(fields(file).n), 0);
  if (!need) return true;
  if (vectors.length !== HEADER + need) return false;
  const expected = [VEC_MAGIC, 1, countOf(head.gen) >>> 0, dim];
  return expected.every((value, i) => vectors.readUInt32LE(4 * i) === value);
}

async function toRecords({ head, files }: IndexJson, vectors: Buffer): Promise<IndexRecords> {
  const records = new IndexRecords();
  if (typeof head.embKey === 'string') records.embKey = head.embKey;
  records.dim = countOf(head.dim);
  let at = HEADER;
  for (const run of runsOf(files, RECORDS_AT_ONCE)) {
    for (const file of run) {
      const length = countOf(fields(file).n) * records.dim;
      const record = toRecord(fields(file), vectors.subarray(at, at + length));
      if (record) records.set(record);
      at += length; // also those of a record that isn't taken
    }
    await yieldLoop();
  }
  return records;
}

function toRecord(file: Fields, vectors: Buffer): IndexFileRecord | null {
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
        }
      : NO_PASSAGES),
  };
}

/** What both files hold, made piece by piece of the records as they are now. */
function imagesOf(records: IndexRecords) {
  const gen = randomBytes(4).readUInt32LE();
  const { embKey, dim } = records;
  const files = records.all();
  function* vectors(): Generator<Buffer> {
    const header = Buffer.alloc(HEADER);
    for (const [i, value] of [VEC_MAGIC, 1, gen, dim].entries()) header.writeUInt32LE(value, 4 * i);
    yield header;
    for (const { n, vectors } of files)
      if (n) yield Buffer.from(vectors.buffer, vectors.byteOffset, vectors.length);
  }
  function* index(): Generator<Buffer> {
    const head = JSON.stringify({ version: INDEX_VERSION, embKey, dim, gen });
    yield Buffer.from(`${head.slice(0, -1)},"files":[`);
    for (const [i, record] of files.entries()) yield Buffer.from((i ? ',' : '') + toJson(record));
    yield Buffer.from(']}');
  }
  return { vectors: vectors(), index: index() };
}

/** The id comes first, by which `JsonReader` knows where a record begins. */
const toJson = ({ vectors: _, ...record }: IndexFileRecord): string => JSON.stringify(record);

/**
 * Rejects when the disk doesn't take it; what was there before is still good then. Nothing is replaced when it is no
 * longer wanted once all is written.
 */
export async function saveIndex(
  folder: string,
  records: IndexRecords,
  isWanted: () => boolean,
): Promise<void> {
  const images = imagesOf(records);
  const [vectors, index] = [join(folder, 'vectors.bin'), join(folder, 'index.json')];
  try {
    await writeWhole(vectors + NEW, images.vectors);
    await writeWhole(index + NEW, images.index);
    if (!isWanted()) return removeNew(folder, NEW);
  } catch (error) {
    removeNew(folder, NEW);
    throw error;
  }
  await renameRetry(vectors + NEW, vectors);
  await renameRetry(index + NEW, index);
}

/** The same while the whole process waits. */
export function saveIndexSync(folder: string, records: IndexRecords): void {
  const images = imagesOf(records);
  const [vectors, index] = [join(folder, 'vectors.bin'), join(folder, 'index.json')];
  try {
    writeWholeSync(vectors + LAST, images.vectors);
    writeWholeSync(index + LAST, images.index);
  } catch (error) {
    removeNew(folder, LAST);
    throw error;
  }
  renameRetrySync(vectors + LAST, vectors);
  renameRetrySync(index + LAST, index);
}

/** On a full disk they take the room that others need. */
function removeNew(folder: string, ending: string): void {
  for (const name of ['vectors.bin', 'index.json']) rmSync(join(folder, name + ending), { force: true });
}
