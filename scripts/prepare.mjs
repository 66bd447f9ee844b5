// Makes `npm start` and `npm test` work on a fresh clone, and does nothing when nothing has changed.
import { execSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { takeTurn } from './turn.mjs';

const changed = file => (existsSync(file) ? statSync(file).mtimeMs : 0);

/** What the build reads, as one line that differs after any change. */
function sources() {
  let newest = changed('package-lock.json');
  let files = 0;
  for (const folder of ['src', 'locales', 'assets', 'scripts'])
    for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
      files++;
      newest = Math.max(newest, changed(join(entry.parentPath ?? entry.path, entry.name)));
    }
  return `${files} ${newest}`;
}

const DAY = 86_400_000;

/** Every build leaves parts under other names. Programs that still run may yet load those of today. */
function removeOldParts() {
  for (const folder of ['dist/main', 'dist/page/parts'])
    for (const name of readdirSync(folder))
      if (changed(join(folder, name)) < Date.now() - DAY) rmSync(join(folder, name), { force: true });
}

// Two starts at the same moment: the second waits until the first has installed and built.
const turn = await takeTurn(`prepare-${process.cwd()}`);
if (changed('node_modules/.package-lock.json') < changed('package-lock.json'))
  execSync('npm ci --ignore-scripts --no-audit --no-fund --loglevel=error', { stdio: 'inherit' });
const now = sources();
const isBuilt = existsSync('dist/built') && readFileSync('dist/built', 'utf8') === now;
if (!isBuilt && !process.argv.includes('--install-only')) {
  const { build } = await import('./build.mjs');
  await build();
  removeOldParts();
  writeFileSync('dist/built', now);
}
turn.close();
