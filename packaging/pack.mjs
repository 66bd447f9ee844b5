import { execSync } from 'node:child_process';
import { copyFileSync, existsSync, mkdirSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { build } from '../scripts/build.mjs';

const changed = file => (existsSync(file) ? statSync(file).mtimeMs : 0);

/**
 * Language models need Microsoft's runtime library. A fresh Windows lacks it, so the one of the computer that makes the
 * release is laid beside the program.
 */
function copyRuntime() {
  mkdirSync('release/runtime');
  for (const name of ['msvcp140.dll', 'vcruntime140.dll', 'vcruntime140_1.dll'])
    copyFileSync(join(process.env.SystemRoot, 'System32', name), join('release/runtime', name));
}

/** Builds the application afresh and packs it; the result lies in release/. */
export async function pack(options) {
  const run = command => execSync(command, { stdio: 'inherit' });
  if (changed('packaging/node_modules/.package-lock.json') < changed('packaging/package-lock.json'))
    run('npm ci --prefix packaging --loglevel=error');
  rmSync('release', { recursive: true, force: true });
  await build('release/app');
  if (process.platform === 'win32') copyRuntime();
  run(
    `npm exec --prefix packaging electron-builder -- --projectDir . --config packaging/builder.json ${options}`,
  );
}
