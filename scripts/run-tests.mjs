// Runs built test files and prints what they found; the exit code tells whether one failed.
import { availableParallelism } from 'node:os';
import { run } from 'node:test';
import { spec } from 'node:test/reporters';
import { pathToFileURL } from 'node:url';

/** Tests wait half of their time: for a network that comes back, a window that opens. */
const AT_ONCE = Math.ceil(availableParallelism() * 1.5);

export async function runTests(files) {
  const results = run({ files, concurrency: AT_ONCE, timeout: 240_000 });
  results.on('test:fail', () => {
    process.exitCode = 1;
  });
  results.compose(new spec()).pipe(process.stdout);
  await new Promise(done => results.on('end', done));
}

if (import.meta.url === pathToFileURL(process.argv[1]).href) await runTests(process.argv.slice(2));
