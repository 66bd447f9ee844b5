/** The texts of all passages on the disk, a file for each document. Only those that were read lately stay in memory. */
import { mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { fields } from '../../shared/fields.ts';
import { replaceFile } from '../disk/replace-file.ts';

const MAX_CACHED = 48;
const EXTENSION = '.json';

export function createPassages(folder: string) {
  /** The longest unused first. */
  const cache = new Map<string, string[]>();
  const pathOf = (id: string) => join(folder, id + EXTENSION);

  function remove(id: string): Promise<void> {
    cache.delete(id);
    return rm(pathOf(id), { force: true }).catch(() => {}); // the next start tries again
  }

  return {
    async write(id: string, texts: string[]): Promise<void> {
      await mkdir(folder, { recursive: true });
      await replaceFile(pathOf(id), [Buffer.from(JSON.stringify({ v: 1, id, texts }))]);
      cache.delete(id);
    },

    /** Null unless there are as many as the index knows of. */
    async read(id: string, count: number): Promise<string[] | null> {
      let texts = cache.get(id);
      if (!texts) {
        const stored = fields(
          await readFile(pathOf(id), 'utf8')
            .then(JSON.parse)
            .catch(() => null),
        );
        if (stored.id !== id || !Array.isArray(stored.texts)) return null;
        texts = stored.texts.map(String);
      }
      if (texts.length !== count) return null;
      cache.delete(id);
      cache.set(id, texts);
      if (cache.size > MAX_CACHED) cache.delete(cache.keys().next().value!);
      return texts;
    },

    remove,

    /** Removes what belongs to no record, as after a crash. */
    async keepOnly(isKnown: (id: string) => boolean): Promise<void> {
      const names = await readdir(folder).catch(() => []);
      for (const name of names)
        if (!isKnown(name.slice(0, -EXTENSION.length)))
          await rm(join(folder, name), { force: true }).catch(() => {});
    },

    forget: () => cache.clear(),
  };
}
export type Passages = ReturnType<typeof createPassages>;
