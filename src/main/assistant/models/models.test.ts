/*
 * Drives createModels as the page would, with real files in a temporary folder, a local server as
 * the hub and a stub in place of the engine. Each test calls open for a fresh set of these, then
 * checks the answers, the progress news and above all which files are left in the folder. The stub
 * takes a file for a model only if it equals MODEL byte for byte, so whatever else is served or
 * picked must be turned away.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import type { RequestListener } from 'node:http';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { limitFiles } from '../../../../test/kit/disk.ts';
import { eventually } from '../../../../test/kit/eventually.ts';
import { openHttpServer } from '../../../../test/kit/http-server.ts';
import { temporaryFolder } from '../../../../test/kit/temporary-folder.ts';
import type { ModelProgress } from '../../../shared/bridge/assistant.ts';
import { type BuiltinKind, EMBED_MODEL, GEN_MODELS, genSpec } from '../builtin/catalog.ts';
import type { BuiltinAi } from '../builtin/engine.ts';
import { modelExists } from './model-files.ts';
import { createModels } from './models.ts';

const MODEL = Buffer.alloc(100_000, 'GGUF');
const EMBED = EMBED_MODEL.file;
const failed = (error: string) => ({ ok: false, error: `ai.err.${error}` });
const sendModel: RequestListener = (_, response) => response.end(MODEL);

/** The operations over a folder of their own, with a hub on this computer that serves as told. */
async function open(t: TestContext, serve: RequestListener = sendModel) {
  const modelsDir = join(temporaryFolder(), 'models');
  // Left as if the program had ended during a download; createModels has to sweep it away.
  const leftHalfDone = join(modelsDir, 'old.gguf.part');
  mkdirSync(modelsDir);
  writeFileSync(leftHalfDone, '');
  const progress: ModelProgress[] = [];
  const flags = new Map<string, string>();
  // What the file picker answers. It stays empty until a test puts a path in, which counts as the
  // user closing the picker.
  const picked: string[] = [];
  let genId = 'qwen2.5-1.5b';
  let embedders = 0;
  const builtin = {
    getGenId: () => genId,
    // The default id matters, as modelStatus asks with a kind alone and means the chosen model.
    ready: (kind: BuiltinKind, id = genId) => modelExists(kind, modelsDir, id),
    isDamaged: () => false,
    setGenId(id: string) {
      genId = id;
    },
    hardware: async () => ({ cpuName: '', cores: 4, ramGB: 8, gpu: null }),
    async check(path: string) {
      if (!readFileSync(path).equals(MODEL)) throw new Error('no model');
    },
    replace: (_: string, put: () => Promise<void>) => put(),
  } as unknown as BuiltinAi;
  const models = createModels({
    modelsDir,
    builtin,
    warmUp() {},
    hub: `${await openHttpServer(t, serve)}/`,
    flags: { getFlag: key => flags.get(key), setFlag: (key, value) => void flags.set(key, value) },
    platform: { fetch, pickFiles: async () => picked, pickFolder: async () => null },
    onProgress: news => progress.push(news),
    onEmbedder: () => embedders++,
  });
  const files = () => readdirSync(modelsDir).sort();
  // The sweep runs unawaited. Waiting for it here proves that it works and keeps it apart from the
  // partial files that the tests write.
  await eventually(() => assert(!existsSync(leftHalfDone)));
  return { models, modelsDir, progress, flags, picked, files, embedders: () => embedders };
}

test('a downloaded model is there under its name, and the page hears how far it is', async t => {
  const asked: string[] = [];
  const { models, progress, files, embedders } = await open(t, (request, response) => {
    asked.push(request.url!);
    // The hub keeps its files elsewhere.
    if (!request.url!.startsWith('/store')) return response.writeHead(302, { location: '/store' }).end();
    sendModel(request, response);
  });
  assert.deepEqual(await models.downloadModel('embed'), { ok: true });
  // One slash before the path, although the hub's address was given with one at its end, and then
  // the place the redirect leads to.
  assert.deepEqual(asked, [`/${EMBED_MODEL.url}`, '/store']);
  assert.deepEqual(files(), [EMBED]);
  // Only the last two are compared, because how many reports come before them depends on timing.
  assert.deepEqual(progress.slice(-2), [
    { kind: 'embed', received: MODEL.length, total: MODEL.length },
    { kind: 'embed', done: true },
  ]);
  assert.equal(embedders(), 1);

  progress.length = 0;
  assert.deepEqual(await models.downloadModel('embed'), { ok: true });
  // The model is ready by now, so success is told again without any byte count, and the hub gets
  // no third request.
  assert.deepEqual(progress, [{ kind: 'embed', done: true }]);
  assert.equal(asked.length, 2);
  assert.deepEqual(
    models.modelStatus().map(({ kind, ready }) => [kind, ready]),
    [
      ['gen', false],
      ['embed', true],
    ],
  );
});

test('one model comes after the other, and a cancelled one leaves nothing behind', async t => {
  let isSlow = true;
  const { models, progress, files } = await open(t, (request, response) => {
    if (!isSlow) return sendModel(request, response);
    // Sends 1,000 of the 100,000 bytes and leaves the answer open, so this download keeps its turn
    // until it is cancelled.
    response.writeHead(200, { 'content-length': MODEL.length }).write(MODEL.subarray(0, 1000));
  });
  // An id that the catalog lacks stands for the chosen model, as the progress below shows with its
  // genId.
  const running = models.downloadModel('gen', 'unknown');
  await eventually(() => assert.equal(progress.length, 1));
  assert.deepEqual(progress, [{ kind: 'gen', genId: 'qwen2.5-1.5b', received: 1000, total: MODEL.length }]);
  const next = models.downloadModel('embed');
  const unwanted = models.downloadModel('gen', 'qwen3.5-4b');
  // The same model as `running`, so this call shares that download and is cancelled along with it.
  const again = models.downloadModel('gen');
  models.cancelDownload('gen', 'qwen3.5-4b');
  assert.deepEqual(await unwanted, failed('cancelled')); // though its turn hasn't come
  // Has to change before the cancel, which frees the turn: the embed request that follows must get
  // the whole model.
  isSlow = false;
  models.cancelDownload('gen');
  for (const cancelled of [running, again]) assert.deepEqual(await cancelled, failed('cancelled'));
  assert.deepEqual(await next, { ok: true });
  // The 1,000 bytes of the cancelled download had gone to a partial file, and that is gone too.
  assert.deepEqual(files(), [EMBED]);
});

test('what is no model never takes the place of one', async t => {
  const html: RequestListener = (_, response) => response.end('<html>Please log in</html>');
  const { models, modelsDir, picked, files } = await open(t, html);
  // The transfer itself succeeds here; it is the check of the partial file that fails.
  assert.deepEqual(await models.downloadModel('embed'), failed('download'));
  assert.deepEqual(await models.downloadModel('other'), failed('download'));
  assert.deepEqual(await models.pickModelFile('embed'), failed('cancelled'));
  const folder = temporaryFolder();
  const give = (name: string, content: Buffer) => {
    picked[0] = join(folder, name);
    // Each file needs a name of its own, since a read-only one can't simply be written over by the
    // next.
    writeFileSync(picked[0], content, { mode: 0o444 }); // as on a locked stick
  };
  give('good.gguf', MODEL);
  assert.deepEqual(await models.pickModelFile('embed'), { ok: true });
  // An empty file, and one of 99,999 bytes that lacks only the first. Both fail the check, which
  // comes before the replacing, so the good model stays.
  for (const damaged of [Buffer.alloc(0), MODEL.subarray(1)]) {
    give(`${damaged.length}.gguf`, damaged);
    assert.deepEqual(await models.pickModelFile('embed'), failed('download'));
  }
  assert.deepEqual(files(), [EMBED]);
  assert.ok(readFileSync(join(modelsDir, EMBED)).equals(MODEL));
});

test('whoever has no Internet reads so, and not that the hub has no such model', async t => {
  // Held in a variable so that one server can change its behaviour between downloads.
  let answer: RequestListener = request => request.destroy();
  const { models } = await open(t, (request, response) => answer(request, response));
  assert.deepEqual(await models.downloadModel('embed'), failed('noInternet'));
  // 503 counts as a fault of the line inside fetchFile, but when it gives up it throws the
  // HttpError behind it. So both statuses end as `download`, not `noInternet`.
  for (const status of [404, 503]) {
    answer = (_, response) => response.writeHead(status).end();
    assert.deepEqual(await models.downloadModel('embed'), failed('download'));
  }
});

test('where a digest is known, nothing else comes from the hub', async t => {
  const { models, files } = await open(t);
  // EMBED_MODEL is shared by the whole test file, so the digest must go again even if an assertion
  // fails.
  t.after(() => delete EMBED_MODEL.sha256);
  EMBED_MODEL.sha256 = '0'.repeat(64);
  assert.deepEqual(await models.downloadModel('embed'), failed('download'));
  assert.deepEqual(files(), []);
  EMBED_MODEL.sha256 = createHash('sha256').update(MODEL).digest('hex');
  assert.deepEqual(await models.downloadModel('embed'), { ok: true });
});

test('a disk without room is told, and gets back what was taken', async t => {
  const { models, files } = await open(t);
  // The limit is half of the model's 100,000 bytes. Where none can be set, the download would
  // simply succeed and prove nothing.
  if (!limitFiles(MODEL.length / 2)) return t.skip('no limit here');
  t.after(() => limitFiles('unlimited'));
  assert.deepEqual(await models.downloadModel('embed'), failed('noSpace'));
  assert.deepEqual(files(), []);
});

test('the catalog shows what suits this computer, and keeps a choice only of what it holds', async t => {
  const { models, modelsDir, flags } = await open(t);
  writeFileSync(join(modelsDir, genSpec('qwen3.5-4b').file), MODEL);
  const catalog = await models.setGenModel('qwen3.5-4b');
  assert.equal(catalog.selected, 'qwen3.5-4b');
  // The advice follows from the stub's hardware, 4 cores, 8 GB and no graphics card, and not from
  // what the user chose.
  assert.deepEqual(catalog.recommended, { id: 'qwen3.5-2b', reason: 'cpu' });
  assert.deepEqual(
    catalog.models.map(({ id }) => id),
    GEN_MODELS.map(({ id }) => id),
  );
  // `damaged` is absent rather than false, since stateOf adds it only for a damaged model.
  assert.deepEqual(catalog.models[3], {
    id: 'qwen3.5-4b',
    label: 'Qwen3.5 4B',
    tier: 'standard',
    sizeMB: 2614,
    experimental: false,
    ready: true,
    warning: 'ram',
  });
  assert.equal((await models.setGenModel('unknown')).selected, 'qwen3.5-4b');
  assert.equal(flags.get('ai.genModel'), 'qwen3.5-4b');
});
