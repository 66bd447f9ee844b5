import { type Dirent, lstat, type Stats } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as yieldLoop } from 'node:timers/promises';
import { EXT_CAT, extOf, isHiddenName, isSkippedFolder } from './paths.ts';

/** Folder levels below a root. */
export const MAX_DEPTH = 8;
/** Directory entries between two pauses. */
const YIELD_EVERY = 200;
/** The disk is asked ahead: for so many folders beside the one that is looked at, and so many documents. */
const FOLDERS_AHEAD = 8;
const FILES_AHEAD = 200;

export interface WalkSteps {
  /** Called before a folder is listed. A folder that answers false is left out. */
  enter: (folder: string) => boolean;
  /** Each document, in the order of the system's listing. Answers false when no more are wanted. */
  found: (path: string, stats: Stats) => boolean;
  /** Called every 200 entries, after which the event loop has its turn. */
  progress?: () => void;
}

/** Finds the documents in a folder and below. What can't be read, or vanishes meanwhile, is left out. */
export async function walk(folder: string, depth: number, steps: WalkSteps): Promise<void> {
  let isDone = false;
  let entries = 0;
  let asked: Asked[] = [];
  let before: Asked[] = [];

  async function visit(parent: string, found: Dirent[], level: number): Promise<void> {
    const folders = level < MAX_DEPTH ? found.filter(isEntered).map(({ name }) => join(parent, name)) : [];
    const listings: Promise<Dirent[] | null>[] = [];
    let next = 0;
    for (const entry of found) {
      if (isDone) return;
      if (isDocument(entry)) asked.push(ask(join(parent, entry.name)));
      else if (level < MAX_DEPTH && isEntered(entry)) {
        for (const ahead of folders.slice(listings.length, next + FOLDERS_AHEAD)) listings.push(open(ahead));
        const inside = await listings[next];
        if (inside) await visit(folders[next]!, inside, level + 1);
        next++;
      }
      if (asked.length >= FILES_AHEAD) await takeAsked();
      if (++entries % YIELD_EVERY) continue;
      steps.progress?.();
      await yieldLoop();
    }
  }

  const open = async (path: string) => (steps.enter(path) ? list(path) : null);

  /** Looks at the earlier answers while the disk works on the later ones. */
  async function takeAsked() {
    for (const { path, answer } of before) {
      const stats = await answer;
      if (stats && !isDone) isDone = !steps.found(path, stats);
    }
    before = asked;
    asked = [];
  }

  const inside = await open(folder);
  if (inside) await visit(folder, inside, depth);
  await takeAsked();
  await takeAsked();
}

interface Asked {
  path: string;
  answer: Promise<Stats | null>;
}
/** The form with a callback costs a third less, which counts for 50,000 files. */
const ask = (path: string): Asked => ({
  path,
  answer: new Promise(resolve => lstat(path, (error, stats) => resolve(error ? null : stats))),
});
const list = (folder: string): Promise<Dirent[]> => readdir(folder, { withFileTypes: true }).catch(() => []);

const isEntered = (entry: Dirent) =>
  entry.isDirectory() && !isHiddenName(entry.name) && !isSkippedFolder(entry.name);
const isDocument = (entry: Dirent) =>
  entry.isFile() && !isHiddenName(entry.name) && EXT_CAT.has(extOf(entry.name));
