import { readdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { addTo, keptAt } from '../../shared/maps.ts';
import { isGone } from '../disk/errors.ts';
import { WIN } from './paths.ts';

/** The paths of a folder's entries by their names in lower case, which several may share. */
type Names = Map<string, string[]>;

/**
 * Answers whether the document that a lower-case path stands for is gone: its folder is there and holds it under no
 * spelling. Whatever can't be looked at counts as there. Each folder is listed once, so an answerer is for one use.
 */
export function createExistence(): (key: string) => Promise<boolean> {
  const folders = new Map<string, Promise<Names | null>>();

  const open = (folder: string) => keptAt(folders, folder, () => look(folder));

  /** Null for a folder that isn't there, or can't be read. */
  async function look(folder: string): Promise<Names | null> {
    const above = dirname(folder);
    const spellings = above === folder ? [folder] : ((await open(above))?.get(basename(folder)) ?? []);
    const names: Names = new Map();
    let isThere = false;
    for (const path of spellings) {
      const found = await readdir(path).catch(error => (isGone(error) ? 'none' : 'unreadable'));
      if (found === 'unreadable') return null;
      if (found === 'none') continue; // a file, or just deleted
      if (!found.length && !WIN) continue; // where a drive was mounted, and may be again
      isThere = true;
      for (const name of found) addTo(names, name.toLowerCase(), join(path, name));
    }
    return isThere ? names : null;
  }

  return async key => {
    const names = await open(dirname(key));
    return !!names && !names.has(basename(key));
  };
}
