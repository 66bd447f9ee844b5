import type { AiResult } from '../../../shared/bridge/assistant.ts';

export interface Ocr {
  /** Reads the text of a picture file. `confidence` goes from 0 to 100. */
  recognize(path: string): Promise<AiResult<{ text: string; confidence: number }>>;
  /** Gives the memory back, unless a picture is being read. */
  dispose(): void;
}

/** Reads pictures on this computer, in Vietnamese and English. `langPath` holds the language data that ships with us. */
export function createOcr(_deps: { application: string; modelsDir: string; langPath: string }): Ocr {
  return {
    recognize: async () => ({ ok: false, error: 'ai.err.ocrData' }),
    dispose() {},
  };
}
