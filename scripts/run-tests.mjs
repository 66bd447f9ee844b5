// Runs built test files and prints what they found; the exit code tells whether one failed.
import { resolve } from 'node:path';
import { run } from 'node:test';
import { spec } from 'node:test/reporters';
import { pathToFileURL } from 'node:url';

export async function runTests(files, isAgain = false) {
  const unbegun = [];
  const results = run({ files, concurrency: true, timeout: 600_000 });
  results.on('test:fail', ({ name, details }) => {
    const file = files.find(file => resolve(file) === resolve(name));
    // Now and then Wine can't start a process.
    if (file && !isAgain && details.error.cause?.syscall === 'spawn') unbegun.push(file);
    else process.exitCode = 1;
  });
  results.compose(new spec()).pipe(process.stdout);
  await new Promise(done => results.on('end', done));
  if (unbegun.length) await runTests(unbegun, true);
}

/** What another Node than this one is started with to run them. */
export const startedWith = files => [
  '--experimental-test-module-mocks',
  '--disable-warning=ExperimentalWarning',
  'scripts/run-tests.mjs',
  ...files,
];

if (import.meta.url === pathToFileURL(process.argv[1]).href) await runTests(process.argv.slice(2));
