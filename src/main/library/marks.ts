/** What the user has noted of documents: lately opened ones, stars, tags and collections. Never stored in the documents. */
import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import {
  COLLECTED_AT_ONCE,
  type FmCollection,
  type FmMeta,
  type FmMove,
  type FmRecent,
  type FmRefusal,
  type FmResult,
  MARKED_AT_ONCE,
  MAX_TAG_LENGTH,
} from '../../shared/bridge/library.ts';
import { type Fields, fields, list } from '../../shared/fields.ts';
import { eachInSteps } from '../../shared/rests.ts';
import { answer, logged, Refusal } from './answer.ts';
import { createExistence } from './existence.ts';
import type { Gate } from './gate.ts';
import type { DocumentList } from './list/document-list.ts';
import { isInside, metaKey, norm, pathsAfter } from './paths.ts';
import { createStateFile } from './state-file.ts';

const MAX_RECENT = 40;
const MAX_STARS = 5_000;
const MAX_TAG_FILES = 5_000;
const MAX_TAGS_PER_FILE = 10;
const MAX_TAGS_GIVEN = 50;
const MAX_COLLECTIONS = 50;
const MAX_COLL_NAME = 60;
const MAX_COLL_PATHS = 5_000;
const MAX_STORED_TEXT = 1_023;

type MetaResult<T = unknown> = Promise<FmResult<T & { meta: FmMeta }>>;
type MarkedResult = MetaResult<{ refused?: FmRefusal }>;

export function createMarks(deps: { dataDir: string; check: Gate }) {
  const file = createStateFile(join(deps.dataDir, 'fm-state.json'));
  let isPruning = false;

  /** Saves what `work` makes of the marks, unless it throws. */
  async function mutate(work: (meta: FmMeta) => void): Promise<{ meta: FmMeta }> {
    let meta = readMeta({});
    await file.change(state => {
      meta = readMeta(state);
      work(meta);
      return withMeta(state, meta);
    });
    return { meta };
  }

  /** For marks that follow their documents: nobody waits for an answer. */
  const follow = (work: (state: Fields) => object | undefined): Promise<void> =>
    file.change(work).catch(logged);

  /**
   * Marks as many of the documents as may be marked, and saves once for all. `work` answers how many found room; what
   * the others were refused for stands beside the marks.
   */
  const markAll = (paths: unknown, work: (meta: FmMeta, keys: string[]) => number): MarkedResult =>
    answer(async () => {
      const given = [paths].flat();
      if (given.length > MARKED_AT_ONCE) throw new Refusal('tooBig');
      const checked = await Promise.allSettled(given.map(path => deps.check(path)));
      const allowed = checked.filter(result => result.status === 'fulfilled');
      const keys = unique(allowed.map(({ value }) => metaKey(value.real)));
      if (!keys.length) throw new Refusal('denied');
      let marked = 0;
      const changed = await mutate(meta => {
        marked = work(meta, keys);
        if (!marked) throw new Refusal('tooBig');
      });
      if (marked < keys.length) return { ...changed, refused: 'tooBig' };
      return allowed.length < checked.length ? { ...changed, refused: 'denied' } : changed;
    });

  async function dropMetaKeys(keys: Iterable<string>): Promise<void> {
    const gone = new Set(keys);
    if (!gone.size) return;
    const isLeft = (key: string) => !gone.has(key);
    await follow(state => {
      const meta = readMeta(state);
      const before = countOf(meta);
      meta.stars = meta.stars.filter(isLeft);
      meta.tags = Object.fromEntries(Object.entries(meta.tags).filter(([key]) => isLeft(key)));
      for (const collection of meta.collections) collection.paths = collection.paths.filter(isLeft);
      return countOf(meta) < before ? withMeta(state, meta) : undefined;
    });
  }

  return {
    dropMetaKeys,
    /** Documents or folders have other names, and what is noted of the documents goes along. */
    moveMarks: (moved: readonly FmMove[]): Promise<void> =>
      follow(state => {
        const move = pathsAfter(moved.map(({ from, to }) => ({ from: metaKey(from), to: metaKey(to) })));
        const place = pathsAfter(moved);
        const meta = readMeta(state);
        meta.stars = unique(meta.stars.map(move));
        for (const collection of meta.collections) collection.paths = unique(collection.paths.map(move));
        for (const [key, given] of Object.entries(meta.tags)) {
          if (move(key) === key) continue;
          delete meta.tags[key];
          meta.tags[move(key)] = given;
        }
        const recent = readRecent(state).map(entry => ({ ...entry, path: place(entry.path) }));
        return { ...withMeta(state, meta), recent };
      }),

    /** Drops the marks of documents that are gone. A missing folder may be a drive that comes back. */
    async pruneMeta(list?: DocumentList, absentRoots: readonly string[] = []): Promise<void> {
      if (isPruning) return;
      isPruning = true;
      try {
        const keys = keysOf(readMeta(await file.read()));
        if (!keys.size) return;
        // Most are in the list, and only the rest is looked for on the disk.
        await eachInSteps(list ?? [], ({ path }) => keys.delete(path.toLowerCase()));
        // To look there could take a minute, and tell nothing.
        const absent = absentRoots.map(metaKey);
        for (const key of keys) if (absent.some(root => isInside(root, key))) keys.delete(key);
        const isGone = createExistence();
        const gone: string[] = [];
        for (const key of keys) if (await isGone(key)) gone.push(key);
        await dropMetaKeys(gone);
      } finally {
        isPruning = false;
      }
    },

    getRecent: async (): Promise<FmRecent[]> => readRecent(await file.read()),
    touchRecent: (path: unknown, kind: unknown): Promise<FmResult<{ recent: FmRecent[] }>> =>
      answer(async () => {
        if (kind !== 'open' && kind !== 'edit') throw new Refusal('invalid');
        const ts = Date.now(); // the check of a later document may be done sooner
        const { real } = await deps.check(path);
        let recent: FmRecent[] = [];
        await file.change(state => {
          const others = readRecent(state).filter(entry => norm(entry.path) !== norm(real));
          recent = [{ path: real, ts, kind } as const, ...others].slice(0, MAX_RECENT);
          return { ...state, version: 1, recent };
        });
        return { recent };
      }),

    getMeta: async (): Promise<FmMeta> => readMeta(await file.read()),
    setStar: (paths: unknown, on: boolean): MarkedResult =>
      markAll(paths, (meta, keys) => {
        const given = new Set(keys);
        meta.stars = meta.stars.filter(key => !given.has(key));
        if (!on) return keys.length;
        const starred = keys.slice(0, MAX_STARS - meta.stars.length);
        meta.stars.push(...starred);
        return starred.length;
      }),
    /** Beside the tags that each document has already. */
    addTags: (paths: unknown, given: unknown): MarkedResult =>
      markAll(paths, (meta, keys) => {
        const added = normTags(given);
        if (!added.length) throw new Refusal('invalid');
        const tags = new Map(Object.entries(meta.tags));
        for (const key of keys)
          if (tags.has(key) || tags.size < MAX_TAG_FILES)
            tags.set(key, normTags([...(tags.get(key) ?? []), ...added]));
        meta.tags = Object.fromEntries(tags);
        return keys.filter(key => tags.has(key)).length;
      }),
    setTags: (path: unknown, given: unknown): MetaResult =>
      answer(async () => {
        const tags = normTags(given);
        const { real } = await deps.check(path).catch(() => {
          throw new Refusal('denied');
        });
        const key = metaKey(real);
        return mutate(meta => {
          const { [key]: known, ...others } = meta.tags;
          if (tags.length && !known && Object.keys(others).length >= MAX_TAG_FILES)
            throw new Refusal('tooBig');
          if (tags.length) meta.tags[key] = tags;
          else meta.tags = others;
        });
      }),

    createCollection: (givenName: unknown): MetaResult<{ id: string }> =>
      answer(async () => {
        const name = normCollName(givenName);
        const id = `c_${randomBytes(5).toString('hex')}`;
        const changed = await mutate(({ collections }) => {
          if (collections.length >= MAX_COLLECTIONS) throw new Refusal('tooBig');
          checkFree(name, collections);
          collections.push({ id, name, paths: [] });
        });
        return { id, ...changed };
      }),
    renameCollection: (id: unknown, givenName: unknown): MetaResult =>
      answer(async () => {
        const name = normCollName(givenName);
        return mutate(({ collections }) => {
          const collection = find(collections, id);
          checkFree(
            name,
            collections.filter(other => other !== collection),
          );
          collection.name = name;
        });
      }),
    /** The documents stay. */
    removeCollection: (id: unknown): MetaResult =>
      answer(async () => {
        return mutate(meta => {
          const collection = find(meta.collections, id);
          meta.collections = meta.collections.filter(other => other !== collection);
        });
      }),
    collectionAdd: (id: unknown, paths: unknown): MarkedResult =>
      markAll(paths, ({ collections }, keys) => {
        const collection = find(collections, id);
        collection.paths = unique([...collection.paths, ...keys]);
        if (collection.paths.length > MAX_COLL_PATHS) throw new Refusal('tooBig');
        return keys.length;
      }),
    /** Without the gate, so that documents that no longer exist can be taken out too. */
    collectionRemove: (id: unknown, paths: unknown): MetaResult =>
      answer(async () => {
        const isPath = (path: unknown) => typeof path === 'string' && path !== '' && !path.includes('\0');
        if (!Array.isArray(paths) || paths.length > COLLECTED_AT_ONCE || !paths.every(isPath))
          throw new Refusal('invalid');
        const keys = new Set(paths.map(metaKey));
        return mutate(({ collections }) => {
          const collection = find(collections, id);
          collection.paths = collection.paths.filter(key => !keys.has(key));
        });
      }),
  };
}
export type Marks = ReturnType<typeof createMarks>;

function find(collections: FmCollection[], id: unknown): FmCollection {
  if (typeof id !== 'string') throw new Refusal('invalid');
  const collection = collections.find(other => other.id === id);
  if (!collection) throw new Refusal('notFound');
  return collection;
}
function checkFree(name: string, collections: FmCollection[]): void {
  const wanted = name.toLowerCase();
  if (collections.some(other => other.name.toLowerCase() === wanted)) throw new Refusal('exists');
}

/** What people typed, on one line. */
const plainLine = (text: string) => text.replace(/[\s\p{Cc}]+/gu, ' ').trim();

function normTags(given: unknown): string[] {
  const isValid = Array.isArray(given) && given.length <= MAX_TAGS_GIVEN;
  if (!isValid || given.some(tag => typeof tag !== 'string')) throw new Refusal('invalid');
  const tags = new Map<string, string>();
  // Lists show tags behind a "#", so people type it, too.
  for (const tag of given.map(text => plainLine(text).replace(/^#\s*/, '')))
    if (tag && tag.length <= MAX_TAG_LENGTH && !tags.has(tag.toLowerCase())) tags.set(tag.toLowerCase(), tag);
  return [...tags.values()].slice(0, MAX_TAGS_PER_FILE);
}
function normCollName(given: unknown): string {
  const name = typeof given === 'string' ? plainLine(given) : '';
  if (!name || name.length > MAX_COLL_NAME) throw new Refusal('invalid');
  return name;
}

const unique = (texts: string[]) => [...new Set(texts)];
const keysOf = ({ stars, tags, collections }: FmMeta) =>
  new Set([...stars, ...Object.keys(tags), ...collections.flatMap(({ paths }) => paths)]);
const countOf = ({ stars, tags, collections }: FmMeta) =>
  stars.length + Object.keys(tags).length + collections.reduce((sum, { paths }) => sum + paths.length, 0);

// The file as other versions may have left it. Keys that this one doesn't know stay.

const withMeta = (state: Fields, meta: FmMeta) => ({ ...state, version: 1, ...meta });
const storedTexts = (value: unknown, limit: number) =>
  list(value)
    .filter((text): text is string => typeof text === 'string' && !!text && text.length <= MAX_STORED_TEXT)
    .slice(0, limit);

function readMeta(state: Fields): FmMeta {
  const tags = Object.entries(Array.isArray(state.tags) ? {} : fields(state.tags))
    .map(([key, stored]) => {
      return [
        key,
        storedTexts(stored, MAX_TAGS_PER_FILE).filter(tag => tag.length <= MAX_TAG_LENGTH),
      ] as const;
    })
    .filter(([, kept]) => kept.length);
  const collections = list(state.collections).flatMap(stored => {
    const { id, name, paths } = fields(stored);
    if (typeof id !== 'string' || typeof name !== 'string') return [];
    return { id, name: name.slice(0, MAX_COLL_NAME), paths: unique(storedTexts(paths, MAX_COLL_PATHS)) };
  });
  return {
    stars: unique(storedTexts(state.stars, MAX_STARS)),
    tags: Object.fromEntries(tags),
    collections: collections.slice(0, MAX_COLLECTIONS),
  };
}

function readRecent({ recent }: Fields): FmRecent[] {
  return list(recent).filter((entry): entry is FmRecent => {
    const { path, ts, kind } = fields(entry);
    return typeof path === 'string' && typeof ts === 'number' && (kind === 'open' || kind === 'edit');
  });
}
