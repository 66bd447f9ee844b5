import { type ZipEntry, ZipError, type ZipFault, type ZipPackage } from '../../../shared/office/zip.ts';
import { MIB } from '../../../shared/units.ts';
import { askWorker } from '../ask-worker.ts';
import { LIM, XrError } from './limits.ts';
import { copyToSend } from './pace.ts';
import type { Pkg } from './package.ts';
import { parseSST, type SheetOptions, scanSheet } from './scan.ts';

/** What large parts are read for. */
const JOBS = { sheet: scanSheet, texts: parseSST };
type Job = keyof typeof JOBS;
type Result<J extends Job> = Awaited<ReturnType<(typeof JOBS)[J]>>;

export const work = <J extends Job>(zip: ZipPackage, entry: ZipEntry, job: J, options: SheetOptions) =>
  JOBS[job](zip, entry, options) as Promise<Result<J>>;

/** What the page and the worker tell each other. */
export interface Order {
  entry: ZipEntry;
  /** How many bytes it may unpack to. */
  left: number;
  job: Job;
  options: SheetOptions;
}
export type Answer = { result: Result<Job>; used: number } | { fault: string };

/** A smaller part is read before a worker would have started. */
const LARGE = 2 * MIB;

/**
 * Reads a part beside the page when it's large, so that nothing is held up; a worker reads it by itself. Null when the
 * part is missing.
 */
export async function readLargePart<J extends Job>(
  { zip }: Pkg,
  path: string,
  job: J,
  options: SheetOptions = { shared: 0, date1904: false },
): Promise<Result<J> | null> {
  const entry = zip.entry(path);
  if (!entry) return null;
  if (entry.size < LARGE || !('document' in globalThis)) return work(zip, entry, job, options);
  if (entry.size > LIM.part) throw new ZipError('tooBig', path);
  const packed = await copyToSend(entry.packed); // else the whole package would be copied with it
  const order: Order = { entry: { ...entry, packed }, left: LIM.total - zip.used, job, options };
  const answer = await askWorker<Answer>('sheet-worker.js', order, [packed.buffer]);
  if ('fault' in answer)
    throw answer.fault === 'timeout' ? new XrError('timeout') : new ZipError(answer.fault as ZipFault, path);
  zip.used += answer.used;
  return answer.result as Result<J>;
}
