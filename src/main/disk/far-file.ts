/** A file that may lie on a file server, where even closing it can take for ever. */
import { type FileHandle, open } from 'node:fs/promises';
import { SECOND_MS } from '../../shared/units.ts';
import { askFar } from './far-folder.ts';

const CLOSE_AGAIN_MS = 10 * SECOND_MS;

/** One that opens when nobody waits for it any more is closed again. */
export async function openFar(path: string, flags: number): Promise<FileHandle> {
  let opening: Promise<FileHandle> | undefined;
  const ask = () => {
    opening = open(path, flags);
    return opening;
  };
  try {
    return await askFar(path, ask);
  } catch (error) {
    opening?.then(file => closeFar(path, file)).catch(() => {}); // it didn't open
    throw error;
  }
}

/** While its server is silent, it's closed later, and nobody waits for that. */
export const closeFar = (path: string, file: FileHandle): Promise<void> =>
  askFar(path, () => file.close()).catch(() => {
    setTimeout(() => void closeFar(path, file), CLOSE_AGAIN_MS).unref();
  });
