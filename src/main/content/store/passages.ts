/** The texts of all passages on the disk, a file for each document: `{"v":1,"id":"…","at":1,"texts":["…","…"]}`. */

import { mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { fields, isText, list } from '../../../shared/fields.ts';
import { createTurns } from '../../../shared/turns.ts';
import { fastText } from '../../disk/json-reader.ts';
import { replaceFile } from '../../disk/replace-file.ts';
import type { IndexFileRecord } from './records.ts';

/** Texts belong to one state of a document: after a crash the index may know an older one, with other vectors. */
type Owner = Pick<IndexFileRecord, 'id' | 'at'>;

const EXTENSION = '.json';

export function createPassages(folder: string) {
  const pathOf = (id: string) => join(folder, id + EXTENSION);
  /** A document that comes back is written after its old texts are gone. */
  const inTurn = createTurns(1);
  /** A search wants dozens at once. To decode one takes a few milliseconds, between which everything else goes on. */
  const reading = createTurns(4);

  return {
    write: ({ id, at }: Owner, texts: string[]): Promise<void> =>
      inTurn(async () => {
        await mkdir(folder, { recursive: true });
        await replaceFile(pathOf(id), [Buffer.from(JSON.stringify({ v: 1, id, at, texts }))]);
      }),

    /** Null unless there are as many as the index knows of. */
    async read({ id, at, n }: Owner & Pick<IndexFileRecord, 'n'>): Promise<string[] | null> {
      try {
        const file = await reading(async () => fastText(await readFile(pathOf(id))));
        const stored = fields(JSON.parse(file));
        const texts = list(stored.texts);
        // The first versions didn't note to which state the texts belong.
        const isSame = stored.id === id && (stored.at ?? at) === at && texts.length === n;
        return isSame && texts.every(isText) ? texts : null;
      } catch {
        return null;
      }
    },

    /** In the background; what is left when the program ends goes after its next start. */
    remove(id: string): void {
      void inTurn(() => rm(pathOf(id), { force: true }).catch(() => {}));
    },

    /** Removes what belongs to no record, as after a crash. */
    async keepOnly(isKnown: (id: string) => boolean): Promise<void> {
      for (const name of await readdir(folder).catch(() => []))
        if (!isKnown(name.slice(0, -EXTENSION.length)))
          await rm(join(folder, name), { force: true }).catch(() => {}); // the next start tries again
    },
  };
}
export type Passages = ReturnType<typeof createPassages>;
