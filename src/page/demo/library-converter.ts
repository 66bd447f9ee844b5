/** A converter for the demo's old documents, as slow as a real one. */
import type { ConvFault, ConvProgress, ConvTarget, FmFailure, FmFile } from '../../shared/bridge/library.ts';
import { extensionOf } from '../../shared/file-formats.ts';
import type { Answers } from './answers.ts';

const TARGETS: Record<string, ConvTarget | undefined> = { doc: 'docx', xls: 'xlsx' };
const targetOf = (path: string) => TARGETS[extensionOf(path)];
const JOB_MS = 1500;
const engine = 'msoffice';
const refused = (code: ConvFault): FmFailure => ({ ok: false, error: 'failed', code });

interface Deps {
  onProgress: (progress: ConvProgress) => void;
  /** The new content of an old document. */
  content: (target: ConvTarget) => Promise<Uint8Array>;
  /** Puts a new document beside the old one; nothing for one that isn't listed. */
  create: (path: string, target: ConvTarget, bytes: Uint8Array) => FmFile | undefined;
  mtimeMs: number;
}

export function createConverter({ onProgress, content, create, mtimeMs }: Deps): Answers['fm']['convert'] {
  const converted = new Set<string>();
  const tokens = new Map<string, ConvTarget>();
  let previews = 0;
  /** What ends a running job, by its id. */
  const jobs = new Map<string, () => void>();

  /** False when it was cancelled. */
  function run(jobId = `job-${Date.now()}`): Promise<boolean> {
    const tell = (phase: ConvProgress['phase'], elapsedMs: number) =>
      onProgress({ jobId, phase, engine, elapsedMs });
    tell('convert', 0);
    return new Promise(settle => {
      const end = (isDone: boolean) => {
        clearTimeout(timer);
        jobs.delete(jobId);
        if (isDone) tell('done', JOB_MS);
        settle(isDone);
      };
      const timer = setTimeout(() => end(true), JOB_MS);
      jobs.set(jobId, () => end(false));
    });
  }

  return {
    engines: () => ({
      ok: true,
      engines: [
        { id: engine, label: 'Microsoft Office', version: '16', path: '', targets: ['docx', 'xlsx', 'pptx'] },
      ],
      byTarget: { docx: engine, xlsx: engine, pptx: engine },
      basic: ['doc', 'xls', 'ods'],
    }),
    async preview(path, jobId, options) {
      const ext = targetOf(path);
      if (!ext) return refused('engineFailed');
      if (!converted.has(path)) {
        if (options?.cacheOnly) return refused('notCached');
        if (!(await run(jobId))) return refused('cancelled');
        converted.add(path);
      }
      const token = `preview-${++previews}`;
      tokens.set(token, ext);
      return { ok: true, token, ext, engine, cached: false };
    },
    async read(token) {
      const ext = tokens.get(token);
      return ext ? { ok: true, data: await content(ext), ext, mtimeMs } : { ok: false, error: 'denied' };
    },
    close: token => tokens.delete(token),
    cancel(jobId) {
      const end = jobs.get(jobId);
      end?.();
      return !!end;
    },
    async save(path, jobId) {
      const target = targetOf(path);
      if (!target) return refused('engineFailed');
      if (!(await run(jobId))) return refused('cancelled');
      const file = create(path, target, await content(target));
      return file ? { ok: true, file, engine, lossy: false } : refused('engineFailed');
    },
  };
}
