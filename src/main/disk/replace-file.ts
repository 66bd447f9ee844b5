import { closeSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { open, rename, rm } from 'node:fs/promises';
import { setTimeout as pause } from 'node:timers/promises';
import { codeOf } from './errors.ts';

type WholeContent = string | Uint8Array | Iterable<Buffer>;

/** Writes a file whole or not at all: a crash or a full disk leaves the old one. Throws when it can't. */
export function replaceFileSync(
  path: string,
  content: WholeContent,
  mode = 0o666,
  temporary = `${path}.tmp`,
): void {
  try {
    writeWholeSync(temporary, content, mode);
    renameRetrySync(temporary, path);
  } catch (error) {
    // On a full disk it takes the room that the next try needs.
    rmSync(temporary, { force: true });
    throw error;
  }
}

/** For files that are replaced together: the content is on the disk when this returns. */
export function writeWholeSync(path: string, content: WholeContent, mode = 0o666): void {
  const isWhole = typeof content === 'string' || content instanceof Uint8Array;
  const file = openSync(path, 'w', mode);
  try {
    for (const piece of isWhole ? [content] : content) writeFileSync(file, piece);
    // Without this a power cut may keep the rename and lose the content.
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

/**
 * The same in the background. Pieces that are still to be made are asked for in slices, between which the event loop
 * goes on. As long as the file isn't replaced, removing the temporary one calls the write off.
 */
export async function replaceFile(path: string, pieces: Iterable<Buffer>, mode = 0o666): Promise<void> {
  const temporary = `${path}.tmp`;
  try {
    await writeWhole(temporary, pieces, mode);
    await renameRetry(temporary, path);
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
}

export async function writeWhole(path: string, pieces: Iterable<Buffer>, mode = 0o666): Promise<void> {
  const file = await open(path, 'w', mode);
  try {
    for (const slice of slices(pieces)) {
      const { bytesWritten } = await file.writev(slice);
      if (bytesWritten < slice.reduce((sum, piece) => sum + piece.length, 0))
        throw Object.assign(new Error('The disk took only a part'), { code: 'ENOSPC' });
    }
    await file.sync();
  } finally {
    await file.close();
  }
}

const SLICE_MS = 4;
/** The system takes 1,000 buffers in one call, but handing over so many takes its time too. */
const SLICE_PIECES = 200;

function* slices(pieces: Iterable<Buffer>): Generator<Buffer[]> {
  let slice: Buffer[] = [];
  let start = performance.now();
  for (const piece of pieces) {
    slice.push(piece);
    if (slice.length < SLICE_PIECES && performance.now() - start < SLICE_MS) continue;
    yield slice;
    slice = [];
    start = performance.now();
  }
  if (slice.length) yield slice;
}

/** Windows keeps a file locked for a moment while a virus scanner or the search service looks at it. */
const RENAME_RETRY_CODES = ['EPERM', 'EBUSY', 'EACCES'];
const RENAME_RETRIES = 5;
const renameWaitMs = (retry: number) => 20 * retry;
const mayRetry = (error: unknown, retry: number, retries = RENAME_RETRIES) =>
  retry <= retries && RENAME_RETRY_CODES.includes(codeOf(error));

/** Tries again while another program holds the file: for about 300 ms, or nine seconds with 30 retries. */
export async function retryHeld<T>(work: () => Promise<T>, retries?: number): Promise<T> {
  for (let retry = 1; ; retry++) {
    try {
      return await work();
    } catch (error) {
      if (!mayRetry(error, retry, retries)) throw error;
      await pause(renameWaitMs(retry));
    }
  }
}

/** Renames over the target, which is replaced. */
export const renameRetry = (from: string, to: string): Promise<void> => retryHeld(() => rename(from, to));

/** The same while the whole process waits. */
export function retryHeldSync<T>(work: () => T): T {
  for (let retry = 1; ; retry++) {
    try {
      return work();
    } catch (error) {
      if (!mayRetry(error, retry)) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, renameWaitMs(retry));
    }
  }
}
export const renameRetrySync = (from: string, to: string): void => retryHeldSync(() => renameSync(from, to));

/** A damaged file may still be of use, and the next save would replace it. Answers where it stands now. */
export function setAside(path: string): string {
  const newPath = `${path}.damaged-${Date.now()}`;
  renameRetrySync(path, newPath);
  return newPath;
}
