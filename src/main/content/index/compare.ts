import { lstat } from 'node:fs/promises';
import { takeRests } from '../../../shared/rests.ts';
import { HOUR_MS } from '../../../shared/units.ts';
import { isGone } from '../../disk/errors.ts';
import type { IndexedFile, IndexLimits } from '../deps.ts';
import type { IndexFileRecord, IndexRecords } from '../store/records.ts';
import type { IndexStore } from '../store/store.ts';
import { isOnlyInCloud } from './cloud-file.ts';
import type { Pass } from './index-document.ts';

/** Reasons that may be gone the next time, though the document is the same. */
const PASSING: readonly unknown[] = ['read', 'write', 'denied'];
/**
 * The same, but to try takes its time: a document may take minutes in vain, and a cloud drive may hold thousands that
 * aren't here.
 */
const SLOW: readonly unknown[] = ['failed', 'timeout', 'cloud'];
const SLOW_REST_MS = HOUR_MS;
/** What a later look may find better, though nobody tells of it. */
export const isPassing = ({ reason }: IndexFileRecord): boolean =>
  PASSING.includes(reason) || SLOW.includes(reason);

/** Brings the index in line with the library's list, and finds the documents that have to be read. */
export function createComparison(deps: {
  store: IndexStore;
  /** Whether the folder of a root can be reached now. */
  isThere: (rootId: string) => Promise<boolean>;
  limits: Pick<IndexLimits, 'maxTotalChunks'>;
}) {
  const { store, isThere } = deps;
  /** When slow ones were tried again. */
  const tried = new Map<string, number>();

  async function isWorthATry({ id, reason, at }: IndexFileRecord, path: string): Promise<boolean> {
    if (PASSING.includes(reason)) return true;
    const now = Date.now();
    if (Math.abs(now - (tried.get(id) ?? at)) < SLOW_REST_MS) return false;
    tried.set(id, now);
    return reason !== 'cloud' || !(await isOnlyInCloud(path).catch(() => true));
  }

  /** Of those that the library no longer lists. Everything of a drive that has gone for a while is kept. */
  async function findGone(records: IndexRecords, listed: ReadonlySet<string>, roots: ReadonlySet<string>) {
    const missing = records.all().filter(({ id }) => !listed.has(id));
    const gone = missing.filter(({ rootId }) => !roots.has(rootId));
    for (const rootId of roots) {
      const here = missing.filter(record => record.rootId === rootId);
      if (!here.length || !(await isThere(rootId))) continue;
      const notFound: IndexFileRecord[] = [];
      for (const record of here)
        if (await lstat(record.path).then(() => false, isGone)) notFound.push(record);
      // A drive that went meanwhile has taken the files that were just looked for.
      if (await isThere(rootId)) gone.push(...notFound);
    }
    return gone;
  }

  /** Answers the documents to be read: what is new first, then what may go better now. */
  return async function compare(files: Iterable<IndexedFile>, { records, roots, signal }: Pass) {
    const listed = new Set<string>();
    const pending: IndexedFile[] = [];
    const again: IndexedFile[] = [];
    const withoutRoom: IndexedFile[] = [];
    const rest = takeRests();
    for (const file of files) {
      if (rest.isDue()) await rest();
      signal.throwIfAborted();
      const known = records.get(file.id);
      if (!roots.has(file.rootId)) {
        if (known) store.drop([file.id]);
        continue;
      }
      listed.add(file.id);
      if (known?.size !== file.size || known.mtimeMs !== file.mtimeMs) pending.push(file);
      else if (isPassing(known)) {
        if (await isWorthATry(known, file.path)) again.push(file);
      } else if (known.reason === 'limit') withoutRoom.push(file);
      // The document's folder, which lay in another root, has become a root itself.
      else if (known.rootId !== file.rootId) store.put({ ...known, rootId: file.rootId });
    }

    const gone = await findGone(records, listed, roots);
    signal.throwIfAborted();
    const moved = new Map(gone.filter(({ n }) => n).map(record => [likenessOf(record), record]));
    const unread: IndexedFile[] = [];
    for (const file of pending) {
      const before = records.get(file.id) ? undefined : moved.get(likenessOf(file));
      if (!before || !(await store.move(before, file))) unread.push(file);
      signal.throwIfAborted();
    }
    store.drop(gone.map(({ id }) => id));
    const room = Math.max(0, deps.limits.maxTotalChunks - records.chunks);
    return [...newestFirst(unread), ...again, ...newestFirst(withoutRoom).slice(0, room)];
  };
}

const newestFirst = (files: IndexedFile[]) => files.sort((a, b) => b.mtimeMs - a.mtimeMs);

/** Equal for a document that only lies elsewhere now, as after its folder was renamed. */
const likenessOf = ({ name, size, mtimeMs }: Pick<IndexedFile, 'name' | 'size' | 'mtimeMs'>): string =>
  `${size}/${mtimeMs}/${name}`;
