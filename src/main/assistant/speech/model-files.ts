/** The files of the speech model: whether they are here, and how they come. */
import { statSync } from 'node:fs';
import { mkdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { AiResult, ModelProgress } from '../../../shared/bridge/assistant.ts';
import { MIB } from '../../../shared/units.ts';
import { codeOf } from '../../disk/errors.ts';
import { copyWithChecksum, sha256Of } from '../../disk/hash.ts';
import { renameRetry } from '../../disk/replace-file.ts';
import { failed } from '../failed.ts';
import { failure, fetchFile } from '../models/fetch-file.ts';
import { ORVIK_STT, type SpeechModel } from './orvik-stt.ts';

const sizeOfAll = ({ files }: SpeechModel) => files.reduce((sum, { size }) => sum + size, 0);
export const ORVIK_STT_SIZE_MB = Math.round(sizeOfAll(ORVIK_STT) / MIB);

/** Without its digests a file can't be told from a foreign one, so nobody can get the model yet. */
export const sttExists = ({ files } = ORVIK_STT): boolean => files.every(({ sha256 }) => sha256);

export const sttDir = (modelsDir: string, model = ORVIK_STT) => join(modelsDir, model.dir);

/** Whether all files are here with their sizes. Their content is checked before the engine takes them. */
export const sttReady = (modelsDir: string, model = ORVIK_STT): boolean =>
  model.files.every(({ name, size }) => {
    const file = statSync(join(sttDir(modelsDir, model), name), { throwIfNoEntry: false });
    return file?.size === size;
  });

class ForeignFile extends Error {}

/** Fetches what is missing. Each file that has come stays, whatever happens to the rest. */
export async function downloadStt(options: {
  modelsDir: string;
  fetch: typeof globalThis.fetch;
  signal: AbortSignal;
  onProgress: (progress: ModelProgress) => void;
  model?: SpeechModel;
}): Promise<AiResult> {
  const { modelsDir, fetch, signal, onProgress, model = ORVIK_STT } = options;
  const folder = sttDir(modelsDir, model);
  const total = sizeOfAll(model);
  let done = 0;
  const tell = (received: number) => onProgress({ kind: 'stt', received, total });

  async function fetchOne({ name, size, sha256 }: SpeechModel['files'][number]) {
    const path = join(folder, name);
    if ((await stat(path).catch(() => null))?.size === size) return;
    if (!sha256) throw new Error(`the digest of ${name} is missing`);
    const partial = `${path}.part`;
    const onReceived = (received: number) => {
      if (received > size) throw new ForeignFile();
      tell(done + received);
    };
    try {
      const url = model.baseUrl.replace(/\/?$/, `/${name}`);
      await fetchFile({ fetch, url, path: partial, signal, onReceived });
      if ((await sha256Of(partial)) !== sha256) throw new ForeignFile();
      await renameRetry(partial, path);
    } catch (error) {
      await rm(partial, { force: true }).catch(() => {}); // The next download writes over it.
      throw error;
    }
  }

  try {
    await mkdir(folder, { recursive: true });
    for (const file of model.files) {
      await fetchOne(file);
      done += file.size;
    }
    tell(total);
    return { ok: true };
  } catch (error) {
    if (signal.aborted) return failed('cancelled');
    if (error instanceof ForeignFile) return failed('sttBadModel');
    console.error('[stt] tải lỗi:', (error as Error).message);
    return failure(error);
  }
}

/** Copies the model out of a folder that the user chose. Only when every file is right does one come to its place. */
export async function importSttDir(source: string, modelsDir: string, model = ORVIK_STT): Promise<AiResult> {
  const folder = sttDir(modelsDir, model);
  // A download may be writing its own partial files.
  const copyOf = (name: string) => join(folder, `${name}.copy`);
  try {
    for (const { name, size } of model.files)
      if ((await stat(join(source, name)).catch(() => null))?.size !== size) throw new ForeignFile();
    await mkdir(folder, { recursive: true });
    for (const { name, sha256 } of model.files)
      if ((await copyWithChecksum(join(source, name), copyOf(name))) !== sha256) throw new ForeignFile();
    for (const { name } of model.files) await renameRetry(copyOf(name), join(folder, name));
    return { ok: true };
  } catch (error) {
    for (const { name } of model.files) await rm(copyOf(name), { force: true }).catch(() => {}); // as above
    if (error instanceof ForeignFile) return failed('sttBadModel');
    console.error('[stt] import:', codeOf(error));
    return failure(error);
  }
}
