import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const folders: string[] = [];

/** A new empty folder, deleted when this process ends: by then nothing of it still writes there. */
export function temporaryFolder(): string {
  if (!folders.length) process.on('exit', removeAll);
  const folder = mkdtempSync(join(tmpdir(), 'talvero-'));
  folders.push(folder);
  return folder;
}

function removeAll() {
  for (const folder of folders)
    try {
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    } catch (error) {
      // A scanner or a browser that is still ending holds a file. What a test has shown stays true.
      console.error(`left behind: ${(error as Error).message}`);
    }
}
