import type { DocLoc } from '../../../shared/assistant.ts';
import type { DocIndexStatus } from '../../../shared/bridge/content.ts';

export type FileStatus = 'ok' | 'empty' | 'skip' | 'error';

/** What the index knows of a document. It never changes: another one takes its place. */
export interface IndexFileRecord {
  /** The library's id of the file. */
  id: string;
  path: string;
  rootId: string;
  name: string;
  ext: string;
  /** As they were when the document was read; a size of -1 has it read again. */
  size: number;
  mtimeMs: number;
  status: FileStatus;
  /** Why there is no text of it, or "truncated" when there is more than is known. */
  reason?: string;
  /** When this was found out. */
  at: number;
  /** Passages. Each has a place, a scale and a norm, and the bytes of its vector. */
  n: number;
  locs: readonly (DocLoc | null)[];
  scales: readonly number[];
  norms: readonly number[];
  vectors: Int8Array;
  /** Of its name and of each passage, as `numbersOf` has them. */
  words: Uint16Array;
}

/** Of a document without passages. */
export const NO_PASSAGES = {
  n: 0,
  locs: [],
  scales: [],
  norms: [],
  vectors: new Int8Array(),
  words: new Uint16Array(),
} as const;

export type IndexSummary = Pick<DocIndexStatus, 'files' | 'chunks' | 'skipped' | 'errors' | 'problems'>;

/** Why a search doesn't find all that a document says: the user would think that it isn't there. */
function problemOf({ status, reason }: IndexFileRecord): string | undefined {
  if (status === 'error') return reason ?? 'failed';
  if (status === 'skip') return reason === 'unsupported' ? undefined : (reason ?? 'skip');
  return status === 'empty' ? 'empty' : reason;
}

const MAX_PROBLEMS = 100;
const COUNTED = { ok: 'files', empty: 'skipped', skip: 'skipped', error: 'errors' } as const;

/** All records in the order in which their documents came in, counted as they change. */
export class IndexRecords {
  /** Who made the vectors, and how many numbers each has; empty and 0 as long as there are none. */
  embKey = '';
  dim = 0;
  /** Of the words on the disk; 0 when there were none. */
  wordsVersion = 0;
  /** Each word that some text has or had. */
  readonly words = new Set<string>();
  readonly #records = new Map<string, IndexFileRecord>();
  readonly #counts = { files: 0, chunks: 0, skipped: 0, errors: 0 };
  readonly #problems = new Map<string, { name: string; reason: string }>();

  get chunks(): number {
    return this.#counts.chunks;
  }
  get(id: string): IndexFileRecord | undefined {
    return this.#records.get(id);
  }
  all(): IndexFileRecord[] {
    return [...this.#records.values()];
  }

  /** Answers the record that was there before. */
  set(record: IndexFileRecord): IndexFileRecord | undefined {
    const before = this.#records.get(record.id);
    if (before) this.#count(before, -1);
    this.#records.set(record.id, record);
    this.#count(record, 1);
    const problem = problemOf(record);
    if (problem) this.#problems.set(record.id, { name: record.name, reason: problem });
    return before;
  }

  delete(id: string): IndexFileRecord | undefined {
    const before = this.#records.get(id);
    if (before) this.#count(before, -1);
    this.#records.delete(id);
    return before;
  }

  summary(): IndexSummary {
    return { ...this.#counts, problems: [...this.#problems.values()].slice(-MAX_PROBLEMS).reverse() };
  }

  #count({ id, status, n }: IndexFileRecord, by: 1 | -1): void {
    this.#counts[COUNTED[status]] += by;
    this.#counts.chunks += by * n;
    if (by < 0) this.#problems.delete(id);
  }
}
