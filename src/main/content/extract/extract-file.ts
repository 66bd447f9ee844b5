import { createIdleEngine, ProcessEnded } from '../../assistant/engine-process.ts';
import type { IndexLimits } from '../deps.ts';
import { SHEET_EXTS } from './formats.ts';
import type { ExtractError, ExtractResult } from './result.ts';

export interface ReadingTask {
  /** The file's real path, which was checked. */
  real: string;
  ext: string;
  maxBytes: number;
  /** UTF-16 units. */
  maxChars: number;
  maxPdfPages: number;
}
export interface ReadingAnswer {
  result: ExtractResult;
  /** What the process holds now. */
  megabytes: number;
}

/** Long enough for a document to be embedded, after which the next one is read. */
const IDLE_MS = 60_000;
/** After a large document it is better to begin anew than to keep so much. */
const TIRED_MEGABYTES = 400;
/** How a process ends that `worker.ts` has killed for its memory; Windows knows no signals. */
const KILLED = ['SIGKILL', 1];

/**
 * Reads the text of documents in a process of their own: it may take seconds, and whatever a hostile document does, only
 * its own reading ends. `program` is where `worker.ts` was built.
 */
export function createExtractor(program: string, limits: IndexLimits) {
  const reader = createIdleEngine<ReadingTask, ReadingAnswer>(program, IDLE_MS);
  const { maxFileBytes, maxSheetBytes, maxPdfPages, fileTimeoutMs } = limits;

  return {
    async read(real: string, ext: string, maxChars: number, signal?: AbortSignal): Promise<ExtractResult> {
      const maxBytes = SHEET_EXTS.has(ext) ? Math.min(maxSheetBytes, maxFileBytes) : maxFileBytes;
      const ending = AbortSignal.any([AbortSignal.timeout(fileTimeoutMs), ...(signal ? [signal] : [])]);
      try {
        const answer = await reader.ask({ real, ext, maxBytes, maxChars, maxPdfPages }, ending);
        if (answer.megabytes > TIRED_MEGABYTES) reader.dispose();
        return answer.result;
      } catch (error) {
        return { ok: false, error: ending.aborted ? 'timeout' : reasonOf(error) };
      }
    },
    dispose: reader.dispose,
  };
}

export type Extractor = ReturnType<typeof createExtractor>;

const reasonOf = (error: unknown): ExtractError =>
  error instanceof ProcessEnded && KILLED.includes(error.by!) ? 'tooBig' : 'corrupt';
