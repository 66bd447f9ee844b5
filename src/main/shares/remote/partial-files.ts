/** Where a colleague's document is kept until all of it is here, and how it gets its name then. */
import { hash } from 'node:crypto';
import { lstat, open, rm, truncate } from 'node:fs/promises';
import { join } from 'node:path';
import { cut } from '../../../shared/cut.ts';
import { splitExtension } from '../../../shared/file-name.ts';
import { MAX_NAME_BYTES, place, takeFreeName } from '../../disk/place.ts';
import { soundLength } from '../../disk/power-cut.ts';
import { retryHeld } from '../../disk/replace-file.ts';
import { WIN } from '../../library/paths.ts';

/** A partial file bears the document's name and, in front of this ending, which content it is the beginning of. */
export const PART_RE = /\.[0-9a-f]{12}\.part$/;
/** Of the document's own name: the ending and a number need their room, too. */
const MAX_BYTES = MAX_NAME_BYTES - '.0123456789ab.part'.length;

export function partialPath(folder: string, name: string, content: (string | number)[]): string {
  const key = hash('sha256', content.join('|')).slice(0, 12);
  return join(folder, `${fitting(name)}.${key}.part`);
}

function fitting(name: string): string {
  let { base, extension } = splitExtension(name);
  while (!WIN && Buffer.byteLength(base + extension) > MAX_BYTES) base = cut(base, base.length - 1);
  return base + extension;
}

/** Makes a partial file ready for what follows, and answers how much of it is there. */
export async function resume(partial: string, size: number): Promise<number> {
  const begun = await lstat(partial).catch(() => null);
  // One with a second name has become a document already, which must not change with it.
  const isUsable = begun?.isFile() && begun.nlink <= 1 && begun.size <= size;
  const kept = isUsable ? await soundLength(partial, size) : 0;
  if (kept) {
    await truncate(partial, kept);
    return kept;
  }
  await discard(partial);
  await (await open(partial, 'wx')).close();
  return 0;
}

export const discard = (partial: string, retries?: number): Promise<void> =>
  retryHeld(() => rm(partial, { force: true }), retries);

/** Gives a complete file the document's name, or the first free one of "report (1).pdf" and so on. */
export async function finish(
  partial: string,
  folder: string,
  name: string,
  longest?: number,
): Promise<string> {
  const path = await takeFreeName(folder, fitting(name), path => place(partial, path), longest);
  // A scanner takes its time over a large file. If it still holds this one then, the sweeper comes later.
  await discard(partial, 30).catch(() => {});
  return path;
}
