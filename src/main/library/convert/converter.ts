/** Converts old Office documents into new ones with the office programs of this computer. */

import { randomBytes } from 'node:crypto';
import { constants } from 'node:fs';
import { copyFile, mkdir, readdir, rm, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type {
  ConvEngine,
  ConvEngineId,
  ConvFault,
  ConvProgress,
  ConvTarget,
} from '../../../shared/bridge/library.ts';
import { formatOf, MAX_BIN } from '../../../shared/file-formats.ts';
import { splitExtension } from '../../../shared/file-name.ts';
import type { Locale } from '../../../shared/texts.ts';
import { createReload, createTurnsOfEach } from '../../../shared/turns.ts';
import { DAY_MS, HOUR_MS, MIB } from '../../../shared/units.ts';
import { extOf } from '../paths.ts';
import { type Detection, detectEngines, TARGETS } from './engines.ts';
import { killTreeDefault, regQueryDefault, runProcess } from './processes.ts';
import { createResultCache, type Source } from './result-cache.ts';
import { type Environment, type Run, runEngine } from './run-engine.ts';

export interface LegacyConverterDeps extends Partial<Detection> {
  /** Holds results and the folders of running jobs. */
  cacheDir: string;
  /** The interface language. */
  locale: () => Locale;
  onProgress?: (progress: ConvProgress) => void;
  timeoutMs?: number;
  maxInputBytes?: number;
  cacheMaxBytes?: number;
  cacheMaxAgeMs?: number;
  now?: () => number;
  /** Ends an office process that a conversion has left behind. */
  killPid?: (pid: number) => void;
  run?: Run;
  /** What is started in place of a program. */
  launcher?: (program: string, args: string[]) => [program: string, args: string[]];
}

export type ConvResult =
  { ok: true; path: string; engine: ConvEngineId; cached: boolean } | { ok: false; code: ConvFault };

const LONGEST_NAME = 80;

/** The page gives them, and they also name folders. */
export const isJobId = (value: unknown): value is string =>
  typeof value === 'string' && /^[A-Za-z0-9_-]{1,64}$/.test(value);

interface Job {
  id: string;
  signal: AbortSignal;
  source: Source;
  engine: ConvEngine;
  /** When it was queued. */
  since: number;
}

const refused = (code: ConvFault): ConvResult => ({ ok: false, code });
const hex = (bytes: number) => randomBytes(bytes).toString('hex');

export type LegacyConverter = ReturnType<typeof createLegacyConverter>;

export function createLegacyConverter(deps: LegacyConverterDeps) {
  const { env = process.env, platform = process.platform, now = Date.now, killPid = killTreeDefault } = deps;
  const { timeoutMs = 90_000, maxInputBytes = MAX_BIN, run = runProcess } = deps;
  const launched =
    deps.launcher ?? ((program: string, args: string[]): [string, string[]] => [program, args]);
  const environment: Environment = {
    env,
    timeoutMs,
    killPid,
    run: (program, args, options) => run(...launched(program, args), options),
  };
  const jobsFolder = join(deps.cacheDir, 'jobs');
  const results = createResultCache({
    folder: join(deps.cacheDir, 'out'),
    maxBytes: deps.cacheMaxBytes ?? 500 * MIB,
    maxAgeMs: deps.cacheMaxAgeMs ?? 7 * DAY_MS,
    now,
  });
  const jobs = new Map<string, AbortController>();
  /** An office program does one thing at a time. */
  const inTurn = createTurnsOfEach(1);
  let isDisposed = false;

  let found: ConvEngine[] | undefined;
  let detection: Promise<ConvEngine[]> | undefined;

  /** Detects on the first call, and when asked for it. */
  async function engines(refresh = false): Promise<ConvEngine[]> {
    if (found && !refresh) return found;
    detection ??= detectEngines({
      ...deps,
      env,
      platform,
      regQuery: deps.regQuery ?? regQueryDefault,
    }).finally(() => {
      detection = undefined;
    });
    found = await detection;
    return found;
  }
  const engineFor = async (target: ConvTarget) =>
    (await engines()).find(engine => engine.targets.includes(target));

  /** With `cacheOnly` it looks for a result without making one. */
  async function convert(
    real: string,
    target: ConvTarget,
    { jobId, cacheOnly = false }: { jobId?: string; cacheOnly?: boolean } = {},
  ): Promise<ConvResult> {
    if (isDisposed) return refused('cancelled');
    if (typeof real !== 'string' || !real || !TARGETS.includes(target)) return refused('invalid');
    if (formatOf(extOf(real))?.becomes !== target) return refused('unsupported');
    const id = isJobId(jobId) ? jobId : `j${hex(6)}`;
    if (jobs.has(id)) return refused('invalid');
    // Taken before the first wait: no second job gets this id, and the job can be cancelled from here on.
    const abort = new AbortController();
    jobs.set(id, abort);
    try {
      const stats = await stat(real).catch(() => null);
      if (!stats) return refused('notFound');
      if (!stats.isFile()) return refused('invalid');
      if (stats.size > maxInputBytes) return refused('tooBig');
      const engine = await engineFor(target);
      if (!engine) return refused('noEngine');
      const { size, mtimeMs } = stats;
      const source = { path: real, size, mtimeMs, target, engine: engine.id, locale: deps.locale() };
      const known = await results.find(source);
      if (known) return { ok: true, path: known, engine: engine.id, cached: true };
      if (cacheOnly) return refused('notCached');
      if (abort.signal.aborted) return refused('cancelled');
      const job: Job = { id, signal: abort.signal, source, engine, since: now() };
      tell(job, 'queued');
      const result = await inTurn(engine.id, () => runJob(job));
      void cleanup();
      return result;
    } finally {
      jobs.delete(id);
    }
  }

  function tell({ id, engine, since }: Job, phase: ConvProgress['phase']): void {
    try {
      deps.onProgress?.({
        jobId: id,
        phase,
        engine: engine.id,
        elapsedMs: phase === 'queued' ? 0 : now() - since,
      });
    } catch {
      // Whoever listens can't keep a job from its end.
    }
  }

  async function runJob(job: Job): Promise<ConvResult> {
    const folder = join(jobsFolder, `${job.id}-${hex(4)}`);
    const result = job.signal.aborted
      ? refused('cancelled')
      : await work(job, folder).catch(() => refused('engineFailed'));
    tell(job, result.ok ? 'done' : result.code === 'cancelled' ? 'cancelled' : 'error');
    await rm(folder, { recursive: true, force: true, maxRetries: 3, retryDelay: 200 }).catch(() => {}); // `cleanup` will
    return result;
  }

  async function work(job: Job, folder: string): Promise<ConvResult> {
    const { signal, engine, source } = job;
    const { path, target, locale } = source;
    const { base, extension } = splitExtension(basename(path));
    // Its name may stand in the text, as a field. But Office can't open a long path, and no workbook with brackets.
    const isOpened = base.length <= LONGEST_NAME && !(target === 'xlsx' && /[[\]]/.test(base));
    const name = isOpened ? base : 'input';
    const input = join(folder, 'in', name + extension);
    const outFolder = join(folder, 'out');
    const output = join(outFolder, `${name}.${target}`);
    for (const needed of [dirname(input), outFolder]) await mkdir(needed, { recursive: true });
    tell(job, 'copy');
    // The program never sees the user's file.
    await copyFile(path, input, constants.COPYFILE_EXCL);
    tell(job, 'convert');
    const fault = await runEngine(
      { engine, target, locale, folder, input, outFolder, output, signal },
      environment,
    );
    if (fault) return refused(fault);
    return { ok: true, path: await results.store(source, output), engine: engine.id, cached: false };
  }

  /** Results that are too many or too old, and the folders of jobs that a crash has left behind. */
  const cleanup = createReload(async () => {
    const time = now();
    await results.trim();
    for (const name of await readdir(jobsFolder).catch(() => [])) {
      if (jobs.has(name.replace(/-[0-9a-f]{8}$/, ''))) continue;
      const folder = join(jobsFolder, name);
      const stats = await stat(folder).catch(() => null);
      if (stats && time - stats.mtimeMs > HOUR_MS)
        await rm(folder, { recursive: true, force: true }).catch(() => {});
    }
  });

  return {
    engines,
    convert,
    /** False when there is no such job. */
    cancel(jobId: string): boolean {
      jobs.get(jobId)?.abort();
      return jobs.has(jobId);
    },
    cleanup,
    dispose(): void {
      isDisposed = true;
      for (const job of jobs.values()) job.abort();
    },
    running: () => jobs.size,
  };
}
