import { basename, dirname, resolve } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { FmFile, FmSource } from '../../../shared/bridge/library.ts';
import { formatOf } from '../../../shared/file-formats.ts';
import { addTo } from '../../../shared/maps.ts';
import { logged } from '../answer.ts';
import type { FmDeps } from '../deps.ts';
import { entryOf, extOf, fileId, norm } from '../paths.ts';
import type { FileStats } from './walk.ts';

/** What can't be told from the rest of a document's record. */
export type Listed = Pick<FmFile, 'id' | 'dir' | 'name' | 'rootId' | 'size' | 'mtimeMs'>;

export const toListed = (path: string, rootId: string, { size, mtimeMs }: FileStats): Listed => ({
  id: fileId(path),
  dir: dirname(path),
  name: basename(path),
  rootId,
  size,
  mtimeMs,
});
/** Builds a document's record, with the chat that it came from or went to. */
export type ToFile = (real: string, rootId: string, stats: FileStats) => FmFile;

/** Makes the library's records. The chats that files belong to are read from the log now and then, not for each file. */
export function createRecords(sources: FmDeps['sources']) {
  let origins: Map<string, FmSource> | undefined;
  /** Of sent copies, as `origins` by their paths. */
  let originals = new Map<string, string>();

  function complete({ id, dir, name, rootId, size, mtimeMs }: Listed): FmFile {
    const path = entryOf(dir, name);
    const ext = extOf(name);
    const cat = formatOf(ext)!.category;
    // One plain literal: put together from parts, 50,000 records take ten times as long.
    const file: FmFile = { id, path, name, ext, size, mtimeMs, cat, rootId, dir };
    if (!origins) reloadOrigins();
    const source = origins!.get(norm(path));
    if (source) file.source = source;
    return file;
  }
  const toFile: ToFile = (path, rootId, stats) => complete(toListed(path, rootId, stats));

  /** Answers the paths, as `norm` has them, of all files that now belong to another message, or to none. */
  function reloadOrigins(): string[] {
    const before = origins ?? new Map<string, FmSource>();
    const messages = new Map<string, FmSource[]>();
    originals = new Map();
    try {
      for (const { path, original, ...source } of sources()) {
        if (typeof path !== 'string' || !path) continue;
        const key = norm(resolve(path));
        if (original) originals.set(key, original);
        addTo(messages, key, source);
      }
    } catch (error) {
      logged(error); // the documents are there without them
    }
    const now = new Map([...messages].map(([path, all]) => [path, sourceOf(all)]));
    origins = now;
    const paths = new Set([...before.keys(), ...now.keys()]);
    return [...paths].filter(path => !isDeepStrictEqual(before.get(path), now.get(path)));
  }

  return {
    complete,
    toFile,
    reloadOrigins,
    /** Where the document lay that a sent copy was made from, be it by way of other copies. */
    originalOf(copy: string): string | undefined {
      if (!origins) reloadOrigins();
      const passed = new Set<string>();
      let path = copy;
      for (let next: string | undefined = copy; next; next = originals.get(norm(next))) {
        if (passed.has(norm(next))) return; // each was made from the other, which had been deleted in between
        passed.add(norm(next));
        path = next;
      }
      return path === copy ? undefined : path;
    },
  };
}
export type Records = ReturnType<typeof createRecords>;

/** What is told of a file that all these messages hold: where it is from, and to whom it went. */
function sourceOf(messages: readonly FmSource[]): FmSource {
  const source = messages.reduce((known, other) => (isNearer(other, known) ? other : known));
  const sent = messages.filter(({ direction, isRecalled }) => direction === 'out' && !isRecalled);
  const chats = new Map(sent.map(({ chatId, chatName, msgId }) => [chatId, { chatId, chatName, msgId }]));
  if (source.direction === 'out') chats.delete(source.chatId);
  return chats.size ? { ...source, others: [...chats.values()] } : source;
}

/** A received file stays its sender's when it's passed on; else the newest message counts that wasn't taken back. */
function isNearer(a: FmSource, b: FmSource): boolean {
  if (a.isRecalled !== b.isRecalled) return !a.isRecalled;
  return a.direction === b.direction ? a.ts > b.ts : a.direction === 'in';
}
