import { join } from 'node:path';
import type { Flags } from '../shell/flags.ts';

const FLAG = 'download.dir';
/** Each on a line. */
const EARLIER = 'download.earlier';

/** Holds what colleagues are still to fetch, where links reach it. Its dot keeps it out of the document library. */
export const OFFERS_FOLDER = '.offered';
/** Holds a folder for each colleague with what was fetched from their shares. */
export const SHARES_FOLDER = 'Tủ chung';

/** The folder above all chat folders: the user's choice, else "Talvero" among the user's downloads. */
export function createDownloadFolder(deps: {
  flags: Flags;
  downloads: string;
  pickFolder: () => Promise<string | null>;
  /** Whether files of chats lie in it. */
  holdsFiles: (folder: string) => boolean;
}) {
  const usual = join(deps.downloads, 'Talvero');
  const current = () => deps.flags.getFlag(FLAG) || usual;
  /** With those from before, which may still hold files of chats. */
  const all = () => {
    const earlier = deps.flags.getFlag(EARLIER)?.split('\n') ?? [];
    return [...new Set([usual, current(), ...earlier])];
  };
  return {
    current,
    all,
    /** Folders that exist already stay where they are. */
    async pickDownloadDir(): Promise<string> {
      const chosen = await deps.pickFolder();
      if (chosen) {
        if (deps.holdsFiles(current())) deps.flags.setFlag(EARLIER, all().join('\n'));
        deps.flags.setFlag(FLAG, chosen);
      }
      return current();
    },
  };
}
export type DownloadFolder = ReturnType<typeof createDownloadFolder>;
