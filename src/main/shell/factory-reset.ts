import { rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Platform } from '../platform/types.ts';
import type { Store } from '../store/store.ts';

const FORGOTTEN = ['data.json', 'identity.json', 'embeddings.json'];

/** Forgets this device and its messages, then starts again as a new one. Downloads, models and shares stay. */
export const createFactoryReset =
  (deps: { folder: string; store: Pick<Store, 'flush'>; platform: Pick<Platform, 'relaunch'> }) => () => {
    deps.store.flush(); // or its timer would write the file again
    for (const name of FORGOTTEN) {
      try {
        rmSync(join(deps.folder, name), { force: true });
      } catch (error) {
        console.error('[reset]', (error as Error).message);
      }
    }
    deps.platform.relaunch();
  };
