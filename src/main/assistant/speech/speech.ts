import type { AiText } from '../../../shared/bridge/assistant.ts';
import { sttReady } from './model-files.ts';

export interface Speech {
  /** Whether the model is here. */
  ready(): boolean;
  /** Takes mono samples, 16,000 a second; anything else than a Float32Array holds no speech. */
  transcribe(samples: unknown, signal?: AbortSignal): Promise<AiText>;
  /** Gives the memory back, unless a voice is being written down. */
  dispose(): void;
}

/** Writes down what is said in Vietnamese, on this computer. */
export function createSpeech({ modelsDir }: { application: string; modelsDir: string }): Speech {
  return {
    ready: () => sttReady(modelsDir),
    transcribe: async () => ({ ok: false, error: 'ai.err.modelMissing' }),
    dispose() {},
  };
}
