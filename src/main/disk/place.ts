/** Gives finished files their names. Nothing that another program has put there is lost. */
import { randomBytes } from 'node:crypto';
import { link, lstat, open, rename, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { cut } from '../../shared/cut.ts';
import { sanitizeFileName, splitExtension } from '../../shared/file-name.ts';
import { DAY_MS } from '../../shared/units.ts';
import { codeOf } from './errors.ts';
import { askFar, isThere } from './far-folder.ts';
import { retryHeld } from './replace-file.ts';

/** Linux counts bytes, of which a Vietnamese letter has up to three. */
export const MAX_NAME_BYTES = 255;

/** The temporary file that is to take a file's place. Its dot hides it from the library. */
export function temporaryBeside(path: string): string {
  const tail = `.fm-${randomBytes(4).toString('hex')}.tmp`;
  let name = basename(path);
  while (Buffer.byteLength(name) > MAX_NAME_BYTES - tail.length - 1) name = name.slice(0, -1);
  return join(dirname(path), `.${name}${tail}`);
}

/** Whether a file of this name was to take another one's place; it is still there after a hard end. */
export const isTemporary = (name: string): boolean => /^\..*\.fm-[\da-f]{8}\.tmp$/s.test(name);

/** Nobody writes for so long, here or on another computer whose clock goes wrong. */
export async function removeOldTemporary(path: string): Promise<void> {
  // A renamed document keeps the time of its content, and some servers tell no other.
  const { mtimeMs, ctimeMs } = await lstat(path);
  if (Date.now() - Math.max(mtimeMs, ctimeMs) > DAY_MS) await removeTemporary(path);
}

/** One that a scanner doesn't let go of stays, hidden from the library: what became of the document is settled already. */
export const removeTemporary = (path: string): Promise<void> =>
  retryHeld(() => rm(path, { force: true })).catch(() => {});

/** Gives a temporary file its name, unless that is taken. The temporary one may still be there afterwards. */
export const place = async (temporary: string, path: string): Promise<boolean> =>
  (await addName(temporary, path)) ?? moveOver(temporary, path);

/** Renames a file, unless the new name is taken. See `retryHeld` for the retries. */
export async function moveTo(from: string, to: string, retries?: number): Promise<boolean> {
  await retryHeld(() => rename(from, from), retries); // a program that holds the file would keep its old name, too
  const own = await identityOf(from);
  const isNamed = await addName(from, to);
  if (!isNamed) return isNamed ?? moveOver(from, to);
  // Only the old name goes. Meanwhile another program may have saved something under either of them, or taken the new one away.
  const rest = temporaryBeside(from);
  await retryHeld(() => rename(from, rest), retries);
  const [old, now] = await Promise.all([identityOf(rest), identityOf(to).catch(() => null)]);
  if (old === now || (await place(rest, from))) await removeTemporary(rest);
  return now === own;
}

const identityOf = async (path: string): Promise<bigint> => (await lstat(path, { bigint: true })).ino;

/** Nobody can come in between. Answers nothing where files have only one name, as on USB drives and many shares. */
async function addName(path: string, name: string): Promise<boolean | undefined> {
  try {
    await link(path, name);
    return true;
  } catch (error) {
    if (codeOf(error) === 'EEXIST') return false;
    if (codeOf(error) === 'ENAMETOOLONG') throw error;
    return;
  }
}

/**
 * An empty file holds the name until the content moves in. Only a scanner that looks at the empty one is waited for:
 * while the content itself is held, whoever takes the name keeps it.
 */
async function moveOver(from: string, to: string): Promise<boolean> {
  let isHeld = false;
  const isStillHeld = async () => isHeld && !(await lstat(to)).size;
  try {
    return await retryHeld(async () => {
      await rename(from, from);
      isHeld = (await isStillHeld().catch(() => false)) || (await createEmpty(to));
      if (!isHeld) return false;
      await rename(from, to);
      isHeld = false;
      return true;
    });
  } finally {
    if (await isStillHeld().catch(() => false)) await removeTemporary(to);
  }
}

/** False when something lies there. */
async function createEmpty(path: string): Promise<boolean> {
  try {
    await (await open(path, 'wx')).close();
    return true;
  } catch (error) {
    if (codeOf(error) === 'EEXIST') return false;
    throw error;
  }
}

/** Word and Excel open nothing with a longer path there, and titles of decrees fill a line or two. */
const LONGEST_PATH = process.platform === 'win32' ? 218 : Number.POSITIVE_INFINITY;
const LEAST_NAME = 20;

/** The empty file holds the name, so that nothing else gets it before the content is there. */
export const createFreeFile = (folder: string, rawName: string, longest?: number): Promise<string> =>
  takeFreeName(folder, rawName, path => askFar(path, () => createEmpty(path)), longest);

/** Takes the first free name, "report (1).pdf" after "report.pdf". `take` answers false for one that is taken. */
export async function takeFreeName(
  folder: string,
  rawName: string,
  take: (path: string) => Promise<boolean>,
  longest = LONGEST_PATH,
): Promise<string> {
  const { base: wanted, extension } = splitExtension(sanitizeFileName(rawName));
  const room = longest - join(folder, ` (99)${extension}`).length;
  const base = cut(wanted, Math.max(room, LEAST_NAME)).trimEnd();
  let stem = base;
  for (let number = 0; ; number++) {
    const path = join(folder, `${stem}${number ? ` (${number})` : ''}${extension}`);
    try {
      if (await take(path)) return path;
    } catch (error) {
      if (codeOf(error) !== 'ENAMETOOLONG') throw error;
      // Linux counts bytes: a name of Thai letters can be three times as long there.
      return takeFreeName(folder, cut(base, Math.floor(0.9 * base.length)) + extension, take, longest);
    }
    if (!number) [stem, number] = await countedIn(folder, base, extension);
  }
}

/** "Plan (2)" is followed by "Plan (3)", but only beside "Plan": else its number may be that of a month. */
export async function countedIn(
  folder: string,
  base: string,
  extension: string,
): Promise<[first: string, count: number]> {
  const [, first, count] = /^(.+) \((\d{1,2})\)$/s.exec(base) ?? [];
  const isCounted = first && (await isThere(join(folder, first + extension)).catch(() => false));
  return isCounted ? [first, Number(count)] : [base, 0];
}
