/** The files of the built-in models: which are here, and how they come. */
import { createReadStream, createWriteStream, statSync } from 'node:fs';
import { mkdir, readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import type { AiResult } from '../../../shared/bridge/assistant.ts';
import { createTurns } from '../../../shared/turns.ts';
import { MIB } from '../../../shared/units.ts';
import { codeOf } from '../../disk/errors.ts';
import { sha256Of } from '../../disk/hash.ts';
import { writeThrough } from '../../disk/power-cut.ts';
import { renameRetry } from '../../disk/replace-file.ts';
import { freeBytes } from '../../disk/room.ts';
import { type BuiltinKind, type ModelSpec, modelSpec } from '../builtin/catalog.ts';
import { failed } from '../failed.ts';
import { failure, fetchFile, HttpError } from './fetch-file.ts';

/** What the rest of the program needs to go on saving. */
const SPARE_BYTES = 200 * MIB;

/** Where a mirror in the office holds the same paths, its address takes the place of the public hub's. */
const HUB = process.env.TALVERO_MODELS_URL || 'https://huggingface.co';

export function modelExists(kind: BuiltinKind, modelsDir: string, genId: string): boolean {
  try {
    return statSync(join(modelsDir, modelSpec(kind, genId).file)).size > 0;
  } catch {
    return false; // Whatever keeps us from seeing it keeps the engine from reading it.
  }
}

/** Told before a disk would be full. */
class FullDisk extends Error {
  code = 'ENOSPC';
}

export function createModelFiles(deps: {
  modelsDir: string;
  fetch: typeof globalThis.fetch;
  ready: (kind: BuiltinKind, genId: string) => boolean;
  /** Rejects unless the file is a whole model of this kind. */
  check: (path: string, kind: BuiltinKind) => Promise<void>;
  /** Runs `put` while nothing reads the old file. */
  replace: (path: string, put: () => Promise<void>) => Promise<void>;
  hub?: string;
}) {
  const { modelsDir, hub = HUB } = deps;
  const inTurn = createTurns(1);

  /** Lets a model be written beside its place, where it comes only when it is whole. */
  async function place(
    kind: BuiltinKind,
    { file }: ModelSpec,
    suffix: string,
    size: number,
    write: (partial: string) => Promise<void>,
  ): Promise<void> {
    const path = join(modelsDir, file);
    const partial = path + suffix;
    try {
      await mkdir(modelsDir, { recursive: true });
      const free = await freeBytes(modelsDir);
      if (free !== null && free < size + SPARE_BYTES) throw new FullDisk();
      await write(partial);
      await deps.check(partial, kind);
      await writeThrough(partial);
      await deps.replace(path, () => renameRetry(partial, path));
    } catch (error) {
      await rm(partial, { force: true }).catch(() => {}); // It goes at the next start.
      throw error;
    }
  }

  return {
    async downloadModel(
      kind: BuiltinKind,
      genId: string,
      signal: AbortSignal,
      onProgress: (progress: { received: number; total: number }) => void,
    ): Promise<AiResult> {
      const spec = modelSpec(kind, genId);
      if (deps.ready(kind, genId)) return { ok: true };
      const expected = spec.sizeMB * MIB;
      try {
        await place(kind, spec, '.part', expected, async partial => {
          await fetchFile({
            fetch: deps.fetch,
            url: `${hub.replace(/\/+$/, '')}/${spec.url}`,
            path: partial,
            signal,
            onReceived: (received, total) => onProgress({ received, total: total || expected }),
          });
          const { sha256 } = spec;
          if (sha256 && (await sha256Of(partial)) !== sha256) throw new Error('another file has come');
        });
        return { ok: true };
      } catch (error) {
        if (signal.aborted) return failed('cancelled');
        if (error instanceof HttpError) console.error('[model] HTTP', error.status);
        else console.error('[model] tải lỗi', reasonOf(error));
        return failure(error);
      }
    },

    async importModelFile(kind: BuiltinKind, genId: string, source: string): Promise<AiResult> {
      try {
        const { size } = await stat(source);
        // A copy by the system would be read-only, as on a locked stick.
        const copy = (partial: string) =>
          pipeline(createReadStream(source, { highWaterMark: MIB }), createWriteStream(partial));
        // A download may be writing its own partial file meanwhile, but no other copy.
        await inTurn(() => place(kind, modelSpec(kind, genId), '.copy', size, copy));
        return { ok: true };
      } catch (error) {
        console.error('[model] import', reasonOf(error));
        return failure(error);
      }
    },

    /** What was on its way when the program ended; it may fill gigabytes. */
    async sweep(): Promise<void> {
      const files = await readdir(modelsDir, { recursive: true }).catch(() => []);
      for (const file of files)
        if (/\.(part|copy)$/.test(file)) await rm(join(modelsDir, file), { force: true }).catch(() => {});
    },
  };
}

/** Never an address or a path. */
const reasonOf = (error: unknown) => codeOf(error) || (error as Error).name;
