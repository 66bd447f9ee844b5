import { join } from 'node:path';
import { MOST_SPEECH_S } from '../../../shared/assistant.ts';
import type { AiText } from '../../../shared/bridge/assistant.ts';
import { createTurns } from '../../../shared/turns.ts';
import { createIdleEngine } from '../../engine-process.ts';
import { failed } from '../failed.ts';
import { sttDir, sttReady } from './model-files.ts';
import { ORVIK_STT, type SpeechModel } from './orvik-stt.ts';

const IDLE_MS = 15 * 60_000;
const MAX_SAMPLES = 16_000 * MOST_SPEECH_S;
/**
 * To hand over half an hour at once would take a second, in which nothing else happens here. A whole number of the
 * detector's windows.
 */
const SAMPLES_AT_ONCE = 2 ** 16;

/** A piece of a recording. */
export interface SpeechQuestion {
  folder: string;
  files: SpeechModel['files'];
  samples: Float32Array;
  isFirst: boolean;
  isLast: boolean;
}

export interface Speech {
  /** Whether the model is here. */
  ready(): boolean;
  /** Takes mono samples, 16,000 a second; anything else than a Float32Array holds no speech. */
  transcribe(samples: unknown, signal?: AbortSignal): Promise<AiText>;
  /** For the end of the program. */
  dispose(): void;
}

/** Writes down what is said in Vietnamese, on this computer. */
export function createSpeech(deps: { application: string; modelsDir: string; model?: SpeechModel }): Speech {
  const { application, modelsDir, model = ORVIK_STT } = deps;
  const folder = sttDir(modelsDir, model);
  const writer = createIdleEngine<SpeechQuestion, AiText>(
    join(application, 'main/speech-worker.js'),
    IDLE_MS,
  );
  const ready = () => sttReady(modelsDir, model);
  const inTurn = createTurns(1);

  async function writeDown(recording: Float32Array, signal?: AbortSignal): Promise<AiText> {
    const said: string[] = [];
    for (let at = 0; at < recording.length; at += SAMPLES_AT_ONCE) {
      const samples = recording.subarray(at, at + SAMPLES_AT_ONCE);
      const place = { isFirst: at === 0, isLast: at + SAMPLES_AT_ONCE >= recording.length };
      const answer = await writer.ask({ folder, files: model.files, samples, ...place }, signal);
      if (!answer.ok) return answer;
      said.push(answer.text);
    }
    // The model writes everything in capitals.
    const text = said.join(' ').toLowerCase().replace(/\s+/g, ' ').trim();
    return { ok: true, text: text.charAt(0).toUpperCase() + text.slice(1) };
  }

  return {
    ready,
    async transcribe(samples, signal) {
      if (!ready()) return failed('modelMissing');
      if (!(samples instanceof Float32Array) || !samples.length) return { ok: true, text: '' };
      if (samples.length > MAX_SAMPLES) return failed('voiceTooLong');
      try {
        return await inTurn(() => writeDown(samples, signal));
      } catch (error) {
        if (signal?.aborted) return failed('cancelled');
        console.error('[stt] chép lời lỗi:', (error as Error).message);
        return failed('builtinFail');
      }
    },
    dispose: writer.dispose,
  };
}
