/** Reads documents for the viewer and writes them back: only over what was read, and keeping what is replaced. */

import { constants, type Stats } from 'node:fs';
import { access, lstat, mkdir, rename } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { FmResult, FmVersion } from '../../shared/bridge/library.ts';
import { type Format, formatOf, MAX_BIN, MAX_TEXT } from '../../shared/file-formats.ts';
import { isZip } from '../../shared/office/zip.ts';
import { createTurnsOfEach } from '../../shared/turns.ts';
import { isGone } from '../disk/errors.ts';
import { copyMark } from '../disk/mark-of-the-web.ts';
import { removeTemporary, temporaryBeside } from '../disk/place.ts';
import { retryHeld } from '../disk/replace-file.ts';
import { answer, Refusal } from './answer.ts';
import type { CheckedFile, Gate } from './gate.ts';
import { type Content, createFirstFree, writeNew } from './new-files.ts';
import { PIECE, piecesOf, readChecked } from './open.ts';
import { norm, realNative, WIN } from './paths.ts';
import type { Versions } from './versions.ts';

const BYTE_ORDER_MARK = Buffer.from([0xef, 0xbb, 0xbf]);
const [CR, LF] = [13, 10];
const hasMark = (bytes: Buffer) => bytes.subarray(0, 3).equals(BYTE_ORDER_MARK);
/** Without the mark, and with plain line feeds. */
const textOf = (bytes: Buffer) => bytes.toString('utf8', hasMark(bytes) ? 3 : 0).replaceAll('\r\n', '\n');

/** The readers of library files and of chat files differ only in what they may touch. */
export function createReaders(gate: Gate) {
  return {
    readText: (path: unknown): Promise<FmResult<{ text: string; mtimeMs: number }>> =>
      answer(async () => {
        const { bytes, mtimeMs } = await readChecked(await gate(path), MAX_TEXT);
        return { text: textOf(bytes), mtimeMs };
      }),
    readBinary: (path: unknown): Promise<FmResult<{ data: Uint8Array; mtimeMs: number }>> =>
      answer(async () => {
        const { bytes, mtimeMs } = await readChecked(await gate(path), MAX_BIN);
        return { data: bytes, mtimeMs };
      }),
    stat: (path: unknown): Promise<FmResult<{ size: number; mtimeMs: number }>> =>
      answer(async () => {
        const { size, mtimeMs } = await lstat((await gate(path)).real);
        return { size, mtimeMs };
      }),
  };
}

export function createWriters(check: Gate, versions: Versions) {
  /** One write of a file at a time, or two could both keep the same old content and lose the first one's. */
  const inTurn = createTurnsOfEach(1);
  /** Of the text that was saved last, which is mostly the next one too; finding it out takes a look at the whole file. */
  let last: { real: string; mtimeMs: number; form: Form } | undefined;

  async function guardedWrite(
    file: CheckedFile,
    expectedMtimeMs: unknown,
    content: Content,
  ): Promise<{ mtimeMs: number }> {
    const { mtimeMs } = await lstat(file.real);
    // An expected time that isn't a number, or is none, is a conflict too.
    if (typeof expectedMtimeMs !== 'number' || !(Math.abs(expectedMtimeMs - mtimeMs) <= 1))
      throw new Refusal('conflict');
    return inTurn(norm(file.real), () => replace(file, content));
  }

  async function replace({ real }: CheckedFile, content: Content): Promise<{ mtimeMs: number }> {
    const [before] = await Promise.all([
      lstat(real), // before anything is read, so that each later change is noticed at the end
      access(real, constants.W_OK), // or a rename would replace what the user has made read-only
    ]);
    const temporary = temporaryBeside(real);
    // Both at once: the disk is what takes time.
    const [kept, written] = [
      versions.keep(real, before.size),
      writeNew(temporary, content, { replaces: { real, before } }),
    ];
    await Promise.allSettled([kept, written]);
    try {
      await written;
      await kept; // without a copy the file stays as it is
      await copyMark(real, temporary);
      await retryHeld(async () => {
        await checkUnchanged(real, before);
        await rename(temporary, real);
      });
    } catch (error) {
      await removeTemporary(temporary);
      await kept.then(version => version.discard()).catch(() => {}); // the file itself still holds it
      throw error;
    }
    // From here on the copy is all that is left of the old text, whatever another program does with the new one.
    (await kept).settle();
    const { mtimeMs } = await lstat(real);
    return { mtimeMs };
  }

  /** A document that has gone while it was edited is written anew where it lay, and never over another one. */
  async function writeAnew({ real }: CheckedFile, content: Content): Promise<{ mtimeMs: number }> {
    await mkdir(dirname(real), { recursive: true });
    if (!(await createFirstFree([real], content))) throw new Refusal('conflict');
    const { mtimeMs } = await lstat(real);
    return { mtimeMs };
  }

  const ownVersions = async (path: unknown) => {
    const file = await check(path, { writableOnly: true });
    return { file, isText: isWritten(file, 'text') };
  };

  return {
    isReadOnly: (path: unknown): Promise<boolean> => check(path).then(isLocked),

    writeText: (path: unknown, text: unknown, expectedMtimeMs: unknown) =>
      answer(async () => {
        if (typeof text !== 'string') throw new Refusal('invalid');
        const isGone = expectedMtimeMs === null;
        const file = await check(path, { writableOnly: true, isGone });
        if (!isWritten(file, 'text')) throw new Refusal('denied');
        if (text.length > MAX_TEXT) throw new Refusal('tooBig'); // its bytes are counted once they are made
        if (isGone) return writeAnew(file, inForm(usualForm(file), text));
        const { real } = file;
        const form = last?.real === real && last.mtimeMs === expectedMtimeMs ? last.form : await formOf(file);
        const { mtimeMs } = await guardedWrite(file, expectedMtimeMs, inForm(form, text));
        last = { real, mtimeMs, form };
        return { mtimeMs };
      }),

    writeBinary: (path: unknown, data: unknown, expectedMtimeMs: unknown) =>
      answer(async () => {
        if (!(data instanceof Uint8Array)) throw new Refusal('invalid');
        const isGone = expectedMtimeMs === null;
        const file = await check(path, { writableOnly: true, isGone });
        if (!isWritten(file, 'bytes')) throw new Refusal('denied');
        if (data.length > MAX_BIN) throw new Refusal('tooBig');
        checkPackage(file, data);
        return isGone ? writeAnew(file, data) : guardedWrite(file, expectedMtimeMs, data);
      }),

    listVersions: (
      path: unknown,
    ): Promise<FmResult<{ versions: FmVersion[]; current: { size: number; mtimeMs: number } }>> =>
      answer(async () => {
        const { real } = await check(path, { writableOnly: true });
        const { size, mtimeMs } = await lstat(real);
        return { versions: await versions.list(real), current: { size, mtimeMs } };
      }),

    readVersion: (path: unknown, id: unknown) =>
      answer(async () => {
        const { file, isText } = await ownVersions(path);
        const { version, bytes } = await versions.read(file.real, id, isText ? MAX_TEXT : MAX_BIN);
        const { ts, size } = version;
        return isText
          ? { kind: 'text' as const, text: textOf(bytes), ts, size }
          : { kind: 'binary' as const, data: bytes, ts, size };
      }),

    /** The stored bytes as they are. What they replace becomes a version too, so a restore can be undone. */
    restoreVersion: (path: unknown, id: unknown, expectedMtimeMs: unknown) =>
      answer(async () => {
        const { file } = await ownVersions(path);
        const { bytes } = await versions.read(file.real, id, MAX_BIN);
        checkPackage(file, bytes);
        return guardedWrite(file, expectedMtimeMs, bytes);
      }),
  };
}

/** What `replace` finds out only once somebody has written something. */
const isLocked = ({ real }: CheckedFile): Promise<boolean> =>
  Promise.all([real, dirname(real)].map(path => access(path, constants.W_OK))).then(
    () => false,
    error => !isGone(error),
  );

const isWritten = ({ ext }: CheckedFile, as: Format['written']) => formatOf(ext)?.written === as;

function checkPackage({ ext }: CheckedFile, data: Uint8Array): void {
  if (ext === 'docx' && !(data.length > 22 && isZip(data))) throw new Refusal('invalid');
}

/** The byte order mark and the line ends, which stay as the file has them. */
interface Form {
  isMarked: boolean;
  hasCrLf: boolean;
}

/** Of a text that nobody has read: without the mark a spreadsheet takes it for one of its own code page. */
const usualForm = ({ ext }: CheckedFile): Form => ({
  isMarked: formatOf(ext)?.also === 'table',
  hasCrLf: WIN,
});

/** The bytes of a text in pieces, see `piecesOf`. */
async function* inForm({ isMarked, hasCrLf }: Form, text: string): AsyncGenerator<Uint8Array> {
  const plain = text.replaceAll('\r\n', '\n');
  const body = hasCrLf ? plain.replaceAll('\n', '\r\n') : plain;
  const encoder = new TextEncoder();
  const piece = new Uint8Array(PIECE);
  let length = 0;
  for (let rest = isMarked ? `\ufeff${body}` : body; rest; ) {
    const { read, written } = encoder.encodeInto(rest, piece);
    rest = rest.slice(read);
    length += written;
    if (length > MAX_TEXT) throw new Refusal('tooBig'); // it could be saved, but never opened again
    yield piece.subarray(0, written);
  }
}

async function formOf(file: CheckedFile): Promise<Form> {
  let isMarked: boolean | undefined;
  let last: number | undefined;
  for await (const piece of piecesOf(file)) {
    isMarked ??= hasMark(piece);
    if (piece.includes('\r\n') || (last === CR && piece[0] === LF)) return { isMarked, hasCrLf: true };
    last = piece.at(-1);
  }
  return { isMarked: !!isMarked, hasCrLf: false };
}

/** Another program may have saved the file while ours was written. */
async function checkUnchanged(real: string, before: Pick<Stats, 'ino' | 'mtimeMs' | 'size'>): Promise<void> {
  const [now, path] = await Promise.all([lstat(real), realNative(real)]);
  const isSame = now.ino === before.ino && now.mtimeMs === before.mtimeMs && now.size === before.size;
  if (!isSame || path !== real) throw new Refusal('conflict');
}
