/** A program of its own that reads the text of documents; `extract-file.ts` asks it. */

import { MIB } from '../../../shared/units.ts';
import { codeOf } from '../../disk/errors.ts';
import { retryHeld } from '../../disk/replace-file.ts';
import { performTasks } from '../../engine-process.ts';
import { Refusal } from '../../library/answer.ts';
import { readChecked } from '../../library/open.ts';
import { chunkSegments } from './chunks.ts';
import type { ReadingAnswer, ReadingTask } from './extract-file.ts';
import { extractText } from './extract-text.ts';
import type { ExtractResult } from './result.ts';

/** Real documents took up to 240 MB, and a small one can unpack to gigabytes. */
const MOST_MEGABYTES = 1200;

process.on('uncaughtException', () => process.exit(2)); // the libraries' own mistakes

async function read({ real, maxBytes, ext, ...options }: ReadingTask): Promise<ExtractResult> {
  try {
    // A virus scanner may hold the file for a moment.
    const { bytes } = await retryHeld(() => readChecked({ real }, maxBytes));
    return await extractText(bytes, ext, options);
  } catch (error) {
    if (!(error instanceof Refusal)) return { ok: false, error: codeOf(error) ? 'read' : 'corrupt' };
    return { ok: false, error: error.code === 'tooBig' ? 'tooBig' : 'denied' };
  }
}

async function answer(task: ReadingTask): Promise<ReadingAnswer> {
  const text = await read(task);
  const megabytes = process.memoryUsage.rss() / MIB;
  if (!text.ok || !task.passages) return { result: text, megabytes };
  const { chunks, truncated } = chunkSegments(text.segs, task.passages);
  return { result: { ok: true, chunks, truncated: truncated || text.truncated }, megabytes };
}

performTasks(answer, { mostBytes: MOST_MEGABYTES * MIB });
