// Packs the application with stand-ins for the desktop's own files, and checks that an installer would hold everything.
import assert from 'node:assert/strict';
import { fork } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { build as bundle } from 'esbuild';
import { pack } from './pack.mjs';

// Outside of this folder, so that nothing is found in its node_modules.
const folder = mkdtempSync(join(tmpdir(), 'talvero-pack-'));
process.on('exit', () => rmSync(folder, { recursive: true, force: true }));
const standIn = join(folder, 'electron');
mkdirSync(standIn);
for (const file of ['electron', 'version']) writeFileSync(join(standIn, file), '');
await pack(`--linux dir -c.electronDist=${standIn}`);

const resources = 'release/linux-unpacked/resources';
const archive = createRequire(import.meta.resolve('./package.json'))('@electron/asar');
archive.extractAll(join(resources, 'app.asar'), join(folder, 'app'));
const files = archive.listPackage(join(resources, 'app.asar'));
for (const file of [
  'page/index.html',
  'page/locales/vi.json',
  'bridge/preload.cjs',
  'build/icon.png',
  'build/icon.ico',
])
  assert.ok(files.includes(`/dist/${file}`), `${file} is missing`);
const unwanted = files.filter(file =>
  /\.map$|\.test\.|^\/(src|test|node_modules\/(ws|esbuild|playwright-core))\b/.test(file),
);
assert.deepEqual(unwanted, []);
assert.match(readFileSync(join(resources, 'app-update.yml'), 'utf8'), /^url: https:/m);
assert.match(
  readFileSync(join(resources, 'licences.txt'), 'utf8'),
  /^docx-preview [\d.]+\n\nApache License/m,
);

// Every package that the program loads must be found inside. Only the browser host uses the three that stay out.
await bundle({
  entryPoints: ['index.js', 'document-worker.js', 'text-worker.js'].map(file =>
    join(folder, 'app/dist/main', file),
  ),
  bundle: true,
  platform: 'node',
  format: 'esm',
  outdir: join(folder, 'loaded'),
  splitting: true,
  external: ['electron', 'ws', 'open', 'trash'],
  loader: { '.node': 'empty' },
  logLevel: 'error',
});

/** The engines look for libraries and data of their own, so each is started from the archive and asked something. */
const ask = (engine, args, task) =>
  new Promise((answer, fail) => {
    const env = { ...process.env, TALVERO_PID: `${process.pid}` };
    const options = { env, serialization: 'advanced', timeout: 300_000 };
    const child = fork(join(folder, 'app/dist/main', engine), args, options);
    child.once('exit', code => fail(new Error(`${engine} ended with ${code}`)));
    child.once('message', reply => {
      child.kill();
      answer(reply);
    });
    child.send(task);
  });
const picture = { path: resolve('test/files/two-lines.webp'), langPath: resolve(resources, 'tessdata') };
assert.match((await ask('ocr-worker.js', [], picture)).value?.text, /Nguyễn Thị Hồng/);
const noModel = { folder, files: [{ name: 'model', sha256: '' }] };
assert.match((await ask('speech-worker.js', [], noModel)).error, /^ENOENT/);
assert.ok('value' in (await ask('model-worker.js', ['gpu'], { load: true })));
console.log(`The archive holds everything: ${files.length} files.`);
