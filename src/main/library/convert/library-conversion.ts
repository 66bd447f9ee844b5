/** Conversion as the page sees it: by library paths in, and by tokens or new documents out. */
import { randomBytes } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import type {
  ConvEngineId,
  ConvEngineReport,
  ConvFault,
  ConvTarget,
  FmFile,
  FmRefusal,
  FmResult,
} from '../../../shared/bridge/library.ts';
import { fields } from '../../../shared/fields.ts';
import { formatOf, MAX_BIN, MAX_DOC } from '../../../shared/file-formats.ts';
import { isMisread } from '../../../shared/office/read-workbook.ts';
import { answer, Refusal } from '../answer.ts';
import type { RunWorker } from '../documents/run-worker.ts';
import type { CheckedFile, Gate } from '../gate.ts';
import { type NewFiles, nameSuffix } from '../new-files.ts';
import { openChecked } from '../open.ts';
import { type ConvResult, isJobId, type LegacyConverter } from './converter.ts';
import { TARGETS } from './engines.ts';

const PREVIEW_MAX = 16;
const PREVIEW_TTL = 1_800_000;
/** What needs no office program, at the cost of its looks. */
const BASIC = ['doc', 'xls', 'ods'] as const;
type Basic = (typeof BASIC)[number];
const hasBasic = ({ ext }: CheckedFile) => BASIC.includes(ext as Basic);
/** What the readers say of a document with a password. */
const ASKS_PASSWORD = /password|encrypt/i;

/** Codes that the page also knows as errors of files; every other one is "failed" to it. */
const CONV_ERR: Partial<Record<ConvFault, FmRefusal>> = {
  tooBig: 'tooBig',
  notFound: 'notFound',
  invalid: 'invalid',
  appBusy: 'busy',
};
const refusalOf = (code: ConvFault) => new Refusal(CONV_ERR[code] ?? 'failed', { code });

const NO_ENGINE: ConvResult = { ok: false, code: 'noEngine' };

interface ConversionDeps {
  check: Gate;
  writeBeside: NewFiles['writeBeside'];
  runWorker: RunWorker;
  converter?: LegacyConverter;
  convertedSuffix?: () => string;
}

export function createConversion(deps: ConversionDeps) {
  const { check, converter } = deps;
  /** In the order of their creation. The results themselves belong to the converter. */
  const previews = new Map<string, { path: string; target: ConvTarget; usedAt: number }>();

  async function convertCheck(path: unknown, jobId: unknown) {
    if (jobId !== undefined && jobId !== null && !isJobId(jobId)) throw new Refusal('invalid');
    const source = await check(path);
    const target = formatOf(source.ext)?.becomes;
    if (!target) throw new Refusal('denied');
    return { source, target, jobId: jobId ? (jobId as string) : undefined };
  }

  function prunePreviews() {
    for (const [token, { usedAt }] of previews) if (Date.now() - usedAt > PREVIEW_TTL) previews.delete(token);
    for (const token of previews.keys()) {
      if (previews.size <= PREVIEW_MAX) break;
      previews.delete(token);
    }
  }

  async function convertBasic(source: CheckedFile): Promise<Buffer> {
    const pieces: Buffer[] = [];
    const file = await openChecked(source).catch(() => {
      throw refusalOf('invalid');
    });
    try {
      if ((await file.stat()).size > MAX_DOC) throw refusalOf('tooBig');
      await deps
        .runWorker(source.ext as Basic, file, piece => pieces.push(piece))
        .catch(error => {
          throw refusalOf(ASKS_PASSWORD.test(error.message) ? 'protected' : 'invalid');
        });
    } finally {
      await file.close();
    }
    return Buffer.concat(pieces);
  }

  /** Such a table comes over as it's written, though its looks are lost. */
  async function isTextTable(source: CheckedFile): Promise<boolean> {
    if (source.ext !== 'xls') return false;
    const file = await openChecked(source);
    try {
      const { buffer, bytesRead } = await file.read(Buffer.alloc(1024), 0, 1024, 0);
      return isMisread(buffer.subarray(0, bytesRead));
    } finally {
      await file.close();
    }
  }

  return {
    async convertEngines(refresh = false): Promise<ConvEngineReport> {
      const engines = (await converter?.engines(refresh)) ?? [];
      const engineOf = (target: ConvTarget) =>
        engines.find(engine => engine.targets.includes(target))?.id ?? null;
      return {
        ok: true,
        engines: engines.map(engine => (engine.id === 'libreoffice' ? engine : { ...engine, path: '' })),
        byTarget: Object.fromEntries(
          TARGETS.map(target => [target, engineOf(target)]),
        ) as ConvEngineReport['byTarget'],
        basic: [...BASIC],
      };
    },

    /** Answers a token, under which the converted document can be read until it is closed. */
    convertPreview: (
      path: unknown,
      job?: unknown,
      options?: unknown,
    ): Promise<FmResult<{ token: string; ext: ConvTarget; engine: ConvEngineId; cached: boolean }>> =>
      answer(async () => {
        const { source, target, jobId } = await convertCheck(path, job);
        const cacheOnly = fields(options).cacheOnly === true;
        const result = await convert(source, target, { jobId, cacheOnly });
        if (!result.ok) throw refusalOf(result.code);
        prunePreviews();
        const token = `cv_${randomBytes(16).toString('hex')}`;
        previews.set(token, { path: result.path, target, usedAt: Date.now() });
        return { token, ext: target, engine: result.engine, cached: result.cached };
      }),

    convertRead: (
      token: unknown,
    ): Promise<FmResult<{ data: Uint8Array; ext: ConvTarget; mtimeMs: number }>> =>
      answer(async () => {
        const preview = previews.get(token as string);
        if (!preview) throw new Refusal('denied');
        const { size, mtimeMs } = await stat(preview.path);
        if (size > MAX_BIN) throw new Refusal('tooBig');
        const data = await readFile(preview.path);
        preview.usedAt = Date.now();
        return { data, ext: preview.target, mtimeMs };
      }),

    convertClose: (token: unknown): boolean => previews.delete(token as string),
    convertCancel: (jobId: unknown): boolean => isJobId(jobId) && !!converter?.cancel(jobId),

    /** Writes the converted document beside its source. Without an office program only its content comes over. */
    convertSave: (
      path: unknown,
      job?: unknown,
      options?: unknown,
    ): Promise<FmResult<{ file: FmFile; engine: ConvEngineId | 'basic'; lossy: boolean }>> =>
      answer(async () => {
        const { source, target, jobId } = await convertCheck(path, job);
        const isText = await isTextTable(source);
        const result = isText ? NO_ENGINE : await convert(source, target, { jobId });
        const allowsBasic = isText || (fields(options).allowBasic === true && hasBasic(source));
        const isBasic = !result.ok && result.code === 'noEngine' && allowsBasic;
        if (!result.ok && !isBasic) throw refusalOf(result.code);
        const bytes = result.ok ? await readFile(result.path) : await convertBasic(source);
        const suffix = nameSuffix(deps.convertedSuffix, '(đã chuyển)', '(converted)');
        const file = await deps.writeBeside(source, suffix, target, bytes);
        return { file, engine: result.ok ? result.engine : 'basic', lossy: !result.ok };
      }),
  };

  async function convert(
    source: CheckedFile,
    target: ConvTarget,
    options: { jobId?: string; cacheOnly?: boolean },
  ): Promise<ConvResult> {
    if (!converter) return NO_ENGINE;
    const result = await converter.convert(source.real, target, options);
    if (result.ok || result.code !== 'noOutput' || !hasBasic(source)) return result;
    // LibreOffice makes nothing of a document with a password, and doesn't say why. The reader here does.
    const refusal = await convertBasic(source).catch((refusal: Refusal) => refusal);
    const isLocked = refusal instanceof Refusal && refusal.details.code === 'protected';
    return isLocked ? { ok: false, code: 'protected' } : result;
  }
}
