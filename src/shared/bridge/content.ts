/** What stands inside the library's documents: on the page `fm.index` finds it, `fm.ai` reads one document. */
import type { DocConsent, DocLoc, WorkItem } from '../assistant.ts';
import { MIB } from '../units.ts';
import { op, type Result, stream } from './entry.ts';

/** Larger documents aren't read. */
export const MAX_INDEXED_BYTES = 30 * MIB;

/** Why the index waits; each has a text of its own but "scanFailed". */
export type IndexPause =
  | 'aiOff'
  | 'noModel'
  | 'cloudNoLocal'
  | 'noUrl'
  | 'localNotPrivate'
  | 'embedFail'
  | 'diskFull'
  | 'scanFailed';

export interface DocIndexStatus {
  enabled: boolean;
  /** The library's roots that are searched. */
  roots: string[];
  files: number;
  /** Passages of all files. */
  chunks: number;
  skipped: number;
  errors: number;
  pending: number;
  done: number;
  total: number;
  running: boolean;
  /** The file that is being read. */
  current: string | null;
  paused: IndexPause | null;
  embedder: 'builtin' | 'local' | null;
  /** The index is full, and some documents are not in it. */
  limitHit: boolean;
  lastRunAt: number;
  problems: { name: string; reason: string }[];
}

export interface DocSearchHit {
  fileId: string;
  path: string;
  name: string;
  ext: string;
  rootId: string;
  loc: DocLoc | null;
  snippet: string;
  /** Where the words stand in the snippet: start and end of each. */
  hl: [number, number][];
  score: number;
  /** How near its meaning is to the question's. */
  cos: number;
  /** How much it says of the question's words, from 0 to 1. */
  lex: number;
  /** The question tells the code of this document; only for the assistant. */
  isNamed?: boolean;
  /** The whole passage, only for the assistant. */
  text?: string;
  /** What its document begins with, or what the columns of its table are called; only for the assistant, too. */
  head?: string;
}
export type DocSearchResult = Result<{
  /** By meaning, or by words alone while no model can be asked. */
  mode: 'semantic' | 'keyword';
  results: DocSearchHit[];
  indexedFiles: number;
}>;

/** A refusal tells the status too, where it can. */
export type IndexChanged =
  { ok: true; status: DocIndexStatus } | { ok: false; error: string; status?: DocIndexStatus };

export const index = {
  status: op<() => DocIndexStatus>(),
  setEnabled: op<(on: boolean) => IndexChanged>(),
  setRoots: op<(rootIds: string[]) => IndexChanged>(),
  /** Reads again what failed or was skipped. */
  reindex: op<() => IndexChanged>(),
  /** Deletes the index from the disk and turns it off. */
  clear: op<() => IndexChanged>(),
  search: op<(query: string, options?: { k?: number; rootIds?: string[] }) => DocSearchResult>(),
  onProgress: stream<DocIndexStatus>(),
};

export type DocAiKind = 'summary' | 'translate' | 'tasks';
export type DocAiResult = Result<{
  kind: DocAiKind;
  /** Of a summary or translation. */
  text?: string;
  items?: WorkItem[];
  /** Only the beginning, `usedChars` of `totalChars`, went to the model. */
  truncated: boolean;
  usedChars: number;
  totalChars: number;
  parts: number;
  name: string;
  /** The document was too long to be read to its end. */
  extractTruncated: boolean;
  /** Made up by the demo. */
  demo?: true;
}>;
export type DocAiEvent = { streamId: string } & (
  | { token: string; step?: undefined }
  | { step: number; total: number; token?: undefined }
);

export const documentAi = {
  run: op<
    (
      streamId: string,
      kind: DocAiKind,
      path: string,
      options?: { lang?: string; consent?: DocConsent },
    ) => DocAiResult
  >(),
  cancel: op<(streamId: string) => true>(),
  onEvent: stream<DocAiEvent>(),
};
