// What tests and measurements need before they run: the built application, and their own files built beside it.
import { mkdirSync, readdirSync, rmSync } from 'node:fs';
import { join, sep } from 'node:path';
import { build as bundle } from 'esbuild';
import { build } from './build.mjs';

/** Page modules draw icons; Node can't load them from their package. */
const icons = {
  name: 'icons',
  setup: ({ onResolve }) =>
    onResolve({ filter: /^lucide-static\// }, ({ path }) => ({
      path: join(process.cwd(), 'node_modules', path),
    })),
};

/**
 * The files with this ending whose path holds one of the words given on the command line, or all. Those that start whole
 * desks take longest, so they come first.
 */
export function findFiles(ending) {
  const words = process.argv.slice(2);
  return ['test', 'src']
    .flatMap(root => readdirSync(root, { recursive: true }).map(file => join(root, file)))
    .filter(file => file.endsWith(ending))
    .filter(file => !words.length || words.some(word => file.replaceAll(sep, '/').includes(word)));
}

/**
 * Answers the built files, each with `inject` in front. They lie in a folder for this run alone, so that several runs
 * don't disturb each other.
 */
export async function buildRun(files, inject = []) {
  const out = join(process.cwd(), 'dist', `run-${process.pid}`);
  mkdirSync(out, { recursive: true });
  process.on('exit', () => rmSync(out, { recursive: true, force: true, maxRetries: 5 }));
  for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => process.exit(1));

  await build(join(out, 'app'));
  await bundle({
    entryPoints: files,
    inject,
    outdir: join(out, 'files'),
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
  process.env.TALVERO_BUILD = join(out, 'app');
  process.env.NODE_OPTIONS = `${process.env.NODE_OPTIONS ?? ''} --enable-source-maps`;
  return files.map(file => join(out, 'files', file.replace(/\.ts$/, '.mjs')));
}

/** The built tests; one that leaves something open ends soon. */
export const buildTests = (files = findFiles('.test.ts')) => buildRun(files, ['test/kit/left-open.ts']);
