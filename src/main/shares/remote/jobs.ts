import { randomBytes } from 'node:crypto';
import type { RemoteJob } from '../../../shared/bridge/shares.ts';
import { createTurnsOfEach } from '../../../shared/turns.ts';
import { Refusal, type RemoteError, refusalOf } from '../refusal.ts';
import { type Answer, refused } from './answer.ts';
import { networkFault } from './exchange.ts';

const PROGRESS_EVERY_MS = 200;
const MAX_JOBS = 200;
const JOBS_KEPT = 100;

export const hex = (bytes: number) => randomBytes(bytes).toString('hex');

/** A document in a colleague's share. */
export interface RemoteFile {
  peerId: string;
  shareId: string;
  /** From the shared folder on. */
  path: string;
  /** The last part of the path. */
  name: string;
}
/** One that is being fetched. */
export interface Job extends RemoteFile, Omit<RemoteJob, 'error' | 'file'> {
  /** Aborted with the reason for which the job ends. */
  signal: AbortSignal;
  /** Some of the content was asked for, which the log should tell. */
  hasAsked: boolean;
  /** How often it was tried again after it broke off. */
  retries: number;
  /** Since when the colleague has had no time for it. */
  busySince?: number;
}
export interface Fetched {
  path: string;
  /** The last part of the path: other documents may have had the same name. */
  name: string;
  size: number;
  /** When the colleague had saved it, as lists tell it. */
  mtimeMs: number;
  /** Whether the file says that it came from another computer. */
  motw: boolean;
}
interface Entry {
  job: Job;
  abort: AbortController;
  done: Promise<Answer<Fetched>>;
}
export type Started = Pick<Job, 'jobId' | 'signal'> & Pick<Entry, 'done'>;

/** What is being fetched, a few documents at a time from each colleague, and what became of the last ones. */
export function createJobs(deps: {
  perPeer: number;
  onProgress?: (progress: RemoteJob) => void;
  log: (job: Job, result: RemoteError | 'ok') => void;
}) {
  const entries = new Map<string, Entry>();
  const inTurn = createTurnsOfEach(deps.perPeer);
  const toldAt = new WeakMap<Job, number>();

  function tell(job: Job, state: Job['state'], error?: RemoteError): void {
    job.state = state;
    toldAt.set(job, performance.now());
    deps.onProgress?.({ ...publicPart(job), ...(error && { error }) });
  }

  /** More of the content has come. */
  function advance(job: Job, bytes: number): void {
    job.received += bytes;
    if (performance.now() - toldAt.get(job)! >= PROGRESS_EVERY_MS) tell(job, job.state);
  }

  async function run(job: Job, fetch: (job: Job) => Promise<Fetched>): Promise<Answer<Fetched>> {
    try {
      tell(job, 'downloading');
      const fetched = await fetch(job);
      job.received = fetched.size;
      deps.log(job, 'ok');
      tell(job, 'done');
      prune();
      return { ok: true, ...fetched };
    } catch (error) {
      return fail(job, error);
    }
  }

  function fail(job: Job, error: unknown): Answer<never> {
    const refusal = job.signal.aborted ? networkFault(error, job.signal) : refusalOf(error);
    const { code } = refusal;
    // Of a file that was complete already nothing was asked for, but that it is wrong must be told.
    if (job.hasAsked || code === 'integrity') deps.log(job, code);
    tell(job, code === 'cancelled' ? 'cancelled' : 'failed', code);
    prune();
    return refused(refusal);
  }

  function prune(): void {
    if (entries.size <= MAX_JOBS) return;
    for (const [id, { job }] of entries) {
      if (entries.size <= JOBS_KEPT) return;
      if (isOver(job)) entries.delete(id);
    }
  }

  function end({ job, abort }: Entry, reason: RemoteError): boolean {
    if (isOver(job)) return false;
    abort.abort(new Refusal(reason));
    return true;
  }

  return {
    tell,
    advance,
    /** `fetch` runs when it is the job's turn. */
    start(kind: Job['kind'], file: RemoteFile, fetch: (job: Job) => Promise<Fetched>): Started {
      const abort = new AbortController();
      const job: Job = {
        ...file,
        kind,
        jobId: `j_${hex(8)}`,
        state: 'queued',
        received: 0,
        total: 0,
        signal: abort.signal,
        hasAsked: false,
        retries: 0,
      };
      const done = new Promise<Answer<Fetched>>(resolve => {
        const endWaiting = () => resolve(fail(job, job.signal.reason));
        job.signal.addEventListener('abort', endWaiting);
        const begin = async () => {
          if (isOver(job)) return;
          job.signal.removeEventListener('abort', endWaiting);
          resolve(await run(job, fetch));
        };
        // Somebody waits for a preview, but not for all that was to be downloaded before.
        void inTurn(job.peerId, begin, kind === 'preview');
      });
      entries.set(job.jobId, { job, abort, done });
      return { jobId: job.jobId, signal: job.signal, done };
    },
    /** False for one that is over or was never there. */
    cancel: (jobId: unknown): boolean => {
      const entry = entries.get(jobId as string);
      return !!entry && end(entry, 'cancelled');
    },
    /** What has come of a download stays for the next time. */
    stop: () => {
      for (const entry of entries.values()) end(entry, 'network');
    },
    result: (jobId: string) => entries.get(jobId)?.done,
    list: (): RemoteJob[] => [...entries.values()].map(({ job }) => publicPart(job)),
    /** Whether a document of this name is on its way. */
    isFetching: (name: string): boolean =>
      [...entries.values()].some(({ job }) => job.name === name && !isOver(job)),
  };
}
export type Jobs = ReturnType<typeof createJobs>;

const isOver = ({ state }: Job) => state === 'done' || state === 'failed' || state === 'cancelled';

const publicPart = ({ jobId, kind, peerId, name, state, received, total }: Job): RemoteJob => ({
  jobId,
  kind,
  peerId,
  name,
  state,
  received,
  total,
});
