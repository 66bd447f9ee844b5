import assert from 'node:assert/strict';
import { once } from 'node:events';
import { type TestContext, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { eventually } from '../../../../test/kit/eventually.ts';
import { openStore } from '../../../../test/kit/store.ts';
import type { AiMode, AiVectors } from '../../../shared/bridge/assistant.ts';
import { createEmbedder } from './embedder.ts';

function openEmbedder(t: TestContext, embed: (texts: string[]) => AiVectors) {
  const opened = openStore(t);
  const config = { mode: 'local' as AiMode, embedder: 'a', hangs: false };
  opened.store.setFlag('ai.embedder', 'a');
  let isEmbedding = false;
  const embedder = createEmbedder({
    store: opened.store,
    ai: {
      getMode: () => config.mode,
      embedder: () => config.embedder,
      async embed(texts, { signal } = {}) {
        assert(!isEmbedding, 'two at once');
        isEmbedding = true;
        const { hangs } = config;
        await (hangs ? once(signal!, 'abort') : null);
        isEmbedding = false;
        return hangs ? { ok: false, error: 'ai.err.cancelled' } : embed(texts as string[]);
      },
    },
    pauseMs: 1,
  });
  t.after(embedder.stop);
  const waiting = () => opened.store.embeddings.pending(1000, 1000).map(({ text }) => text.slice(0, 5));
  return { ...opened, ...embedder, config, waiting };
}
const vectors = (texts: string[]): AiVectors => ({ ok: true, vectors: texts.map(() => [1]) });

test('texts get their vectors in batches, except for those that the model refuses', async t => {
  const asked: string[][] = [];
  const { add, tick, config, waiting } = openEmbedder(t, texts => {
    asked.push(texts);
    return texts.some(text => text.length > 1000 || text.includes('💥'))
      ? { ok: false, error: 'ai.err.http' }
      : vectors(texts);
  });
  add(...Array.from({ length: 70 }, (_, i) => ({ text: `Tin ${i}` })));
  add({ text: 'dài'.repeat(1000) }, ...Array.from({ length: 40 }, () => ({ text: '💥' })));
  config.mode = 'off';
  tick();
  assert.equal(asked.length, 0);
  config.mode = 'local';
  tick();
  tick();
  await eventually(() => assert.deepEqual(waiting(), Array(40).fill('💥')));
  assert(asked.every(texts => texts.length <= 32));
  add({ text: 'Mới' });
  tick();
  await eventually(() => assert.deepEqual(asked.at(-1), ['Mới']));
});

test('ends when a server answers nothing of use', async t => {
  const answers: AiVectors[] = [
    { ok: false, error: 'ai.err.network' },
    { ok: true, vectors: [[1], [1]] },
    { ok: true, vectors: [[1], [], [1]] },
    { ok: true, vectors: [[]] },
  ];
  const { add, tick, waiting } = openEmbedder(t, () => answers.shift() ?? assert.fail('asked again'));
  add({ text: 'một' }, { text: 'hai' }, { text: 'ba' });
  for (const left of [3, 2]) {
    tick();
    await eventually(() => assert.equal(answers.length, left));
    assert.deepEqual(waiting(), ['ba', 'hai', 'một']);
  }
  tick();
  await eventually(() => assert.equal(answers.length, 0));
  assert.deepEqual(waiting(), ['hai']);

  const refusal: AiVectors = { ok: false, error: 'ai.err.http' };
  const works = vectors(['ok']);
  const gone: AiVectors = { ok: false, error: 'ai.err.network' };
  const noVector: AiVectors = { ok: true, vectors: [[]] };
  // It refuses any text, goes, and at last gives this one no vector.
  for (const alone of [[refusal], [works, gone], [works, noVector]]) {
    answers.push(refusal, ...alone);
    tick();
    await eventually(() => assert.equal(answers.length, 0));
  }
  await pause(50); // It isn't asked for ever.
});

test('who sets the AI up anew doesn’t wait for a server that hangs', async t => {
  const { add, tick, retry, config, waiting } = openEmbedder(t, vectors);
  add({ text: 'một' });
  config.hangs = true;
  tick();
  await pause(20);
  retry();
  config.hangs = false;
  await eventually(() => assert.deepEqual(waiting(), []));
});

test('a server that only writes gets a rest, another AI begins anew', async t => {
  const refusal: AiVectors = { ok: false, error: 'ai.err.http' };
  let asked = 0;
  const { add, store, tick, config, waiting } = openEmbedder(t, texts => {
    asked++;
    return config.embedder === 'a' ? refusal : { ok: true, vectors: texts.map(() => [0, 1]) };
  });
  const [old] = add({ text: 'cũ' });
  store.embeddings.set(old!.id, [1, 0]);
  add({ text: 'mới' });
  await eventually(() => {
    tick();
    assert.equal(asked, 4); // each time the text, and whether it takes any
  });
  tick();
  await pause(50);
  assert.equal(asked, 4);

  config.embedder = 'b';
  tick();
  await eventually(() => assert.deepEqual([waiting(), store.embeddings.search([0, 1]).length], [[], 2]));
});

test('another model under the same name makes all vectors anew', async t => {
  let vector = [1, 0];
  const { add, store, tick } = openEmbedder(t, texts => ({ ok: true, vectors: texts.map(() => vector) }));
  for (const [text, made] of [
    ['cũ', [1, 0]],
    ['mới', [1, 0, 0]],
  ] as const) {
    vector = [...made];
    add({ text });
    tick();
    await eventually(() => assert.deepEqual(store.embeddings.pending(9, 9), []));
  }
  assert.equal(store.embeddings.search(vector).length, 2);
});
