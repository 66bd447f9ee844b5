import { type Dirent, lstat } from 'node:fs';
import { lstat as lookAt, readdir } from 'node:fs/promises';
import { createTurns } from '../../../shared/turns.ts';
import { yieldNow } from '../../../shared/web.ts';
import { askFar } from '../../disk/far-folder.ts';
import { isTemporary } from '../../disk/place.ts';
import { entryOf, isHiddenName, isOfficeFile, isSkippedFolder } from '../paths.ts';

/** Folder levels below a root. */
export const MAX_DEPTH = 8;
/** Directory entries between two pauses. */
const YIELD_EVERY = 200;
/** How much a disk is asked for at a time. */
interface Pace {
  /** Beside the one that is looked at. */
  folders: number;
  documents: number;
}
/** The program's own disk is asked ahead. */
const NEAR: Pace = { folders: 4, documents: 50 };
/**
 * Another one may be a file server. Once that goes silent, each question holds one of the four threads that all files of
 * the program share.
 */
const FAR: Pace = { folders: 1, documents: 1 };

export interface FileStats {
  size: number;
  mtimeMs: number;
}
interface WalkSteps {
  /** Called before a folder is listed. A folder that answers false is left out. */
  enter: (folder: string) => boolean;
  /** Each document, in the order of the system's listing. Answers false when no more are wanted. */
  found: (path: string, stats: FileStats) => boolean;
  /** Called for what a hard end has left beside a document. */
  left?: (path: string) => void;
  /** Called every 200 entries, after which the event loop has its turn. */
  progress?: () => void;
  /** On a far disk the path that its root is known by: see `askFar`. */
  far: string | false;
}

/**
 * Finds the documents in a folder and below. What can't be read, or vanishes meanwhile, is left out. Answers false when
 * a far disk has fallen silent, where the walk ends.
 */
export async function walk(folder: string, depth: number, steps: WalkSteps): Promise<boolean> {
  const { far } = steps;
  const pace = far ? FAR : NEAR;
  let isDone = false;
  let isSilent = false;
  let entries = 0;
  let documents: string[] = [];
  let asked: Asked = { paths: [], answers: Promise.resolve([]) };

  async function visit(parent: string, found: Dirent[], level: number): Promise<void> {
    const folders = level < MAX_DEPTH ? found.filter(isEntered).map(({ name }) => entryOf(parent, name)) : [];
    const listings: Promise<Dirent[] | null>[] = [];
    let next = 0;
    for (const entry of found) {
      if (isDone) return;
      if (isDocument(entry)) documents.push(entryOf(parent, entry.name));
      else if (level < MAX_DEPTH && isEntered(entry)) {
        for (const ahead of folders.slice(listings.length, next + pace.folders)) listings.push(open(ahead));
        const inside = await listings[next];
        if (inside) await visit(folders[next]!, inside, level + 1);
        next++;
      } else if (isTemporary(entry.name)) steps.left?.(entryOf(parent, entry.name));
      if (documents.length >= pace.documents) await ask();
      if (++entries % YIELD_EVERY) continue;
      steps.progress?.();
      await yieldNow();
    }
  }

  const open = async (path: string) => (steps.enter(path) ? answerOf(() => list(path, pace)) : null);

  /** Chats have their files on a server, too, and share what may be asked of it. */
  async function answerOf<T>(ask: () => Promise<T[]>): Promise<T[]> {
    if (!far) return ask();
    return askFar(far, ask).catch(() => {
      isSilent = true;
      isDone = true;
      return [];
    });
  }

  /** Looks at the earlier answers while the disk works on the later ones. */
  async function ask() {
    const before = asked;
    const paths = documents;
    asked = { paths, answers: answerOf(() => askAll(paths)) };
    documents = [];
    for (const [at, stats] of (await before.answers).entries())
      if (stats && !isDone) isDone = !steps.found(before.paths[at]!, stats);
  }

  const inside = await open(folder);
  if (inside) await visit(folder, inside, depth);
  if (!isDone) {
    await ask();
    await ask();
  }
  return !isSilent;
}

interface Asked {
  paths: string[];
  answers: Promise<(FileStats | null)[]>;
}
/**
 * Null for what isn't there, or is no file. One promise for all, and of each answer only what is wanted: what 50,000
 * files leave behind for a moment makes the program grow for good.
 */
const askAll = (paths: string[]): Asked['answers'] =>
  new Promise(resolve => {
    const answers: (FileStats | null)[] = paths.map(() => null);
    let open = paths.length;
    if (!open) resolve(answers);
    for (const [at, path] of paths.entries())
      lstat(path, (error, stats) => {
        if (!error && stats.isFile()) answers[at] = { size: stats.size, mtimeMs: stats.mtimeMs };
        if (!--open) resolve(answers);
      });
  });

/** Windows also calls what still lies in the cloud a link; only a closer look tells. Documents get one anyway. */
async function list(folder: string, pace: Pace): Promise<Dirent[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch((): Dirent[] => []);
  const links = entries.filter(entry => entry.isSymbolicLink() && !isDocument(entry));
  const look = async (link: Dirent) => {
    const stats = await lookAt(entryOf(folder, link.name)).catch(() => null);
    if (stats?.isDirectory()) link.isDirectory = () => true;
  };
  const inTurn = createTurns(pace.documents);
  await Promise.all(links.map(link => inTurn(() => look(link))));
  return entries;
}

const isEntered = (entry: Dirent) =>
  entry.isDirectory() && !isHiddenName(entry.name) && !isSkippedFolder(entry.name);
const isDocument = (entry: Dirent) =>
  !entry.isDirectory() && !isHiddenName(entry.name) && isOfficeFile(entry.name);
