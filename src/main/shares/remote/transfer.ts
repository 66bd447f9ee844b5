import { open } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { setTimeout as pause } from 'node:timers/promises';
import { MIB } from '../../../shared/units.ts';
import { askFar } from '../../disk/far-folder.ts';
import { sha256Of } from '../../disk/hash.ts';
import { markWeb } from '../../disk/mark-of-the-web.ts';
import { writeThrough } from '../../disk/power-cut.ts';
import { retryHeld } from '../../disk/replace-file.ts';
import { isDiskFull } from '../../disk/room.ts';
import { listedTime, type ShareAnswers } from '../protocol.ts';
import { Refusal, type RemoteError, refusalOf } from '../refusal.ts';
import { type Exchange, networkFault } from './exchange.ts';
import type { Fetched, Job, Jobs } from './jobs.ts';
import { discard, finish, partialPath, resume } from './partial-files.ts';

/** They say nothing against what has come so far: it is tried again, and kept for the next time. */
const PASSING: RemoteError[] = ['busy', 'network', 'timeout', 'offline'];
const isPassing = ({ code }: Refusal) => PASSING.includes(code);

/** Bytes written at once: larger blocks leave the event loop more time for TLS. */
const BLOCK = MIB;

type Content = ShareAnswers['STAT'];

/** Fetches a colleague's document into a folder. It gets its name only when all of it is there and right. */
export function createTransfer(deps: {
  exchange: Pick<Exchange, 'ask'>;
  /** What the document holds now. */
  content: (job: Job) => Promise<Content>;
  jobs: Pick<Jobs, 'tell' | 'advance'>;
  limits: { resumeTries: number; maxRetryWaitMs: number; busyMs: number; spareBytes: number };
  /** Null where the disk doesn't tell. */
  freeBytes: (folder: string) => Promise<number | null>;
  motw?: boolean;
}) {
  const { jobs, limits } = deps;

  async function fetchInto(folder: string, maxSize: number, job: Job): Promise<Fetched> {
    // Somebody may save the document while it is on its way. Then the new one is fetched, once.
    const { partial, mtimeMs } = await fetchPartial(folder, maxSize, job).catch(error => {
      if (error instanceof Refusal && error.code === 'changed') return fetchPartial(folder, maxSize, job);
      throw error;
    });
    // Marked while nobody can open it yet: a scanner may hold a new document for seconds.
    const motw = await markWeb(partial, deps.motw);
    const path = await finish(partial, folder, job.name);
    return { path, name: basename(path), size: job.total, mtimeMs: listedTime(mtimeMs), motw };
  }

  async function fetchPartial(
    folder: string,
    maxSize: number,
    job: Job,
  ): Promise<{ partial: string; mtimeMs: number }> {
    const content = await deps.content(job);
    const { size, mtimeMs, sha256 } = content;
    if (size > maxSize) throw new Refusal('tooBig');
    job.total = size;
    const source = [job.peerId, job.shareId, job.path, size, mtimeMs, sha256];
    const partial = partialPath(folder, job.name, source);
    try {
      while (!(await receiveRest(partial, content, job)));
      await verify(partial, content, job);
      return { partial, mtimeMs };
    } catch (error) {
      // What fails unforeseen, as when a scanner holds the file, says nothing against it either.
      if (error instanceof Refusal && !isPassing(error)) await discard(partial).catch(() => {});
      throw error;
    }
  }

  /** False when the connection broke off and another attempt makes sense. */
  async function receiveRest(partial: string, content: Content, job: Job): Promise<boolean> {
    // Linux knows a folder by heart, also while its server is silent.
    job.received = await retryHeld(() => askFar(partial, () => resume(partial, content.size)));
    const missing = content.size - job.received;
    if (!missing) return true;
    const free = await deps.freeBytes(dirname(partial));
    if (free !== null && free < missing + limits.spareBytes) throw new Refusal('noSpace');
    try {
      await receive(partial, content, job);
      return true;
    } catch (error) {
      const refusal = refusalOf(error);
      if (!isPassing(refusal) || job.signal.aborted || !mayTryAgain(refusal, job)) throw refusal;
      await pause(waitMs(refusal, job.retries), undefined, { signal: job.signal }).catch(() => {});
      job.signal.throwIfAborted();
      return false;
    }
  }

  function mayTryAgain({ code }: Refusal, job: Job): boolean {
    // Somebody waits for a preview, and is told.
    if (code !== 'busy' || job.kind === 'preview') return job.retries++ < limits.resumeTries;
    job.busySince ??= performance.now();
    if (job.state !== 'queued') jobs.tell(job, 'queued');
    return performance.now() - job.busySince < limits.busyMs;
  }

  /** Longer each time, so that a cable may be out for some seconds. */
  const waitMs = ({ code, retryMs = 1_000 }: Refusal, retries: number) =>
    Math.min(code === 'busy' ? Math.max(retryMs, 1_000) : 1_000 * 4 ** (retries - 1), limits.maxRetryWaitMs);

  async function receive(partial: string, { size, mtimeMs }: Content, job: Job): Promise<void> {
    job.hasAsked = true;
    const { peerId, shareId: share, path, received: offset, signal } = job;
    const question = { op: 'GET' as const, share, path, offset, expect: { size, mtimeMs } };
    const { header, connection } = await deps.exchange.ask(peerId, question, signal);
    if (job.state === 'queued') jobs.tell(job, 'downloading');
    job.busySince = undefined;
    let fault: unknown;
    async function* body() {
      try {
        for await (const chunk of connection) {
          if (job.received + chunk.length > size) throw new Refusal('protocol');
          jobs.advance(job, chunk.length);
          yield chunk;
        }
      } catch (error) {
        fault = error; // after all that came before is written
      }
    }
    try {
      if (header.length !== size - offset) throw new Refusal('protocol');
      const file = await retryHeld(() => open(partial, 'a'));
      await pipeline(body, file.createWriteStream({ highWaterMark: BLOCK }));
    } catch (error) {
      throw isDiskFull(error) ? new Refusal('noSpace') : refusalOf(error);
    } finally {
      connection.destroy();
    }
    if (fault) throw networkFault(fault, signal);
    if (job.received < size) throw new Refusal('network');
  }

  async function verify(partial: string, { sha256 }: Content, job: Job): Promise<void> {
    jobs.tell(job, 'verifying');
    const found = await retryHeld(() => sha256Of(partial));
    job.signal.throwIfAborted();
    if (found !== sha256) throw new Refusal('integrity');
    await writeThrough(partial);
  }

  return fetchInto;
}
export type FetchInto = ReturnType<typeof createTransfer>;
