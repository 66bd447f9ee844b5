import { constants } from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import { MIB } from '../../shared/units.ts';
import { codeOf } from '../disk/errors.ts';
import { Refusal } from './answer.ts';
import type { CheckedFile } from './gate.ts';
import { realNative } from './paths.ts';

export const PIECE = MIB;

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

/**
 * What a file holds, in pieces that all take the same memory: each is good until the next is asked for. A long document
 * is copied faster so, since fresh memory for the whole of it can take the system longer than the disk.
 */
export async function* piecesOf(checked: Pick<CheckedFile, 'real'>): AsyncGenerator<Buffer> {
  const file = await openChecked(checked);
  try {
    const piece = Buffer.allocUnsafeSlow(PIECE);
    for (;;) {
      const { bytesRead } = await file.read(piece);
      if (!bytesRead) return;
      yield piece.subarray(0, bytesRead);
    }
  } finally {
    await file.close();
  }
}

/** A whole file, as it was when the reading began: what is written to it meanwhile counts as a later change. */
export async function readChecked(
  checked: Pick<CheckedFile, 'real'>,
  limit: number,
): Promise<{ bytes: Buffer; mtimeMs: number }> {
  const file = await openChecked(checked);
  try {
    const { mtimeMs, size } = await file.stat();
    if (size > limit) throw new Refusal('tooBig');
    return { bytes: await readAll(file, size), mtimeMs };
  } finally {
    await file.close();
  }
}

/** In as few steps as the system allows; what was added since the file was measured is left out. */
async function readAll(file: FileHandle, size: number): Promise<Buffer> {
  const bytes = Buffer.allocUnsafeSlow(size);
  let length = 0;
  while (length < size) {
    const { bytesRead } = await file.read(bytes, length, size - length, length);
    if (!bytesRead) break;
    length += bytesRead;
  }
  return bytes.subarray(0, length);
}
