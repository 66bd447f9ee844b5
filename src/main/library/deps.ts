import type { FmChange, FmMove, FmSource } from '../../shared/bridge/library.ts';
import type { LegacyConverter } from './convert/converter.ts';

/** A file of a chat message, and which chat it came from or went to. */
export interface FileOrigin extends FmSource {
  path: string;
  /** Of a copy that was sent: the document that it was made from. */
  original?: string;
}
export interface SeedTemplate {
  name: string;
  data: Uint8Array;
  /** Whether this is what an earlier version has written in its place, and nobody has changed since. */
  replaces?: (data: Uint8Array) => boolean;
}

/** The documents that are new or other than before, and the ids of those that are gone. */
export type DocumentsChange = Pick<FmChange, 'upserted' | 'removed'>;

/** What the library needs of the rest of the program. It never calls the desktop itself. */
export interface FmDeps {
  /** The user-data folder: state files, the saved list and the versions stand in it. */
  dataDir: string;
  /** Asked again at each use, so a folder chosen anew counts at once. */
  builtinRoots: () => { id: string; path: string }[];
  /** Lets the user choose a folder; null when they don't. */
  pickFolder: () => Promise<string | null>;
  sources: () => Iterable<FileOrigin>;
  onProgress: (count: number) => void;
  /**
   * Whatever changes the list, in its order. An operation's answer alone would be lost on a page that has older news of
   * the same document still to take in.
   */
  onChanged: (change: FmChange) => void;
  /** The whole list may be another one, after a scan or with other folders. Only a page that asks for it gets it. */
  onOtherList?: () => void;
  /** Documents or folders lie somewhere else now, or have other names, whoever has done that. */
  onMoved?: (moved: readonly FmMove[]) => void;
  /** The user has put a copy of a chat's file into a folder of their own. */
  onKept?: (copy: FmMove) => void;
  /** Rejects when the file could not be moved. */
  trashItem: (path: string) => Promise<void>;
  /** Answers an empty text, or the system's error. */
  openPath: (path: string) => Promise<string>;
  showItem: (path: string) => void;
  /** Names end in the language that is in use when the file is written. */
  editedSuffix?: () => string;
  convertedSuffix?: () => string;
  /** Without it nothing can be converted but what needs no office program. */
  converter?: LegacyConverter;
  locale?: () => string;
  templateDefaults: (locale: string) => SeedTemplate[] | Promise<SeedTemplate[]>;
  templateDirName?: (locale: string) => string;
  /** Where `documents/worker.ts` was built. */
  documentWorker: string;
  /** Where `watch-worker.ts` was built. */
  watchWorker: string;
  pollMs?: number;
  watchDebounceMs?: number;
  cacheSaveMs?: number;
}
