/** Documents that the library makes itself. No file of the user's is ever overwritten, and none is left half written. */
import type { Stats } from 'node:fs';
import { type FileHandle, open, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { FmFile } from '../../shared/bridge/library.ts';
import { BAD_NAME, splitExtension } from '../../shared/file-name.ts';
import { countedIn, MAX_NAME_BYTES, place, removeTemporary, temporaryBeside } from '../disk/place.ts';
import { Refusal } from './answer.ts';
import type { CheckedFile } from './gate.ts';
import type { ToFile } from './list/records.ts';
import { piecesOf } from './open.ts';
import { norm, WIN } from './paths.ts';
import { copyPermissions } from './permissions.ts';

const MAX_COPIES = 200;
const MAX_STEM = 240;
const MAX_SUFFIX = 40;

/** Bytes, pieces that are made while the file is written, or the file to copy. */
export type Content = Uint8Array | AsyncIterable<Uint8Array> | Pick<CheckedFile, 'real'>;

export function createNewFiles(deps: { toFile: ToFile; add: (file: FmFile) => void }) {
  async function create(folder: string, rootId: string, named: NamedContent): Promise<FmFile> {
    const path = await createNumbered(folder, named);
    const file = deps.toFile(path, rootId, await stat(path));
    deps.add(file);
    return file;
  }

  return {
    create,
    /** A document derived from another one: "Plan (edited).docx" beside "Plan.doc". */
    writeBeside: (source: CheckedFile, suffix: string, ext: string, content: Uint8Array): Promise<FmFile> =>
      create(dirname(source.real), source.rootId, {
        stem: `${splitExtension(basename(source.real)).base} ${suffix}`,
        ext,
        content,
      }),
  };
}
export type NewFiles = ReturnType<typeof createNewFiles>;

interface NamedContent {
  stem: string;
  ext: string;
  content: Content;
}

/** Takes the first free name of "stem.ext", "stem (2).ext" and so on in a folder. */
export async function createNumbered(folder: string, { stem, ext, content }: NamedContent): Promise<string> {
  const source = 'real' in content ? norm(content.real) : '';
  const [first, count] = await countedIn(folder, stem, `.${ext}`);
  function* paths() {
    for (let copy = 0; copy < MAX_COPIES; copy++) {
      const name = copy ? `${first} (${Math.max(count, 1) + copy})` : stem;
      const path = join(folder, `${endOf(name, ext)}.${ext}`);
      if (dirname(path) !== folder) throw new Refusal('denied');
      if (norm(path) === source) throw new Refusal('denied', { message: 'isThere' });
      yield path;
    }
  }
  const path = await createFirstFree(paths(), content);
  if (!path) throw new Refusal('exists');
  return path;
}

/** Writes a new file under the first of these paths that is free, all in one folder; null when none is. */
export async function createFirstFree(
  paths: Iterable<string>,
  content: Content,
  options?: WriteOptions,
): Promise<string | null> {
  let temporary: string | undefined;
  try {
    for (const path of paths) {
      if (!temporary) {
        temporary = temporaryBeside(path);
        await writeNew(temporary, content, options);
      }
      if (await place(temporary, path)) return path;
    }
    return null;
  } finally {
    if (temporary) await removeTemporary(temporary);
  }
}

/** What a derived document is called after its source's name. */
export function nameSuffix(suffix: (() => string) | undefined, byDefault: string, fallback: string): string {
  let text = byDefault;
  try {
    text = suffix?.().trim() || byDefault;
  } catch {
    // A text that can't be looked up must not keep the document from being written.
  }
  return text.replace(new RegExp(BAD_NAME, 'g'), '').trim().slice(0, MAX_SUFFIX) || fallback;
}

/**
 * Of a name that is too long the end stays, with suffix and number. It must not begin like a hidden file then, nor with
 * the vowel sign of a letter that is gone.
 */
function endOf(stem: string, ext: string): string {
  let end = stem.slice(-MAX_STEM);
  while (!WIN && Buffer.byteLength(end) > MAX_NAME_BYTES - ext.length - 1) end = end.slice(1);
  return end === stem ? stem : end.replace(/^(?:[\udc00-\udfff.\s\p{M}]|~\$)+/u, '');
}

interface WriteOptions {
  /** The file that this one is to replace, and whose permissions it takes over. */
  replaces?: { real: string; before: Stats };
  /** The caller sees to it that a power cut can't take the content back. */
  isSyncedLater?: boolean;
}

/** Writes a file that is not there yet, down to the disk. */
export async function writeNew(
  path: string,
  content: Content,
  { replaces, isSyncedLater }: WriteOptions = {},
): Promise<void> {
  const file = await open(path, 'wx');
  try {
    if (replaces && WIN) await copyPermissions(replaces.real, path);
    else if (replaces) {
      await file.chown(-1, replaces.before.gid).catch(() => {}); // it may be a group that the user isn't in
      await file.chmod(replaces.before.mode);
    }
    if (content instanceof Uint8Array) await writeAll(file, content);
    else
      for await (const piece of 'real' in content ? piecesOf(content) : content) await writeAll(file, piece);
    if (!isSyncedLater) await file.sync();
  } finally {
    await file.close();
  }
}

/** In as few steps as the system allows; Node's own way takes one for each half a megabyte. */
async function writeAll(file: FileHandle, bytes: Uint8Array): Promise<void> {
  for (let at = 0; at < bytes.length; ) at += (await file.write(bytes, at)).bytesWritten;
}
