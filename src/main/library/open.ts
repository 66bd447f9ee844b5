import { constants } from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import { codeOf, Refusal } from './answer.ts';
import type { CheckedFile } from './gate.ts';
import { realNative } from './paths.ts';

/** Systems without these flags leave them undefined, which adds nothing. A pipe would otherwise wait for its writer. */
export const READ_ITSELF = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK;

/** Opens a file for reading. Since it was checked, it or a folder above may have become a link that leads elsewhere. */
export async function openChecked({ real }: Pick<CheckedFile, 'real'>): Promise<FileHandle> {
  const file = await open(real, READ_ITSELF).catch(error => {
    throw codeOf(error) === 'ELOOP' ? new Refusal('denied') : error;
  });
  try {
    if ((await file.stat()).isFile() && (await realNative(real)) === real) return file;
    throw new Refusal('denied');
  } catch (error) {
    await file.close();
    throw error;
  }
}

/** A whole file, with the time that it had before: what is written to it meanwhile counts as a later change. */
export async function readChecked(
  checked: Pick<CheckedFile, 'real'>,
  limit: number,
): Promise<{ bytes: Buffer; mtimeMs: number }> {
  const file = await openChecked(checked);
  try {
    const { size, mtimeMs } = await file.stat();
    if (size > limit) throw new Refusal('tooBig');
    const bytes = await file.readFile();
    if (bytes.length > limit) throw new Refusal('tooBig'); // it has grown since
    return { bytes, mtimeMs };
  } finally {
    await file.close();
  }
}
