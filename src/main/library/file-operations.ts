import { lstat, utimes } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join, resolve, sep } from 'node:path';
import type { FmFile, FmKept, FmMove, FmResult, FmRoot } from '../../shared/bridge/library.ts';
import { splitExtension } from '../../shared/file-name.ts';
import { realFolder } from '../disk/far-folder.ts';
import { copyMark } from '../disk/mark-of-the-web.ts';
import { moveTo } from '../disk/place.ts';
import { renameRetry } from '../disk/replace-file.ts';
import { answer, Refusal } from './answer.ts';
import type { FmDeps } from './deps.ts';
import { checkKept, checkRecv, type Gate } from './gate.ts';
import type { List } from './list/list.ts';
import type { Records } from './list/records.ts';
import { createNumbered } from './new-files.ts';
import {
  extOf,
  fileId,
  isGoodName,
  isInside,
  isOfficeFile,
  isSkippedFolder,
  norm,
  realNative,
} from './paths.ts';

const MAX_NAME = 255;

/** What users do with documents as a whole; `trash.ts` has the bin. */
export function createFileOperations(deps: {
  check: Gate;
  list: Pick<List, 'add' | 'find' | 'rename' | 'tellOwn' | 'touchSources'>;
  /** A document has another name. Its chat messages know that at once. */
  follow: (moved: readonly FmMove[]) => Promise<void>;
  records: Pick<Records, 'toFile' | 'originalOf'>;
  getRoots: () => Promise<FmRoot[]>;
  desktop: Pick<FmDeps, 'openPath' | 'showItem' | 'pickFolder'>;
  onKept?: FmDeps['onKept'];
}) {
  const { check, list, desktop } = deps;
  const { toFile, originalOf } = deps.records;
  /** Originals of sent copies that the page has heard of, though the library doesn't hold them. */
  const outside = new Set<unknown>();

  /** The record of a document that the user may see, or null. */
  async function locate(path: unknown, gate = check): Promise<FmFile | null> {
    try {
      const { real, rootId } = await gate(path);
      return list.find(fileId(real)) ?? toFile(real, rootId, await lstat(real));
    } catch {
      return null;
    }
  }

  /** Copies the files of chat messages into a folder. Where one can't be copied, the others still are. */
  async function keepAllIn(folder: string, paths: readonly unknown[]): Promise<{ kept: FmKept[] }> {
    const kept: FmKept[] = [];
    let fault: unknown = new Refusal('invalid');
    for (const path of paths) {
      try {
        kept.push(await keepIn(folder, path));
      } catch (error) {
        fault = error;
      }
    }
    if (!kept.length) throw fault;
    return { kept };
  }
  /** Under a name that is free there. */
  async function keepIn(folder: string, given: unknown): Promise<FmKept> {
    const source = await checkKept(given);
    const { base, extension } = splitExtension(basename(source.real));
    const path = await createNumbered(folder, { stem: base, ext: extension.slice(1), content: source });
    await copyMark(source.real, path);
    const { atime, mtime } = await lstat(source.real);
    await utimes(path, atime, mtime).catch(() => {}); // an older version that is kept last is no newer
    deps.onKept?.({ from: String(given), to: path });
    const file = await locate(path);
    if (file) list.add(file);
    return { name: basename(path), folder: basename(folder) || folder, file };
  }

  return {
    rename: (path: unknown, newName: unknown): Promise<FmResult<{ file: FmFile }>> =>
      answer(async () => {
        const { real, rootId } = await check(path);
        const target = join(dirname(real), checkName(newName, extOf(real)));
        const isSameFile = norm(target) === norm(real); // in other letter case
        if (!isSameFile && !(await moveTo(real, target))) throw new Refusal('exists');
        if (isSameFile && target !== real) await renameRetry(real, target);
        const moved = target === real ? [] : [{ from: real, to: target }];
        const following = deps.follow(moved);
        list.touchSources();
        const file = toFile(target, rootId, await lstat(target));
        const id = fileId(real);
        list.rename(id, file);
        await following;
        list.tellOwn([file], id === file.id ? [] : [id], moved);
        return { file };
      }),

    open: (path: unknown): Promise<FmResult> =>
      answer(async () => {
        const { real } = await (outside.has(path) ? checkRecv : check)(path);
        const message = await desktop.openPath(real);
        if (message) throw new Refusal('failed', { message });
        return {};
      }),
    reveal: (path: unknown): Promise<FmResult> =>
      answer(async () => {
        desktop.showItem((await check(path)).real);
        return {};
      }),

    locate: (path: unknown): Promise<FmFile | null> => locate(path),
    originalOf: async (path: unknown): Promise<FmFile | 'gone' | null> => {
      const original = typeof path === 'string' && originalOf(path);
      if (!original) return null;
      const listed = await locate(original);
      if (listed) return listed;
      const wasListed = await check(original, { isGone: true }).catch(() => null);
      if (!wasListed && isPassing(original)) return null;
      const file = await locate(original, checkRecv);
      if (!file) return 'gone';
      outside.add(file.path);
      return file;
    },

    copyIntoRoot: (paths: readonly unknown[], rootId: unknown): Promise<FmResult<{ kept: FmKept[] }>> =>
      answer(async () => {
        if (typeof rootId !== 'string') throw new Refusal('invalid');
        return keepAllIn(await folderOf(await deps.getRoots(), rootId), paths);
      }),
    /** The user chooses any folder; null when they don't. */
    copyIntoFolder: async (paths: readonly unknown[]): Promise<FmResult<{ kept: FmKept[] }> | null> => {
      const folder = await desktop.pickFolder();
      if (!folder) return null;
      return answer(async () => keepAllIn(await realNative(resolve(folder)), paths));
    },
  };
}

/** Where other programs put what they show or hand over: nobody looks for a document of theirs there. */
const isPassing = (path: string): boolean =>
  isInside(tmpdir(), path) || dirname(path).split(sep).some(isSkippedFolder);

/** Where new documents of a root go. */
export async function folderOf(roots: FmRoot[], rootId: string): Promise<string> {
  const root = roots.find(({ id, enabled }) => enabled && id === rootId);
  if (!root) throw new Refusal('denied');
  const real = await realFolder(root.path);
  if (!real) throw new Refusal('notFound');
  return real;
}

/** What people take for the kind of a file, and not for a part of its name, as in "Plan 12.05" or "Mr. Nam". */
const ENDING = /^[a-z][a-z\d]{0,3}$/;

/** One without an ending gets the old one, also where something was typed behind that. */
function checkName(given: unknown, ext: string): string {
  const typed = typeof given === 'string' ? given.trim() : '';
  const stem = typed.replace(new RegExp(`\\.${ext}(?![a-z])`, 'i'), '');
  const hasOther = [typed, stem].every(name => ENDING.test(extOf(name)));
  const name = !typed || isOfficeFile(typed) || hasOther || typed.endsWith('.') ? typed : `${stem}.${ext}`;
  if (!isGoodName(name, MAX_NAME) || name.endsWith('.') || !isOfficeFile(name)) throw new Refusal('invalid');
  return name;
}
