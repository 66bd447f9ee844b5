// What tests and measurements need before they run: the built application, and their own files built beside it.
import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { join, sep } from 'node:path';
import { pathToFileURL } from 'node:url';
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

/** The files with this ending whose path holds one of the words given on the command line, or all. */
export function findFiles(ending) {
  const words = process.argv.slice(2);
  return ['test', 'src']
    .flatMap(root => readdirSync(root, { recursive: true }).map(file => join(root, file)))
    .filter(file => file.endsWith(ending))
    .filter(file => !words.length || words.some(word => file.replaceAll(sep, '/').includes(word)));
}

/**
 * Answers the built files, each with `inject` in front, and what each source imports. They lie in a folder for this run
 * alone, so that several runs don't disturb each other.
 */
export async function buildRun(files, inject = []) {
  const out = join(process.cwd(), 'dist', `run-${process.pid}`);
  mkdirSync(out, { recursive: true });
  process.on('exit', () => rmSync(out, { recursive: true, force: true, maxRetries: 5 }));
  for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => process.exit(1));

  await build(join(out, 'app'));
  const { metafile } = await bundle({
    metafile: true,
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
  const built = files.map(file => join(out, 'files', file.replace(/\.ts$/, '.mjs')));
  return { built, inputs: metafile.inputs };
}

/** The same for tests; one that leaves something open ends soon. */
export const buildTests = files => buildRun(files, ['test/kit/left-open.ts']);

/** Whether a source imports another, by whatever way. */
const uses = (inputs, file, wanted, seen = new Set()) =>
  file === wanted ||
  (!seen.has(file) &&
    !!seen.add(file) &&
    !!inputs[file]?.imports.some(({ path }) => uses(inputs, path, wanted, seen)));

/**
 * The built tests in the order in which they are done soonest: whole programs take longest. Those of the page alone
 * come in a few processes, since each needs a browser and what steers it, which take longer to start than most tests.
 */
export async function planTests() {
  const files = findFiles('.test.ts');
  const { built, inputs } = await buildTests(files);
  const programs = [];
  const pages = [];
  const others = [];
  for (const [i, file] of files.entries()) {
    const has = kit => uses(inputs, file.replaceAll(sep, '/'), `test/kit/${kit}.ts`);
    const isPage = has('demo') && !has('page-texts'); // which makes a page of its process
    (file.startsWith('test') ? programs : isPage ? pages : others).push(built[i]);
  }
  const processes = Math.min(pages.length, availableParallelism());
  const shared = Array.from({ length: processes }, (_, first) => {
    const file = join(process.env.TALVERO_BUILD, `../pages-${first + 1}.mjs`);
    const imports = pages
      .filter((_, i) => i % processes === first)
      .map(page => `import '${pathToFileURL(page)}';\n`);
    writeFileSync(file, imports.join(''));
    return file;
  });
  return [...programs, ...shared, ...others];
}
