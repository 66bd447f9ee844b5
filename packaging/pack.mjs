import { execSync } from 'node:child_process';
import { existsSync, rmSync, statSync } from 'node:fs';
import { build } from '../scripts/build.mjs';

const changed = file => (existsSync(file) ? statSync(file).mtimeMs : 0);

/** Builds the application afresh and packs it; the result lies in release/. */
export async function pack(options) {
  const run = command => execSync(command, { stdio: 'inherit' });
  if (changed('packaging/node_modules/.package-lock.json') < changed('packaging/package-lock.json'))
    run('npm ci --prefix packaging --ignore-scripts --loglevel=error');
  rmSync('release', { recursive: true, force: true });
  await build('release/app');
  run(
    `npm exec --prefix packaging electron-builder -- --projectDir . --config packaging/builder.json ${options}`,
  );
}
