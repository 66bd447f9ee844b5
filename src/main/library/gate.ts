import { lstat } from 'node:fs/promises';
import { basename, dirname, join, relative, resolve } from 'node:path';
import type { FmRoot } from '../../shared/bridge/library.ts';
import { formatOf } from '../../shared/file-formats.ts';
import { codeOf } from '../disk/errors.ts';
import { askFar, realFolder } from '../disk/far-folder.ts';
import { isPicture } from '../messages/file-types.ts';
import { Refusal } from './answer.ts';
import { extOf, isHiddenName, isInside, isOfficeFile, norm, realNative } from './paths.ts';

/** A file that an operation may touch, by its real path. */
export interface CheckedFile {
  real: string;
  ext: string;
  /** Of the library's folder that it lies in; empty for a file of a chat. */
  rootId: string;
}
/** Throws a `Refusal` for a path that the operation must not touch. */
export type Gate = (path: unknown, options?: GateOptions) => Promise<CheckedFile>;
interface GateOptions {
  writableOnly?: boolean;
  /** Where a document lay that has been renamed, moved or deleted; its folder may be gone, too. */
  isGone?: boolean;
}

/** Library files: documents inside a folder that the user has switched on. */
export function createGate(deps: { getRoots: () => Promise<FmRoot[]>; dataDir: string }): Gate {
  /** A root may hold the program's own folder. Its files tell which folders are roots, so no page may write them. */
  async function isOwn(rootReal: string, real: string): Promise<boolean> {
    own ??= await realNative(deps.dataDir).catch(() => undefined); // it isn't there before it is first written to
    return !!own && isInside(rootReal, own) && isInside(own, real);
  }
  let own: string | undefined;

  /** Where each root was found last. On Windows "Z:" is a folder of a server, and documents have that one's path. */
  const places = new Map<string, string>();
  async function findRoot({ path }: FmRoot): Promise<string | null> {
    const real = await realFolder(path);
    if (real) places.set(path, real);
    return real;
  }

  return async (path, { writableOnly = false, isGone = false } = {}) => {
    const absolute = pathOfDocument(path);
    const enabled = (await deps.getRoots()).filter(root => root.enabled);
    const holds = (file: string) => (root: FmRoot) => isInside(places.get(root.path) ?? root.path, file);
    // Each document of a file server that has gone would be waited for.
    const home = enabled.find(holds(absolute));
    if (home && !(await findRoot(home))) throw new Refusal('notFound');
    const real = await (isGone ? placeOfGone(absolute) : realDocument(absolute));
    // Roots whose path holds the file's come first: others may lie on a server that has gone.
    const isLikely = holds(real);
    for (const root of [...enabled.filter(isLikely), ...enabled.filter(root => !isLikely(root))]) {
      const rootReal = await findRoot(root);
      if (!rootReal || norm(rootReal) === norm(real) || !isInside(rootReal, real)) continue;
      if (await isOwn(rootReal, real)) continue;
      if (!isGone && !(await lstat(real)).isFile()) throw new Refusal('denied');
      const ext = extOf(real);
      if (writableOnly && !formatOf(ext)?.written) throw new Refusal('denied');
      return { real, ext, rootId: root.id };
    }
    throw new Refusal('denied');
  };
}

const gateOfChats =
  (isWanted: (path: string) => boolean): Gate =>
  async path => {
    const real = await realDocument(pathOfDocument(path, isWanted), isWanted);
    if (!(await lstat(real)).isFile()) throw new Refusal('denied');
    return { real, ext: extOf(real), rootId: '' };
  };
/** Files of chat messages, which may lie anywhere: only the back end names them, and they are only read. */
export const checkRecv = gateOfChats(isOfficeFile);
/** The same for those that are copied into a folder: photos, too, though the library doesn't list them. */
export const checkKept = gateOfChats(path => isOfficeFile(path) || isPicture(path));

/** Before anything touches the disk. */
function pathOfDocument(path: unknown, isWanted = isOfficeFile): string {
  if (typeof path !== 'string' || !path || path.includes('\0')) throw new Refusal('denied');
  const absolute = resolve(path);
  if (!isWanted(absolute) || isHiddenName(basename(absolute))) throw new Refusal('denied');
  return absolute;
}

/** By the real path of the innermost folder that is still there. */
async function placeOfGone(absolute: string): Promise<string> {
  for (let folder = dirname(absolute); folder !== dirname(folder); folder = dirname(folder)) {
    const real = await realNative(folder).catch(() => null);
    if (real) return join(real, relative(folder, absolute));
  }
  throw new Refusal('notFound');
}

async function realDocument(absolute: string, isWanted = isOfficeFile): Promise<string> {
  const real = await askFar(absolute, () => realNative(absolute)).catch(error => {
    throw new Refusal(['ENOENT', 'ETIMEDOUT'].includes(codeOf(error)) ? 'notFound' : 'denied');
  });
  // A link must not lead to a file of another kind.
  if (!isWanted(real) || basename(real).startsWith('~$')) throw new Refusal('denied');
  return real;
}
