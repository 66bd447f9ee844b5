import { rmSync } from 'node:fs';
import { join } from 'node:path';

const FORGOTTEN = ['data.json', 'identity.json', 'embeddings.json'];

/** Forgets this device and its messages, then starts again as a new one. Downloads, models and shares stay. */
export const createFactoryReset =
  (deps: { folder: string; flush: () => void; relaunch: () => void }) => () => {
    deps.flush(); // or its timer would write the file again
    for (const name of FORGOTTEN) {
      try {
        rmSync(join(deps.folder, name), { force: true });
      } catch (error) {
        console.error('[reset]', (error as Error).message);
      }
    }
    deps.relaunch();
  };
