import { readFileSync } from 'node:fs';
import { basename } from 'node:path';
import { type Fields, fields, parsedJson } from '../../shared/fields.ts';
import { codeOf, isGone } from './errors.ts';
import { retryHeldSync, setAside } from './replace-file.ts';
import { SavedFile, type SaveWatch } from './saved-file.ts';

/** A small JSON file that must not be lost: each change is on the disk at once, or as soon as that allows it. */
export function createKeptFile(path: string, content: () => object, watch?: SaveWatch, mode?: number) {
  const name = basename(path);
  let isSaved = true;
  const file = new SavedFile({
    path,
    mode,
    delayMs: 0,
    pieces: () => [Buffer.from(JSON.stringify(content(), null, 2))],
    onSaved() {
      isSaved = true;
      watch?.saved(path);
    },
    onError(error) {
      isSaved = false;
      console.error('[storage] not written:', name, codeOf(error));
      watch?.failed(path, error);
    },
  });

  return {
    /**
     * Nothing where there is none. A damaged one is set aside, since the next save would replace it. Throws while the
     * file can't be read: it may be whole.
     */
    read(isWhole = (_: Fields): boolean => true): Fields | undefined {
      try {
        const found = parsedJson(retryHeldSync(() => readFileSync(path, 'utf8')));
        if (typeof found === 'object' && found && isWhole(fields(found))) return fields(found);
      } catch (error) {
        if (isGone(error)) return;
        throw error;
      }
      const newPath = setAside(path);
      console.error('[storage] damaged:', name);
      watch?.setAside(path, newPath);
    },
    /** False while the disk refuses it. */
    save(): boolean {
      file.changed();
      file.flush();
      return isSaved;
    },
  };
}
