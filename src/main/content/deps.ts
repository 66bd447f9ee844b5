import type { AiResult } from '../../shared/bridge/assistant.ts';
import { type DocIndexStatus, type IndexPause, MAX_INDEXED_BYTES } from '../../shared/bridge/content.ts';
import type { FmFile, FmRoot } from '../../shared/bridge/library.ts';
import { MIB } from '../../shared/units.ts';

/** Turns texts into vectors without sending them beyond the office network. */
export interface DocEmbedder {
  /** Names the space of its vectors: those made under different keys are never compared. */
  key: string;
  kind: 'builtin' | 'local';
  /** One vector for each text, in their order. */
  embed(
    texts: string[],
    options?: { signal?: AbortSignal; timeoutMs?: number },
  ): Promise<AiResult<{ vectors: number[][] }>>;
}
/** Why there is no such embedder now. */
export interface NoEmbedder {
  error: IndexPause;
}

export type IndexedFile = Pick<FmFile, 'id' | 'path' | 'name' | 'ext' | 'size' | 'mtimeMs' | 'rootId'>;

/** What the index needs of the rest of the program. */
export interface DocIndexDeps {
  /** The user-data folder; the index has a folder of its own in it. */
  dataDir: string;
  library: {
    scan: () => Promise<Iterable<IndexedFile>>;
    getRoots: () => Promise<Pick<FmRoot, 'id' | 'path' | 'enabled'>[]>;
    /** A document that the user may see, by its real path; else null. */
    locate: (path: unknown) => Promise<Pick<FmFile, 'path' | 'name' | 'ext' | 'rootId'> | null>;
  };
  /** Asked again before each file and each search, since the settings may change at any time. */
  embedder: () => DocEmbedder | NoEmbedder;
  onStatus: (status: DocIndexStatus) => void;
  /** Where `extract/worker.ts` was built. */
  extractWorker: string;
  /** That of the window. */
  locale?: () => string;
  limits?: Partial<IndexLimits>;
  throttleMs?: number;
  retryMs?: number;
}

export const DEFAULT_LIMITS = {
  maxFileBytes: MAX_INDEXED_BYTES,
  maxSheetBytes: 15 * MIB,
  maxChunksPerFile: 300,
  maxTotalChunks: 60_000,
  maxPdfPages: 1500,
  /** Lengths count UTF-16 units. */
  chunkChars: 1800,
  /** A longer paragraph is cut. */
  chunkMax: 2400,
  overlapChars: 220,
  /** Passages per call of the embedder. */
  embedBatch: 8,
  fileTimeoutMs: 90_000,
};
export type IndexLimits = typeof DEFAULT_LIMITS;
