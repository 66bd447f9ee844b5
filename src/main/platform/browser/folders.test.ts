import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../../../test/kit/temporary-folder.ts';

const home = temporaryFolder();
const settings = join(home, 'settings');
mkdirSync(settings);
writeFileSync(
  join(settings, 'user-dirs.dirs'),
  '# written by the desktop\nXDG_DOWNLOAD_DIR="$HOME/Tải xuống"\nXDG_DOCUMENTS_DIR="/data/Tài liệu"\n',
);
const onLinux = { HOME: home, XDG_CONFIG_HOME: settings, XDG_DATA_HOME: join(home, 'data') };
Object.assign(process.env, onLinux, { USERPROFILE: home, APPDATA: settings });

test('folders follow the system’s settings', async () => {
  const { findFolders } = await import('./folders.ts');
  const folders = findFolders('an', '/app');
  assert.equal(folders.userData, join(settings, 'Talvero/profiles/an'));
  assert.equal(folders.downloads, join(home, 'Tải xuống'));
  assert.equal(folders.documents, '/data/Tài liệu');
  assert.equal(folders.desktop, join(home, 'Desktop'));
});

test('protected texts are read by the same account alone', async () => {
  const { protect, unprotect } = await import('./secrets.ts');
  const secret = protect('mật khẩu');
  assert.equal(unprotect(secret), 'mật khẩu');
  assert.notEqual(protect('mật khẩu'), secret);
  const changed = Buffer.from(secret, 'base64');
  changed[15]! ^= 1;
  for (const text of [changed.toString('base64'), '', 'x']) assert.equal(unprotect(text), null);
  const key = join(home, 'data/Talvero/protection.key');
  if (process.platform !== 'win32') assert.equal(statSync(key).mode & 0o777, 0o600);
  rmSync(key);
  assert.equal(unprotect(secret), null);
});

const skip = process.platform !== 'linux' && 'only Linux has such entries';
test('the login entry belongs to its arguments', { skip }, async () => {
  const { hasLoginEntry, setLoginEntry } = await import('./login-entry.ts');
  setLoginEntry(['--hidden'], true);
  assert.equal(hasLoginEntry(['--hidden']), true);
  assert.equal(hasLoginEntry([]), false);
  setLoginEntry([], false);
  assert.match(
    readFileSync(join(settings, 'autostart/talvero.desktop'), 'utf8'),
    /^Exec=".+" ".+" "--hidden"$/m,
  );
  setLoginEntry(['--hidden'], false);
  assert.equal(hasLoginEntry(['--hidden']), false);
});
