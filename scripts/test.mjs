// Runs everything, or only the tests whose path holds one of the given words: npm test -- store discovery
import { mkdirSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { run } from 'node:test';
import { spec } from 'node:test/reporters';
import { build as bundle } from 'esbuild';
import { build } from './build.mjs';
import { check } from './check.mjs';

const words = process.argv.slice(2);
const tests = ['src', 'test']
  .flatMap(root => readdirSync(root, { recursive: true }).map(file => join(root, file)))
  .filter(file => file.endsWith('.test.ts') && (!words.length || words.some(word => file.includes(word))));

// A folder for this run alone, so that several runs don't disturb each other.
const out = join('dist', `test-${process.pid}`);
mkdirSync(out, { recursive: true });
process.on('exit', () => rmSync(out, { recursive: true, force: true, maxRetries: 5 }));
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => process.exit(1));

/** Page modules draw icons; Node can't load them from their package. */
const icons = {
  name: 'icons',
  setup: ({ onResolve }) =>
    onResolve({ filter: /\.svg$/ }, ({ path }) => ({ path: join(process.cwd(), 'node_modules', path) })),
};

const checked = words.length ? [] : check();
await build(join(out, 'app'));
await bundle({
  entryPoints: tests,
  outdir: join(out, 'tests'),
  outbase: '.',
  bundle: true,
  splitting: true,
  format: 'esm',
  platform: 'node',
  packages: 'external',
  sourcemap: true,
  loader: { '.css': 'empty', '.svg': 'text' },
  plugins: [icons],
  outExtension: { '.js': '.mjs' },
  logLevel: 'warning',
});

process.env.TALVERO_BUILD = join(process.cwd(), out, 'app');
process.env.NODE_OPTIONS = `${process.env.NODE_OPTIONS ?? ''} --enable-source-maps`;
const files = tests.map(file => join(process.cwd(), out, 'tests', file.replace(/\.ts$/, '.mjs')));
const results = run({ files, concurrency: true, timeout: 120_000 });
results.on('test:fail', () => {
  process.exitCode = 1;
});
results.compose(new spec()).pipe(process.stdout);
await new Promise(done => results.on('end', done));

const faults = await checked;
for (const fault of faults) console.error(fault);
if (faults.length) process.exitCode = 1;
