/** The files of the speech model: whether they are here, and how they come. */
import { statSync } from 'node:fs';
import { join } from 'node:path';
import type { AiResult, ModelProgress } from '../../../shared/bridge/assistant.ts';

export const ORVIK_STT = {
  name: 'Orvik-STT',
  /** Inside the models folder. */
  dir: 'orvik-stt',
  files: [
    { name: 'encoder.int8.onnx', size: 72_828_389 },
    { name: 'decoder.onnx', size: 5_165_085 },
    { name: 'joiner.int8.onnx', size: 1_033_417 },
    { name: 'tokens.txt', size: 25_847 },
    { name: 'silero_vad.onnx', size: 2_327_524 },
  ],
};
export const ORVIK_STT_SIZE_MB = Math.round(
  ORVIK_STT.files.reduce((sum, { size }) => sum + size, 0) / 2 ** 20,
);

export const sttDir = (modelsDir: string) => join(modelsDir, ORVIK_STT.dir);

/** Whether all files are here with their sizes. */
export const sttReady = (modelsDir: string): boolean =>
  ORVIK_STT.files.every(
    ({ name, size }) => statSync(join(sttDir(modelsDir), name), { throwIfNoEntry: false })?.size === size,
  );

/** Fetches what is missing. */
export async function downloadStt(
  _modelsDir: string,
  _onProgress: (progress: ModelProgress) => void,
  _signal: AbortSignal,
): Promise<AiResult> {
  return { ok: false, error: 'ai.err.download' };
}

/** Copies the model out of a folder that the user chose. */
export async function importSttDir(_srcDir: string, _modelsDir: string): Promise<AiResult> {
  return { ok: false, error: 'ai.err.download' };
}
