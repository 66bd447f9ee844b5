/*
 * Runs the model runtime against tiny model files written on the spot, and once against a small
 * script that plays a crashing worker. The tests with model files share one runtime and skip
 * together; all share a folder and a signal that nobody aborts. Models that a test opens are
 * released when it ends, because their processes would otherwise hold the files.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../../../test/kit/temporary-folder.ts';
import { writeEmbedder, writeTalker } from '../../../../test/kit/tiny-model.ts';
import { exceptOnWine } from '../../../../test/kit/wine.ts';
import { createRuntime, NoModel } from './runtime.ts';

// More threads would wait for each other when other tests are at work.
const runtime = createRuntime(join(process.env.TALVERO_BUILD!, 'main/model-worker.js'), { threads: 1 });
const skip = exceptOnWine('the runtime looks for a graphics card, and dies');
const folder = temporaryFolder();
const { signal } = new AbortController();
const halfOf = (file: Buffer) => file.subarray(0, file.length / 2);
/** Long enough to be stopped in the middle. */
const ANSWER = `Xin chào${String.fromCharCode(...Array.from({ length: 100 }, (_, i) => 0x4e00 + i))}`;
const question = { system: 'Be brief.', history: [], text: 'Hello' };

test('a model answers piece by piece and stops when told to, also after its file was damaged', {
  skip,
}, async t => {
  const path = join(folder, 'mô hình.gguf');
  writeTalker(path, ANSWER);
  const whole = readFileSync(path);
  // The damaged file has the path of the later whole one. The worker forgets a failed load, so the
  // same open model can read the repaired file with its next question.
  writeFileSync(path, halfOf(whole));
  const model = runtime.open('gen', path);
  t.after(model.release);
  await assert.rejects(model.load());
  writeFileSync(path, whole);
  const pieces: string[] = [];
  const wholeAnswer = { text: ANSWER, isCut: false };
  assert.deepEqual(await model.answer(question, signal, piece => pieces.push(piece)), wholeAnswer);
  assert.equal(pieces.join(''), ANSWER);
  assert.ok(pieces.length > 1);

  const stop = new AbortController();
  const history = [
    { by: 'user' as const, text: 'Hi' },
    { by: 'model' as const, text: 'Ho' },
  ];
  // Aborts at the first piece. The next line then shows that the worker has freed its sequence,
  // without which no further question could be answered.
  await assert.rejects(model.answer({ ...question, history }, stop.signal, () => stop.abort()));
  assert.deepEqual(await model.answer({ ...question, history }, signal, () => {}), wholeAnswer);
  // Two turns of 45,000 characters each compete for 4096 − 512 − 32 = 3552 tokens, so the worker
  // has to shorten them before it asks the model.
  const long = { ...history[0]!, text: 'Xin chào '.repeat(5_000) };
  const tooLong = { ...question, history: [long, history[1]!], text: `${long.text}?` };
  assert.deepEqual(await model.answer(tooLong, signal, () => {}), wholeAnswer);
});

test('a vector stands for the whole text, and a text that is too long for its beginning', {
  skip,
}, async t => {
  const path = join(folder, 'embed.gguf');
  writeEmbedder(path);
  const model = runtime.open('embed', path);
  t.after(model.release);
  /** How much the text is made of "a" and of "b", compared with any other letter. */
  const shares = async (text: string) => {
    const [a, b, c] = await model.embed(text, signal);
    return [a! - c! > 0.1, b! - c! > 0.1];
  };
  assert.deepEqual(await shares('a'), [true, false]);
  assert.deepEqual(await shares('a '.repeat(450) + 'b '.repeat(450)), [true, true]);
  // The worker keeps the first 1024 − 4 = 1020 tokens. The 900 letters above still fit, but here
  // 1100 times "a" uses them up before the first "b".
  assert.deepEqual(await shares('a '.repeat(1100) + 'b '.repeat(1100)), [true, false]);
  // Blanks may give no token; the worker then embeds the start token, so a vector of full length
  // still comes back.
  assert.equal((await model.embed(' ', signal)).length, 32);
});

test('only a whole model of the right kind passes the check', { skip }, async () => {
  const pathOf = (name: string) => join(folder, `${name}.part`);
  const [whole, half, embedder] = [pathOf('whole'), pathOf('half'), pathOf('embedder')];
  writeTalker(whole, 'ok');
  writeFileSync(half, halfOf(readFileSync(whole)));
  writeEmbedder(embedder);
  // Each check has a process of its own, so they can run side by side.
  await Promise.all([
    runtime.check(whole, 'gen'),
    assert.rejects(runtime.check(half, 'gen'), NoModel),
    assert.rejects(runtime.check(embedder, 'gen'), /something else/),
  ]);
});

test('when the driver of a graphics card crashes, the processor answers', async t => {
  const program = join(folder, 'worker.cjs');
  // Argument 5 is the place, after kind, path and threads. Aborting isn't SIGKILL, so the runtime
  // takes it for a crash of the driver.
  writeFileSync(
    program,
    `process.on('message', () => process.argv[5] === 'card' ? process.abort() : process.send({ value: process.argv[5] }));
     process.on('disconnect', () => process.exit());`,
  );
  const faulty = createRuntime(program);
  const [model, other] = [faulty.open('gen', ''), faulty.open('gen', '')];
  t.after(() => Promise.all([model.release(), other.release()]));
  assert.equal(await model.answer(question, signal, () => {}), 'processor');
  // This model was also opened for the card, before the first crash. It has to crash itself before
  // it changes over.
  assert.equal(await other.load(), 'processor');
});
