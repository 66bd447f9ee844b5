// Prints the system's figures, each beside its baseline; with words only those whose file's path holds one of them.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { buildRun, findFiles } from './run-folder.mjs';

// One after the other, because each needs the whole machine.
const { built } = await buildRun(findFiles('.bench.ts'));
for (const file of built) {
  const [code] = await once(spawn(process.execPath, [file], { stdio: 'inherit' }), 'exit');
  if (code) process.exitCode = 1;
}
