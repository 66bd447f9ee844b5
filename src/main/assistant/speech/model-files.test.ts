import assert from 'node:assert/strict';
import { copyFileSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { limitFiles } from '../../../../test/kit/disk.ts';
import { openHttpServer } from '../../../../test/kit/http-server.ts';
import { makeSpeechModel } from '../../../../test/kit/speech-model.ts';
import { temporaryFolder } from '../../../../test/kit/temporary-folder.ts';
import { downloadStt, importSttDir, sttReady } from './model-files.ts';

/** The model on a server of its maker, and a computer that has none yet. */
async function open(t: TestContext) {
  const source = temporaryFolder();
  const modelsDir = temporaryFolder();
  const model = makeSpeechModel(source);
  const served: string[] = [];
  let missing = '';
  const server = await openHttpServer(t, ({ url }, response) => {
    const name = url!.replace('/models/', '');
    served.push(name);
    if (name === missing) response.writeHead(404).end();
    else response.end(readFileSync(join(source, name)));
  });
  model.baseUrl = `${server}/models`;
  const progress: number[] = [];
  return {
    source,
    modelsDir,
    model,
    served,
    progress,
    lose(name: string) {
      missing = name;
    },
    here: () => readdirSync(join(modelsDir, model.dir)).sort(),
    download: (signal = new AbortController().signal) =>
      downloadStt({
        modelsDir,
        model,
        fetch,
        signal,
        onProgress: told => progress.push('received' in told ? told.received! : -1),
      }),
  };
}
const names = ['decoder.onnx', 'encoder.int8.onnx', 'joiner.int8.onnx', 'silero_vad.onnx', 'tokens.txt'];

test('a download that failed halfway goes on with what is missing', async t => {
  t.mock.method(console, 'error', () => {});
  const { model, modelsDir, served, progress, lose, here, download } = await open(t);
  lose('joiner.int8.onnx');
  assert.deepEqual(await download(), { ok: false, error: 'ai.err.download' });
  assert.deepEqual(here(), names.slice(0, 2));
  lose('');
  served.length = progress.length = 0;
  assert.deepEqual(await download(), { ok: true });
  assert.deepEqual(served, ['joiner.int8.onnx', 'tokens.txt', 'silero_vad.onnx']);
  const sizes = model.files.map(({ size }) => size);
  assert.ok(progress[0]! > sizes[0]! + sizes[1]!);
  assert.equal(
    progress.at(-1),
    sizes.reduce((sum, size) => sum + size),
  );
  assert.ok(sttReady(modelsDir, model));
});

test('a disk without room is told, from the Internet and from a folder', async t => {
  t.mock.method(console, 'error', () => {});
  const { source, model, modelsDir, download } = await open(t);
  if (!limitFiles(1)) return t.skip('no limit here');
  t.after(() => limitFiles('unlimited'));
  const full = { ok: false, error: 'ai.err.noSpace' };
  assert.deepEqual([await download(), await importSttDir(source, modelsDir, model)], [full, full]);
});

test('neither a foreign file nor one whose digest is unknown comes from the server', async t => {
  t.mock.method(console, 'error', () => {});
  const { source, model, served, here, download } = await open(t);
  const tokens = join(source, 'tokens.txt');
  writeFileSync(tokens, readFileSync(tokens).reverse());
  assert.deepEqual(await download(), { ok: false, error: 'ai.err.sttBadModel' });
  assert.deepEqual(here(), names.slice(0, 3));
  model.files[3]!.sha256 = '';
  served.length = 0;
  assert.deepEqual(await download(), { ok: false, error: 'ai.err.download' });
  assert.deepEqual(served, []);
  assert.deepEqual(await download(AbortSignal.abort()), { ok: false, error: 'ai.err.cancelled' });
});

test('a folder is taken whole or not at all', async t => {
  const { source, modelsDir, model, here } = await open(t);
  const stick = join(temporaryFolder(), 'Mô hình giọng nói');
  mkdirSync(stick);
  for (const name of names) copyFileSync(join(source, name), join(stick, name));
  writeFileSync(join(stick, 'README.txt'), 'Orvik');
  const take = () => importSttDir(stick, modelsDir, model);
  const refused = { ok: false, error: 'ai.err.sttBadModel' };
  const detector = join(stick, 'silero_vad.onnx');
  const whole = readFileSync(detector);
  writeFileSync(detector, Buffer.alloc(whole.length));
  assert.deepEqual(await take(), refused);
  assert.deepEqual(here(), []);
  writeFileSync(detector, whole);
  assert.deepEqual(await take(), { ok: true });
  assert.deepEqual(here(), names);
});
