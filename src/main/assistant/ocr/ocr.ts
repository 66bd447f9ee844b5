import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { AiResult } from '../../../shared/bridge/assistant.ts';
import { createIdleEngine } from '../../engine-process.ts';
import { isDrawable } from '../../messages/pictures.ts';
import { pictureSizeOf } from '../../picture-size.ts';
import { failed } from '../failed.ts';

const IDLE_MS = 5 * 60_000;

/** `langPath` is the folder with the language data. */
export type OcrQuestion = { path: string; langPath: string };
export type OcrAnswer = AiResult<{ text: string; confidence: number }>;

export interface Ocr {
  /** Reads the text of a picture file. `confidence` goes from 0 to 100. */
  recognize(path: string): Promise<OcrAnswer>;
  /** For the end of the program. */
  dispose(): void;
}

/** Reads pictures on this computer, in Vietnamese and English. `langPath` holds the language data that ships with us. */
export function createOcr({ application, langPath }: { application: string; langPath: string }): Ocr {
  const reader = createIdleEngine<OcrQuestion, OcrAnswer>(join(application, 'main/ocr-worker.js'), IDLE_MS);
  return {
    async recognize(path) {
      const file = await stat(path).catch(() => null);
      if (!file?.isFile()) return failed('ocrNoImage');
      if (!isDrawable(await pictureSizeOf(path))) return failed('ocrFail');
      try {
        return await reader.ask({ path, langPath });
      } catch (error) {
        console.error('[ocr] nhận dạng lỗi:', (error as Error).message);
        return failed('ocrFail');
      }
    },
    dispose: reader.dispose,
  };
}
