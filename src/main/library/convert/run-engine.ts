/** One run of an office program over a private copy of the document. */
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { ConvEngine, ConvFault, ConvTarget } from '../../../shared/bridge/library.ts';
import type { Locale } from '../../../shared/texts.ts';
import { libreOfficeArguments, settingsFor, writeProfile } from './libre-office.ts';
import { encodePs, OFFICE_PS } from './office-script.ts';
import type { ProcessResult, RunOptions } from './processes.ts';
import { isPackage } from './result-cache.ts';

export type Run = (program: string, args: string[], options: RunOptions) => Promise<ProcessResult>;

interface EngineJob {
  engine: ConvEngine;
  target: ConvTarget;
  locale: Locale;
  /** The job's own folder, with everything that belongs to it. */
  folder: string;
  input: string;
  outFolder: string;
  output: string;
  signal: AbortSignal;
}
export interface Environment {
  env: NodeJS.ProcessEnv;
  timeoutMs: number;
  run: Run;
  killPid: (pid: number) => void;
}

/** Answers why there is no result, or nothing when it lies at `output`. */
export async function runEngine(job: EngineJob, on: Environment): Promise<ConvFault | null> {
  const { signal, output } = job;
  const isOffice = job.engine.id === 'msoffice';
  const ended = await (isOffice ? runMicrosoftOffice(job, on) : runLibreOffice(job, on));
  if (ended.aborted || signal.aborted) return 'cancelled';
  if (ended.timedOut) return 'timeout';
  if (isOffice && ended.stdout.includes('ERR:appBusy')) return 'appBusy';
  if (isOffice && WRONG_PASSWORD.test(ended.stdout)) return 'protected';
  if (await isPackage(output)) return null;
  return ended.code === 0 ? 'noOutput' : 'engineFailed';
}
const WRONG_PASSWORD = /ERR:800A1520/i;

const OUTPUT_TRIES = 40;
const OUTPUT_PAUSE_MS = 250;

/** Where the user's language isn't installed, LibreOffice finds no file whose name has more than plain letters. */
const withAllLetters = ({ LC_ALL, ...env }: NodeJS.ProcessEnv): NodeJS.ProcessEnv => ({
  ...env,
  ...(LC_ALL && { LANG: LC_ALL }),
  LC_CTYPE: 'C.UTF-8',
});

async function runLibreOffice(job: EngineJob, { env, timeoutMs, run }: Environment): Promise<ProcessResult> {
  const { folder, signal, locale } = job;
  const profile = join(folder, 'profile');
  await writeProfile(profile, settingsFor(locale));
  const ended = await run(job.engine.path, libreOfficeArguments({ ...job, profile }), {
    env: { ...withAllLetters(env), SAL_USE_VCLPLUGIN: 'svp' },
    cwd: folder,
    timeoutMs,
    signal,
  });
  // On Windows the program may end while another one of its own still writes.
  let size = -1;
  for (let tries = 0; ended.code === 0 && tries < OUTPUT_TRIES && !signal.aborted; tries++) {
    const found = await stat(job.output).catch(() => null);
    if (found && (!tries || found.size === size)) break;
    size = found?.size ?? -1;
    await pause(OUTPUT_PAUSE_MS, null, { signal }).catch(() => {}); // cancelled
  }
  return ended;
}

/** What the script is told of a target: the program's name, and Office's own number of the format. */
const OFFICE_APP: Record<ConvTarget, string> = { docx: 'word', xlsx: 'excel', pptx: 'powerpoint' };
const OFFICE_FMT: Record<ConvTarget, string> = { docx: '16', xlsx: '51', pptx: '24' };

async function runMicrosoftOffice(job: EngineJob, on: Environment): Promise<ProcessResult> {
  const env = {
    ...on.env,
    TALVERO_CV_SRC: job.input,
    TALVERO_CV_DST: job.output,
    TALVERO_CV_APP: OFFICE_APP[job.target],
    TALVERO_CV_FMT: OFFICE_FMT[job.target],
  };
  const script = ['-EncodedCommand', encodePs(OFFICE_PS)];
  const quietly = ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-WindowStyle', 'Hidden'];
  const started = new Set<number>();
  let output = '';
  const ended = await on.run(job.engine.path, [...quietly, ...script], {
    env,
    cwd: job.folder,
    timeoutMs: on.timeoutMs,
    signal: job.signal,
    onStdout(text) {
      output += text;
      // Half a number would be that of somebody else's process.
      for (const [, pid] of output.matchAll(/PID:(\d{1,7})\r?\n/g)) started.add(Number(pid));
    },
  });
  if (ended.timedOut || ended.aborted) for (const pid of started) if (pid > 0) on.killPid(pid);
  return ended;
}
