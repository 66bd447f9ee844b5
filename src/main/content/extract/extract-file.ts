import { formatOf } from '../../../shared/file-formats.ts';
import { codeOf } from '../../disk/errors.ts';
import { createIdleEngine, ProcessEnded } from '../../engine-process.ts';
import { within } from '../../patience.ts';
import type { IndexLimits } from '../deps.ts';
import type { ChunkLimits, DocChunk } from './chunks.ts';
import type { ExtractError, ExtractResult } from './result.ts';

export interface ReadingTask {
  /** The file's real path, which was checked. */
  real: string;
  ext: string;
  maxBytes: number;
  /** UTF-16 units. */
  maxChars: number;
  maxPdfPages: number;
  locale?: string | undefined;
  /** Cuts the text into passages. */
  passages?: ChunkLimits;
}
export interface ReadingAnswer {
  result: ExtractResult | PassagesResult;
  /** What the process holds now. */
  megabytes: number;
}

type PassagesResult =
  { ok: true; chunks: DocChunk[]; truncated: boolean } | { ok: false; error: ExtractError };

/** Long enough for a document to be embedded, after which the next one is read. */
const IDLE_MS = 60_000;
/** A little more text than fits, since passages overlap. */
const SPARE = 1.2;
/** After a large document it is better to begin anew than to keep so much. */
const TIRED_MEGABYTES = 400;
/** How a process ends that `worker.ts` has killed for its memory; Windows knows no signals. */
const KILLED = ['SIGKILL', 1];

/**
 * Reads the text of documents in a process of their own: it may take seconds, and whatever a hostile document does, only
 * its own reading ends. `program` is where `worker.ts` was built.
 */
export function createExtractor(program: string, limits: IndexLimits, locale?: () => string) {
  const reader = createIdleEngine<ReadingTask, ReadingAnswer>(program, IDLE_MS);
  const { maxFileBytes, maxSheetBytes, maxPdfPages, fileTimeoutMs } = limits;
  const { chunkChars, chunkMax, overlapChars } = limits;

  type Wanted = Pick<ReadingTask, 'real' | 'ext' | 'maxChars' | 'passages'>;

  async function ask(wanted: Wanted, signal?: AbortSignal): Promise<ReadingAnswer['result']> {
    const maxBytes =
      formatOf(wanted.ext)?.view === 'xlsx' ? Math.min(maxSheetBytes, maxFileBytes) : maxFileBytes;
    const ending = within(fileTimeoutMs, signal);
    try {
      const answer = await reader.ask({ ...wanted, maxBytes, maxPdfPages, locale: locale?.() }, ending);
      if (answer.megabytes > TIRED_MEGABYTES) reader.dispose();
      return answer.result;
    } catch (error) {
      return { ok: false, error: ending.aborted ? 'timeout' : reasonOf(error) };
    }
  }

  return {
    read: (real: string, ext: string, maxChars: number, signal?: AbortSignal) =>
      ask({ real, ext, maxChars }, signal) as Promise<ExtractResult>,
    /** The same in passages for the index. */
    readPassages: (real: string, ext: string, maxChunks: number, signal: AbortSignal) =>
      ask(
        {
          real,
          ext,
          maxChars: limits.maxChunksPerFile * limits.chunkChars * SPARE,
          passages: { chunkChars, chunkMax, overlapChars, maxChunks },
        },
        signal,
      ) as Promise<PassagesResult>,
    dispose: reader.dispose,
  };
}

export type Extractor = ReturnType<typeof createExtractor>;

function reasonOf(error: unknown): ExtractError {
  if (error instanceof ProcessEnded) return KILLED.includes(error.by!) ? 'tooBig' : 'corrupt';
  return codeOf(error) ? 'read' : 'corrupt'; // the process couldn't be started
}
