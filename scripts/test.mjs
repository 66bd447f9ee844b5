// Runs everything, or only the tests whose path holds one of the given words: npm test -- store discovery
import { run } from 'node:test';
import { spec } from 'node:test/reporters';
import { check } from './check.mjs';
import { buildRun, findFiles } from './run-folder.mjs';

const isAll = process.argv.length === 2;
const checked = isAll ? check() : [];
const files = await buildRun(findFiles('.test.ts'), ['test/kit/left-open.ts']);
const results = run({ files, concurrency: true, timeout: 240_000 });
results.on('test:fail', () => {
  process.exitCode = 1;
});
results.compose(new spec()).pipe(process.stdout);
await new Promise(done => results.on('end', done));

const faults = await checked;
for (const fault of faults) console.error(fault);
if (faults.length) process.exitCode = 1;
