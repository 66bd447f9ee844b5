import { closeSync, fsyncSync, openSync, renameSync, writeFileSync } from 'node:fs';

/** Writes a file whole or not at all: a crash or a full disk leaves the old one. Throws when it can't. */
export function replaceFileSync(path: string, content: string | Uint8Array, mode = 0o666): void {
  const temporary = `${path}.tmp`;
  const file = openSync(temporary, 'w', mode);
  try {
    writeFileSync(file, content);
    // Without this a power cut may keep the rename and lose the content.
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
  renameSync(temporary, path);
}
