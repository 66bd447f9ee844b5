import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { SECOND_MS } from '../../shared/units.ts';
import type { Chat } from '../lan/chat.ts';
import { unlessLate } from '../patience.ts';
import type { Platform } from '../platform/types.ts';
import type { Store } from '../store/store.ts';

/**
 * With everything named after them: a damaged store that was set aside holds messages, too, and beside the shared
 * folders lie the log of their visits and what colleagues' folders have shown.
 */
const FORGOTTEN = ['data.json', 'identity.json', 'embeddings.json', 'share.json', 'share-log'];
/** The messages' small pictures, and looked-at files of colleagues. */
const FOLDERS = ['thumbs', 'share-tmp'];

const HAND_OVER_MS = 3 * SECOND_MS;

/**
 * Forgets this device, its messages and whom it let into which folders, then starts again as a new one. Documents,
 * downloads, models and the connection to Jira stay.
 */
export const createFactoryReset =
  (deps: {
    folder: string;
    store: Pick<Store, 'flush'>;
    chat: Pick<Chat, 'handOverGroups'>;
    platform: Pick<Platform, 'relaunch'>;
  }) =>
  async (): Promise<void> => {
    await unlessLate(deps.chat.handOverGroups(), HAND_OVER_MS, undefined);
    deps.store.flush(); // or its timer would write the file again
    for (const name of readdirSync(deps.folder)) {
      const isFolder = FOLDERS.includes(name);
      if (!isFolder && !FORGOTTEN.some(forgotten => name.startsWith(forgotten))) continue;
      try {
        rmSync(join(deps.folder, name), { force: true, recursive: isFolder });
      } catch (error) {
        console.error('[reset]', (error as Error).message);
      }
    }
    deps.platform.relaunch();
  };
