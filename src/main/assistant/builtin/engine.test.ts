import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { temporaryFolder } from '../../../../test/kit/temporary-folder.ts';
import { EMBED_MODEL, modelSpec } from './catalog.ts';
import { createBuiltinAi } from './engine.ts';
import { NoModel, type Runtime } from './runtime.ts';

const MINUTE = 60_000;
const HI = { messages: [{ role: 'user' as const, content: 'Hi' }] };
const EMBED = EMBED_MODEL.file;

/** An engine whose runtime does as told: each question waits in `asked` until the test answers it. */
function open({ files = [modelSpec('gen', '').file, EMBED] } = {}) {
  const modelsDir = temporaryFolder();
  for (const file of files) writeFileSync(join(modelsDir, file), 'GGUF');
  const loaded: string[] = [];
  const asked: { text: string; signal: AbortSignal; answer: (text: string) => void; fail: () => void }[] = [];
  const runtime: Runtime = {
    open(_, path) {
      const name = path.slice(modelsDir.length + 1);
      loaded.push(name);
      return {
        load: async () => {},
        answer: ({ text }, signal, onPiece) =>
          new Promise((resolve, reject) => {
            const answer = (text: string) => {
              for (const piece of text) onPiece(piece);
              resolve({ text, isCut: false });
            };
            const fail = () => reject(new Error('the runtime fails'));
            asked.push({ text, signal, answer, fail });
            signal.addEventListener('abort', fail);
          }),
        embed: async text => [text.length, text.charCodeAt(0)],
        release: async () => void loaded.splice(loaded.indexOf(name), 1),
      };
    },
    gpu: async () => null,
    async check(path) {
      if (readFileSync(path, 'utf8') !== 'GGUF') throw new NoModel();
    },
  };
  return { ai: createBuiltinAi({ modelsDir, runtime }), loaded, asked, modelsDir };
}
const turn = () => new Promise<void>(resolve => setImmediate(resolve));

test('without its file a model is missing; an empty file is none', async () => {
  const { ai, modelsDir } = open({ files: [] });
  writeFileSync(join(modelsDir, EMBED), '');
  assert.deepEqual([ai.ready('gen'), ai.ready('embed')], [false, false]);
  const missing = { ok: false, error: 'ai.err.modelMissing' };
  assert.deepEqual([await ai.chat(HI), await ai.embed([])], [missing, missing]);
});

test('a file that turns out to be damaged counts as missing until another one takes its place', async () => {
  const { ai, asked, modelsDir } = open();
  const path = join(modelsDir, modelSpec('gen', '').file);
  const fail = async () => {
    const failing = ai.chat(HI);
    await turn();
    asked.pop()!.fail();
    const { error } = (await failing) as { error: string };
    return [error, ai.ready('gen')];
  };
  assert.deepEqual(await fail(), ['ai.err.builtinFail', true]);
  await ai.replace(path, async () => writeFileSync(path, 'GG'));
  assert.deepEqual(await fail(), ['ai.err.modelDamaged', false]);
  assert.deepEqual(await ai.chat(HI), { ok: false, error: 'ai.err.modelDamaged' });
  assert.deepEqual([ai.isDamaged('gen'), ai.ready('embed')], [true, true]);
  await ai.replace(path, async () => writeFileSync(path, 'GGUF'));
  assert.ok(ai.ready('gen'));
});

test('questions are answered one after another, while texts are embedded beside them', async () => {
  const { ai, asked } = open();
  const first = ai.chat(HI);
  const pieces: string[] = [];
  const onToken = (piece: string) => {
    pieces.push(piece);
    throw new Error('a fault of the listener');
  };
  const second = ai.chat({ messages: [{ role: 'user', content: 'Ho' }], onToken });
  assert.deepEqual(await ai.embed(['', 'Xin chào']), {
    ok: true,
    vectors: [
      [1, 32],
      [8, 88],
    ],
  });
  assert.deepEqual(
    asked.map(({ text }) => text),
    ['Hi'],
  );
  asked[0]!.fail();
  assert.deepEqual(await first, { ok: false, error: 'ai.err.builtinFail' });
  await turn();
  asked[1]!.answer(' ok ');
  assert.deepEqual(await second, { ok: true, text: 'ok' });
  assert.deepEqual(pieces, [...' ok ']);
});

test('a search comes between the texts of a document that is being read', async () => {
  const { ai } = open();
  const ended: string[] = [];
  const end = (name: string) => () => ended.push(name);
  const documents = ['first', 'second'].map(name => ai.embed(['a', 'b', 'c', 'd']).then(end(name)));
  await Promise.all([...documents, ai.embed(['a']).then(end('search'))]);
  assert.deepEqual(ended, ['search', 'first', 'second']);
});

test('a cancelled question is answered at once, and never asked when it was still waiting', async () => {
  const { ai, asked } = open();
  const cancel = new AbortController();
  const cancelled = { ok: false, error: 'ai.err.cancelled' };
  const running = ai.chat(HI);
  const waiting = ai.chat({ ...HI, signal: cancel.signal });
  cancel.abort();
  assert.deepEqual(await waiting, cancelled);
  asked[0]!.answer('');
  await running;
  // Limits alone keep no program running.
  const [late] = await Promise.all([ai.chat({ ...HI, timeoutMs: 1 }), pause(10)]);
  assert.deepEqual(late, { ok: false, error: 'ai.err.builtinFail' });
  assert.equal(asked.length, 2);
  assert.deepEqual(await ai.embed(['a'], { signal: cancel.signal }), cancelled);
});

test('another model is loaded after the question that the old one is at', async () => {
  const { ai, loaded, asked, modelsDir } = open();
  const { file } = modelSpec('gen', 'qwen3.5-2b');
  writeFileSync(join(modelsDir, file), 'GGUF');
  const running = ai.chat(HI);
  await turn();
  ai.setGenId('qwen3.5-2b');
  assert.deepEqual(loaded, [modelSpec('gen', '').file]);
  asked[0]!.answer('');
  await running;
  await ai.warmup();
  assert.deepEqual(loaded, [file]);
  ai.setGenId('unknown');
  assert.deepEqual([ai.getGenId(), loaded], ['qwen2.5-1.5b', []]);
});

test('a new file takes the place of a model while nothing reads that', async () => {
  const { ai, loaded, asked, modelsDir } = open();
  const running = ai.chat(HI);
  await ai.embed(['a']);
  const inUse: string[][] = [];
  const replace = (file: string) =>
    ai.replace(join(modelsDir, file), async () => void inUse.push([...loaded]));
  const { file: writer } = modelSpec('gen', '');
  const replaced = replace(writer);
  await replace('another.gguf');
  asked[0]!.answer('');
  await Promise.all([running, replaced]);
  await replace(EMBED);
  assert.deepEqual(inUse, [[writer, EMBED], [EMBED], []]);
});

test('half an hour after its last question the memory of a model is free again, and not before', async t => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { ai, loaded, asked } = open();
  const { file: writer } = modelSpec('gen', '');
  await ai.embed(['a']);
  const running = ai.chat(HI);
  await turn();
  t.mock.timers.tick(29 * MINUTE);
  ai.dispose();
  assert.equal(loaded.length, 2);
  t.mock.timers.tick(31 * MINUTE);
  assert.deepEqual(loaded, [writer]);
  asked[0]!.answer('');
  await running;
  t.mock.timers.tick(29 * MINUTE);
  await ai.embed(['a']); // Messages are embedded all day.
  assert.equal(loaded.length, 2);
  t.mock.timers.tick(MINUTE);
  assert.deepEqual(loaded, [EMBED]);
});
