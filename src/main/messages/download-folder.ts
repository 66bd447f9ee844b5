import { join } from 'node:path';
import type { Flags } from '../shell/flags.ts';

const FLAG = 'download.dir';

/** Holds what colleagues are still to fetch, where links reach it. Its dot keeps it out of the document library. */
export const OFFERS_FOLDER = '.offered';
/** Holds a folder for each colleague with what was fetched from their shares. */
export const SHARES_FOLDER = 'Tủ chung';

/** The folder above all chat folders: the user's choice, else "Talvero" among the user's downloads. */
export function createDownloadFolder(deps: {
  flags: Flags;
  downloads: string;
  pickFolder: () => Promise<string | null>;
}) {
  const usual = join(deps.downloads, 'Talvero');
  const current = () => deps.flags.getFlag(FLAG) || usual;
  return {
    current,
    /** Those that hold files of chats. What came before another folder was chosen still lies in the usual one. */
    all: () => [...new Set([usual, current()])],
    /** Folders that exist already stay where they are. */
    async pickDownloadDir(): Promise<string> {
      const chosen = await deps.pickFolder();
      if (chosen) deps.flags.setFlag(FLAG, chosen);
      return current();
    },
  };
}
export type DownloadFolder = ReturnType<typeof createDownloadFolder>;
