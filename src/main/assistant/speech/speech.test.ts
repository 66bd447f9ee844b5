import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { makeSpeechModel } from '../../../../test/kit/speech-model.ts';
import { temporaryFolder } from '../../../../test/kit/temporary-folder.ts';
import { createSpeech } from './speech.ts';

const RATE = 16_000;
/** So many seconds of silence, then of a loud tone, and so on. */
const recording = (...seconds: number[]) =>
  Float32Array.from(
    seconds.flatMap((length, i) =>
      Array.from({ length: length * RATE }, (_, at) => (i % 2 ? Math.sin(at / 10) / 2 : 0)),
    ),
  );

function open(t: TestContext) {
  const modelsDir = temporaryFolder();
  const folder = join(modelsDir, 'orvik-stt');
  const model = makeSpeechModel(folder);
  const speech = createSpeech({ application: process.env.TALVERO_BUILD!, modelsDir, model });
  t.after(speech.dispose);
  return { speech, folder, model };
}

test('each passage is written down, and together they are one sentence', async t => {
  const { speech } = open(t);
  const answers = await Promise.all(
    [recording(7, 2, 1, 1.5, 6), recording(3), new Float32Array(0), [0.5]].map(samples =>
      speech.transcribe(samples),
    ),
  );
  assert.deepEqual(
    answers.map(answer => answer.ok && answer.text),
    ['Chào chào', '', '', ''],
  );
  const tooLong = new Float32Array(30 * 60 * RATE + 1);
  assert.deepEqual(await speech.transcribe(tooLong), { ok: false, error: 'ai.err.voiceTooLong' });
});

test('a damaged model is refused and counts as missing, and works once it is whole', async t => {
  const { speech, folder } = open(t);
  const detector = join(folder, 'silero_vad.onnx');
  const whole = readFileSync(detector);
  writeFileSync(detector, Buffer.alloc(whole.length));
  assert.equal(speech.ready(), true);
  const speak = () => speech.transcribe(recording(1, 1));
  assert.deepEqual(await speak(), { ok: false, error: 'ai.err.sttBadModel' });
  assert.equal(speech.ready(), false);
  assert.deepEqual(await speak(), { ok: false, error: 'ai.err.modelMissing' });
  writeFileSync(detector, whole);
  assert.deepEqual(await speak(), { ok: true, text: 'Chào' });
});

test('cancelling ends the work at once, and the next recording is written down', async t => {
  const { speech } = open(t);
  const cancel = new AbortController();
  const running = speech.transcribe(recording(1, 1), cancel.signal);
  const waiting = speech.transcribe(recording(1, 1), cancel.signal);
  const next = speech.transcribe(recording(1, 1));
  cancel.abort();
  for (const answer of [running, waiting])
    assert.deepEqual(await answer, { ok: false, error: 'ai.err.cancelled' });
  assert.deepEqual(await next, { ok: true, text: 'Chào' });
});

test('a model that makes the runtime end its process leaves this one alone', async t => {
  t.mock.method(console, 'error', () => {});
  const { speech, folder, model } = open(t);
  const encoder = model.files[0]!;
  const detector = model.files.at(-1)!; // a network without what the runtime wants to know of an encoder
  Object.assign(encoder, { size: detector.size, sha256: detector.sha256 });
  writeFileSync(join(folder, encoder.name), readFileSync(join(folder, detector.name)));
  assert.deepEqual(await speech.transcribe(recording(1, 1)), { ok: false, error: 'ai.err.builtinFail' });
});
