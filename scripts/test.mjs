// Runs everything, or only the tests whose path holds one of the given words: npm test -- store discovery
import { check } from './check.mjs';
import { planTests } from './run-folder.mjs';
import { runTests } from './run-tests.mjs';

const isAll = process.argv.length === 2;
const checked = isAll ? check() : [];
await runTests(await planTests());

const faults = await checked;
for (const fault of faults) console.error(fault);
if (faults.length) process.exitCode = 1;
