import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { linkSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';

const IV_BYTES = 12;
const TAG_BYTES = 16;

/** Apart from the user-data folder, so that a copy of that folder can't be read elsewhere. */
const keyFile = () =>
  join(process.env.XDG_DATA_HOME || join(homedir(), '.local/share'), 'Talvero/protection.key');

function accountKey(): Buffer {
  const path = keyFile();
  try {
    return readFileSync(path);
  } catch {
    // Two processes may make it at once; linking lets exactly one of them win, with a whole file.
    const own = `${path}.${process.pid}`;
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    writeFileSync(own, randomBytes(32), { mode: 0o600 });
    try {
      linkSync(own, path);
    } catch {
      // The other process won.
    }
    rmSync(own, { force: true });
    return readFileSync(path);
  }
}

/** Text that only this user's account can read again. */
export function protect(text: string): string {
  const iv = randomBytes(IV_BYTES);
  const cipher = createCipheriv('aes-256-gcm', accountKey(), iv);
  return Buffer.concat([iv, cipher.update(text, 'utf8'), cipher.final(), cipher.getAuthTag()]).toString(
    'base64',
  );
}

/** Null for what was changed, or protected by another account. */
export function unprotect(base64: string): string | null {
  const bytes = Buffer.from(base64, 'base64');
  try {
    const decipher = createDecipheriv('aes-256-gcm', accountKey(), bytes.subarray(0, IV_BYTES));
    decipher.setAuthTag(bytes.subarray(-TAG_BYTES));
    return decipher.update(bytes.subarray(IV_BYTES, -TAG_BYTES), undefined, 'utf8') + decipher.final('utf8');
  } catch {
    return null;
  }
}
