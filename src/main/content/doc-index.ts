import type { DocIndexStatus, DocSearchResult, IndexChanged } from '../../shared/bridge/content.ts';
import type { FmChange } from '../../shared/bridge/library.ts';
import type { FileText } from './extract/result.ts';

/** Finds passages of the user's documents by what they mean. Off until the user turns it on. */
export interface DocIndex {
  status(): DocIndexStatus;
  setEnabled(on: unknown): Promise<IndexChanged>;
  setRoots(rootIds: unknown): Promise<IndexChanged>;
  reindex(): Promise<IndexChanged>;
  /** Deletes the index from the disk and turns it off. */
  clear(): Promise<IndexChanged>;
  /** With `withText` each hit holds its whole passage. */
  search(
    query: unknown,
    options?: { k?: unknown; rootIds?: unknown; withText?: boolean },
  ): Promise<DocSearchResult>;
  /** The text of one document of the library, whether or not the index is on. */
  extractFile(path: unknown, options?: { signal?: AbortSignal; maxChars?: number }): Promise<FileText>;
  /** Hears of each change of the library. */
  onFmChanged(change: FmChange): void;
  /** Looks for something to do after a while. The latest call counts. */
  kick(delayMs?: number): void;
  start(delayMs?: number): void;
  dispose(): void;
  /** Resolves when there is nothing left to do, and all is saved. */
  idle(): Promise<void>;
  flush(): Promise<void>;
}
