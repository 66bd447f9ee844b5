/** A program of its own that writes down what is said; `speech.ts` asks it. */
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import runtime from 'sherpa-onnx-node';
import { type AiText, SPEECH_RATE } from '../../../shared/bridge/assistant.ts';
import { sha256Of } from '../../disk/hash.ts';
import { performTasks } from '../../engine-process.ts';
import { failed } from '../failed.ts';
import type { SpeechQuestion } from './speech.ts';

/** The model has learnt from pieces of this length at most. */
const MAX_SPEECH_S = 20;
const WINDOW = 512;
/** The rest of the processor is for the window, and for whatever else the user does. */
const THREADS = 2;

/**
 * Removes what is damaged, so that the next download brings it anew. The runtime itself would end the process, or hear
 * nothing in any recording.
 */
async function isGenuine({ folder, files }: SpeechQuestion): Promise<boolean> {
  let isRight = true;
  for (const { name, sha256 } of files) {
    const path = join(folder, name);
    if ((await sha256Of(path)) === sha256) continue;
    isRight = false;
    if (sha256) await rm(path, { force: true });
  }
  return isRight;
}

const openRecognizer = (folder: string) =>
  runtime.OfflineRecognizer.createAsync({
    featConfig: { sampleRate: SPEECH_RATE, featureDim: 80 },
    modelConfig: {
      transducer: {
        encoder: join(folder, 'encoder.int8.onnx'),
        decoder: join(folder, 'decoder.onnx'),
        joiner: join(folder, 'joiner.int8.onnx'),
      },
      tokens: join(folder, 'tokens.txt'),
      numThreads: THREADS,
      provider: 'cpu',
      debug: 0,
    },
    decodingMethod: 'greedy_search',
  });

/** Finds the passages in which somebody speaks. */
const openDetector = (folder: string) =>
  new runtime.Vad(
    {
      sileroVad: {
        model: join(folder, 'silero_vad.onnx'),
        threshold: 0.5,
        minSilenceDuration: 0.3,
        minSpeechDuration: 0.2,
        maxSpeechDuration: MAX_SPEECH_S,
        windowSize: WINDOW,
      },
      sampleRate: SPEECH_RATE,
      numThreads: 1,
      debug: 0,
    },
    60,
  );

let recognizer: Awaited<ReturnType<typeof openRecognizer>> | undefined;
let detector: ReturnType<typeof openDetector> | undefined;

performTasks(async (question: SpeechQuestion): Promise<AiText> => {
  const { folder, samples, isFirst, isLast } = question;
  if (!recognizer) {
    if (!(await isGenuine(question))) return failed('sttBadModel');
    recognizer = await openRecognizer(folder);
  }
  if (isFirst || !detector) detector = openDetector(folder);
  // Given several at once, it takes them for one.
  for (let at = 0; at + WINDOW <= samples.length; at += WINDOW)
    detector.acceptWaveform(samples.subarray(at, at + WINDOW));
  if (isLast) detector.flush();
  const said: string[] = [];
  for (; !detector.isEmpty(); detector.pop()) {
    const stream = recognizer.createStream();
    const passage = detector.front(false).samples; // a copy: Electron allows no other
    stream.acceptWaveform({ samples: passage, sampleRate: SPEECH_RATE });
    said.push((await recognizer.decodeAsync(stream)).text);
  }
  return { ok: true, text: said.join(' ') };
});
