/** What documents held before they were saved over: up to 20 copies of each, in a folder of the program's own. */

import { lstat, mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { FmVersion } from '../../shared/bridge/library.ts';
import { two } from '../../shared/clock.ts';
import { createTurns } from '../../shared/turns.ts';
import { SECOND_MS } from '../../shared/units.ts';
import { isGone } from '../disk/errors.ts';
import { MAX_NAME_BYTES, moveTo } from '../disk/place.ts';
import { writeThrough } from '../disk/power-cut.ts';
import { replaceFile } from '../disk/replace-file.ts';
import { logged, Refusal } from './answer.ts';
import type { Moved } from './list/moved.ts';
import { createFirstFree } from './new-files.ts';
import { norm, pathsAfter } from './paths.ts';

const BACKUP_KEEP = 20;
/** A copy bears the time of its making. Where that name is taken, it moves on by a second, so many times at most. */
const MAX_STAMPS = 600;
/** "20260131-142500-" and the document's name. */
const BK_RE = /^(\d{4})(\d\d)(\d\d)-(\d\d)(\d\d)(\d\d)-([^/\\]+)$/;
/** Beside a copy, the path that it was taken from. A copy of an older version without it may be any file's of its name. */
const OWNER = '.src';
const MAX_STORED_BYTES = MAX_NAME_BYTES - 'yyyymmdd-hhmmss-'.length - OWNER.length;

interface NewVersion {
  /** The file couldn't be replaced: what it holds needs no copy. */
  discard(): Promise<void>;
  /** The file was replaced: versions older than the newest 20 go. */
  settle(): void;
}

export function createVersions(dataDir: string) {
  const folder = join(dataDir, 'fm-backup');

  /** Owner and size of each known copy: they never change, and a save needs those of all the file's copies. */
  const looked = new Map<string, { owner: string; size: number }>();
  /** How many copies have gone along with their files. */
  let moves = 0;

  /** Of old versions. A save doesn't wait for them, but the list does, which would still hold them. */
  let removals: Promise<unknown> = Promise.resolve();

  async function remove(id: string): Promise<void> {
    looked.delete(id);
    const names = [id, id + OWNER];
    await Promise.allSettled(names.map(name => rm(join(folder, name), { force: true })));
  }

  /** A file's versions, newest first. */
  async function list(real: string): Promise<FmVersion[]> {
    await removals;
    const names = await readdir(folder).catch(() => []);
    const base = storedName(real);
    const found = names.filter(name => BK_RE.exec(name)?.[7] === base).map(id => look(id, real));
    return (await Promise.all(found)).filter(version => !!version).sort((a, b) => (a.id < b.id ? 1 : -1));
  }

  async function look(id: string, real: string): Promise<FmVersion | null> {
    const ts = timeOf(id);
    let known = looked.get(id);
    if (!known) {
      const movesBefore = moves;
      const stats = await lstat(join(folder, id)).catch(() => null);
      if (!stats?.isFile()) return null;
      const { size } = stats;
      const owner = await readFile(join(folder, id + OWNER), 'utf8').catch(() => null);
      if (owner === null) return { id, ts, size, legacy: true };
      known = { owner: owner.trim(), size };
      if (movesBefore === moves) looked.set(id, known); // else it may be another's by now
    }
    return norm(known.owner) === norm(real) ? { id, ts, size: known.size } : null;
  }

  /** Keeps what a file holds now. Rejects when that can't be done, and then the file must not be replaced. */
  async function keep(real: string, size: number): Promise<NewVersion> {
    const [known] = await Promise.all([list(real), mkdir(folder, { recursive: true })]);
    const copies = function* () {
      for (const ts of stamps(known[0]?.ts)) yield join(folder, `${stampOf(ts)}-${storedName(real)}`);
    };
    const copy = await createFirstFree(copies(), { real }, { isSyncedLater: true });
    const id = copy && basename(copy);
    if (id)
      await writeFile(join(folder, id + OWNER), real).then(
        () => looked.set(id, { owner: real, size }),
        () => {}, // it counts as an older copy then
      );
    return {
      async discard() {
        if (id) await remove(id);
      },
      settle() {
        if (copy) void writeThrough(copy); // nobody has to wait for it
        // Stamps far ahead come from a clock that was wrong, and are older than they say.
        const isAhead = ({ ts }: FmVersion) => ts > Date.now() + MAX_STAMPS * SECOND_MS;
        const byAge = [...known.filter(version => !isAhead(version)), ...known.filter(isAhead)];
        const kept = id ? BACKUP_KEEP - 1 : BACKUP_KEEP;
        const old = byAge.slice(kept).map(version => remove(version.id));
        removals = Promise.all([removals, ...old]);
      },
    };
  }

  /** For a moment a copy stands under its new name without its owner, and another move must not find it so. */
  const moveInTurn = createTurns(1);
  async function moveAll(moved: readonly Moved[]): Promise<void> {
    const place = pathsAfter(moved);
    const names = new Set(moved.map(({ from }) => storedName(from)));
    const hasFolder = moved.some(({ isFolder }) => isFolder);
    for (const name of (await readdir(folder).catch(() => [])).sort()) {
      const id = name.slice(0, -OWNER.length);
      if (!name.endsWith(OWNER) || !BK_RE.test(id)) continue;
      if (!hasFolder && !names.has(BK_RE.exec(id)![7]!)) continue;
      const owner = (await readFile(join(folder, name), 'utf8').catch(() => '')).trim();
      if (!owner || place(owner) === owner) continue;
      await moveOne(id, place(owner)).catch(error => {
        if (!isGone(error)) logged(error); // else it was one too many, or its file wasn't replaced after all
      });
    }
  }

  /** A version that bears the same time already keeps its name. */
  async function moveOne(id: string, real: string): Promise<void> {
    let idNow = id;
    if (BK_RE.exec(id)![7] !== storedName(real))
      for (let ts = timeOf(id); idNow === id; ts += SECOND_MS) {
        const wanted = `${stampOf(ts)}-${storedName(real)}`;
        if (await moveTo(join(folder, id), join(folder, wanted))) idNow = wanted;
      }
    await replaceFile(join(folder, idNow + OWNER), [Buffer.from(real)]);
    moves++;
    for (const each of [id, idNow]) looked.delete(each);
    if (idNow !== id) await rm(join(folder, id + OWNER), { force: true });
  }

  return {
    list,
    keep,
    /**
     * Documents or folders have other names, and the copies go by their new paths. Else they would turn up with the next
     * document that gets an old name.
     */
    move: (moved: readonly Moved[]): Promise<void> => moveInTurn(() => moveAll(moved)),
    /** Only a file's own versions are handed out. */
    async read(real: string, id: unknown, limit: number): Promise<{ version: FmVersion; bytes: Buffer }> {
      if (typeof id !== 'string' || id.includes('\0') || !BK_RE.test(id)) throw new Refusal('invalid');
      const version = (await list(real)).find(known => known.id === id);
      if (!version) throw new Refusal('notFound');
      if (version.size > limit) throw new Refusal('tooBig');
      return { version, bytes: await readFile(join(folder, id)) };
    },
  };
}
export type Versions = ReturnType<typeof createVersions>;

/** From now on, or behind the newest version, which may lie ahead after many saves within seconds. */
function* stamps(newest = 0): Generator<number> {
  const now = Date.now();
  const last = now + (MAX_STAMPS - 1) * SECOND_MS;
  const next = newest + SECOND_MS;
  for (let ts = next > now && next <= last ? next : now; ts <= last; ts += SECOND_MS) yield ts;
}

function stampOf(ts: number): string {
  const time = new Date(ts);
  const date = `${time.getFullYear()}${two(time.getMonth() + 1)}${two(time.getDate())}`;
  return `${date}-${two(time.getHours())}${two(time.getMinutes())}${two(time.getSeconds())}`;
}
function timeOf(id: string): number {
  const [year, month, day, hours, minutes, seconds] = BK_RE.exec(id)!.slice(1, 7).map(Number) as number[];
  return new Date(year!, month! - 1, day, hours, minutes, seconds).getTime();
}

/**
 * A document's name as its copies bear it; of one too long for that, the end. Half an emoji is on the disk what it is
 * here: the sign for an unknown letter.
 */
function storedName(real: string): string {
  let name = basename(real);
  while (Buffer.byteLength(name) > MAX_STORED_BYTES) name = name.slice(1);
  return Buffer.from(name).toString();
}
