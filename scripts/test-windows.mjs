// Runs the back end's tests and a whole program on Windows, as near as Wine gets: npm run test:windows -- store lan/
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildTests, findFiles } from './run-folder.mjs';
import { runTests, startedWith } from './run-tests.mjs';
import { takeTurn } from './turn.mjs';
import { ALONE, endWine, setUpWine, windowsNode } from './wine.mjs';

/** Runs a script there, with nothing but its own network, and answers the exit code. */
function runThere(args, stdio) {
  const home = mkdtempSync(join(tmpdir(), 'talvero-'));
  const env = { ...process.env, HOME: home, CI: '' }; // a browser is nothing that one could demand there
  const [program, ...rest] = [...ALONE, windowsNode, ...args];
  const { status } = spawnSync(program, rest, { env, stdio });
  endWine();
  rmSync(home, { recursive: true, force: true });
  return status;
}

function isThere() {
  try {
    setUpWine();
    if (runThere(['-e', '0'], 'ignore') === 0) return true;
    console.warn('No tests on Windows: Wine does not start.');
  } catch (error) {
    console.warn(`No tests on Windows: ${error.stderr || error.message}`);
  }
  return false;
}

const turn = await takeTurn('test-windows'); // there is one Wine for the whole computer
if (isThere()) {
  const files = findFiles('.test.ts');
  const programs = files.filter(file => file.endsWith('windows.test.ts'));
  const backEnd = files.filter(file => /^(src.main|test.start)/.test(file));
  const { built } = await buildTests([...programs, ...backEnd]);
  if (backEnd.length && runThere(startedWith(built.slice(programs.length)), 'inherit')) process.exitCode = 1;
  process.env.TALVERO_WINDOWS = windowsNode;
  await runTests(built.slice(0, programs.length));
  endWine();
}
turn.close();
