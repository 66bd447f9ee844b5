import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Platform } from '../platform/types.ts';
import type { Store } from '../store/store.ts';

/** With everything named after them: a damaged store that was set aside holds messages, too. */
const FORGOTTEN = ['data.json', 'identity.json', 'embeddings.json'];

/** Forgets this device and its messages, then starts again as a new one. Downloads, models and shares stay. */
export const createFactoryReset =
  (deps: { folder: string; store: Pick<Store, 'flush'>; platform: Pick<Platform, 'relaunch'> }) => () => {
    deps.store.flush(); // or its timer would write the file again
    for (const name of readdirSync(deps.folder)) {
      const isPictures = name === 'thumbs'; // those of the messages, made small
      if (!isPictures && !FORGOTTEN.some(forgotten => name.startsWith(forgotten))) continue;
      try {
        rmSync(join(deps.folder, name), { force: true, recursive: isPictures });
      } catch (error) {
        console.error('[reset]', (error as Error).message);
      }
    }
    deps.platform.relaunch();
  };
