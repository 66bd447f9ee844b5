import { mkdir, readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { type Fields, fields, parsedJson } from '../../shared/fields.ts';
import { createTurns } from '../../shared/turns.ts';
import { isGone } from '../disk/errors.ts';
import { replaceFile, retryHeld } from '../disk/replace-file.ts';

/** A small JSON file that every operation reads afresh, so nothing held in memory can go stale. */
export function createStateFile(path: string) {
  const inTurn = createTurns(1);

  /** A damaged file is empty. One that can't be read now is not: the next save would erase what it holds. */
  async function load(): Promise<Fields> {
    const text = await retryHeld(() => readFile(path, 'utf8')).catch(error => {
      if (isGone(error)) return '';
      throw error;
    });
    const state = parsedJson(text);
    return Array.isArray(state) ? {} : fields(state);
  }

  return {
    read: (): Promise<Fields> => load().catch(() => ({})),
    /**
     * Changes run one after another, each on what the one before has saved. `work` answers the whole new state, or
     * nothing to leave the file as it is; what it throws ends the change.
     */
    change: (work: (state: Fields) => object | undefined): Promise<void> =>
      inTurn(async () => {
        const state = work(await load());
        if (!state) return;
        await mkdir(dirname(path), { recursive: true });
        await replaceFile(path, [Buffer.from(JSON.stringify(state, null, 2))]);
      }),
  };
}
