// Makes `npm start` and `npm test` work on a fresh clone, and does nothing when nothing has changed.
import { execSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';

const LOCK = 'dist/preparing';
const changed = file => (existsSync(file) ? statSync(file).mtimeMs : 0);

/** Two starts at the same moment: the second waits until the first has installed and built. */
async function locked(work) {
  mkdirSync('dist', { recursive: true });
  for (;;) {
    try {
      writeFileSync(LOCK, String(process.pid), { flag: 'wx' });
      break;
    } catch (error) {
      if (error.code !== 'EEXIST') throw error;
      const pid = holder();
      if (pid && !isRunning(pid)) rmSync(LOCK, { force: true });
      else await wait(100);
    }
  }
  try {
    return await work();
  } finally {
    rmSync(LOCK, { force: true });
  }
}
/** The process that prepares; 0 while it is just beginning or has just ended. */
function holder() {
  try {
    return Number(readFileSync(LOCK, 'utf8'));
  } catch {
    return 0;
  }
}
function isRunning(pid) {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return error.code === 'EPERM';
  }
}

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

await locked(async () => {
  if (changed('node_modules/.package-lock.json') < changed('package-lock.json'))
    execSync('npm ci --no-audit --no-fund --loglevel=error', { stdio: 'inherit' });
  if (process.argv.includes('--install-only')) return;
  const now = sources();
  if (existsSync('dist/built') && readFileSync('dist/built', 'utf8') === now) return;
  const { build } = await import('./build.mjs');
  await build();
  writeFileSync('dist/built', now);
});
