import { createWriteStream, mkdtempSync, rmSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';

/** Copies of the files that an ordinary browser hands over, under their own names, until the program ends. */
export function createUploads() {
  let folder = '';
  let count = 0;
  return {
    async store(name: string, body: Readable): Promise<string> {
      folder ||= mkdtempSync(join(tmpdir(), 'talvero-'));
      const own = join(folder, String(++count)); // two files may have one name
      await mkdir(own);
      const path = join(own, name.replace(/[/\\:\0]/g, '_').replace(/^\.+$/, '_'));
      await pipeline(body, createWriteStream(path, { mode: 0o600 }));
      return path;
    },
    remove() {
      if (folder) rmSync(folder, { recursive: true, force: true });
    },
  };
}
