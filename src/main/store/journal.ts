import {
  appendFileSync,
  closeSync,
  existsSync,
  fdatasync,
  ftruncateSync,
  openSync,
  readdirSync,
  readSync,
  rmSync,
  statSync,
  truncateSync,
} from 'node:fs';
import { basename, dirname } from 'node:path';
import { parsedJson } from '../../shared/fields.ts';
import { MIB } from '../../shared/units.ts';
import { retryHeldSync } from '../disk/replace-file.ts';
import { SavedFile, type SavedFileOptions } from '../disk/saved-file.ts';

/** The section of the store, the id in it, and the new value; null for one that was deleted. */
export type Change = [section: string, id: string, value: unknown];

interface Part {
  path: string;
  /** Stays open while this process writes: nobody can keep it from being emptied. */
  file?: number;
  /** Something couldn't be written. */
  hasGap?: boolean;
}

/**
 * Until the system writes them to the disk some seconds later, a power cut would take the changes away. Mostly a save has
 * brought them there before.
 */
const SYNC_AFTER_MS = 1_000;
const PIECE_BYTES = MIB;

/**
 * The changes that aren't in the store's file yet. Each is appended as it is made, which takes microseconds, so that the
 * end of the program takes none away. A save of the whole file begins a new part, and makes the earlier ones needless.
 *
 * Every change holds the whole value: those that the file has already do no harm when they are applied again.
 */
export class Journal {
  #sync: NodeJS.Timeout | undefined;
  readonly #path: string;
  readonly #prefix: string;
  /** Those that the last save lacks, the newest last. */
  readonly #parts: Part[];
  /** How many of them the save that is under way covers. */
  #covered = 0;
  #last: number;

  constructor(storePath: string) {
    this.#path = storePath;
    this.#prefix = `${storePath}.journal-`;
    const numbers = namesIn(dirname(storePath))
      .filter(name => name.startsWith(basename(this.#prefix)))
      .map(name => Number(name.slice(basename(this.#prefix).length)))
      .filter(number => number > 0) // somebody may have made a copy
      .sort((a, b) => a - b);
    this.#parts = numbers.map(number => ({ path: this.#prefix + number }));
    this.#covered = this.#parts.length;
    this.#last = numbers.at(-1) ?? 0;
  }

  get isEmpty(): boolean {
    return !this.#parts.length;
  }

  /** What an earlier run of the program has left. */
  *changes(): Generator<Change> {
    for (const { path } of this.#parts)
      for (const line of linesOf(path)) {
        // Nothing for one that a full disk or the end of the program cut off: nobody was told that it is safe.
        const change = parsedJson(line) as Change | undefined;
        if (change) yield change;
      }
  }

  /** Changes from before this time would undo what the file has got since. */
  forgetBefore(timeMs: number): void {
    if (!this.#parts.some(({ path }) => statSync(path).mtimeMs > timeMs)) this.#saved();
  }

  /** Whether everything would be there again if the program ended now. */
  get isWhole(): boolean {
    return this.#parts.every(part => !part.hasGap);
  }

  /** Throws when changes can't be written any more; the next save then has to bring them. */
  add(...change: Change): void {
    if (this.#covered === this.#parts.length) this.#parts.push({ path: this.#prefix + ++this.#last });
    const part = this.#parts.at(-1)!;
    try {
      part.file ??= openSync(part.path, 'a');
      // The break stands in front, or a line that a full disk cut off would spoil the next one.
      appendFileSync(part.file, `\n${JSON.stringify(change)}`);
      this.#sync ??= setTimeout(() => this.#writeThrough(), SYNC_AFTER_MS).unref();
    } catch (error) {
      const isKnown = part.hasGap;
      part.hasGap = true;
      if (!isKnown) throw error;
    }
  }

  #writeThrough(): void {
    this.#sync = undefined;
    const file = this.#parts.at(-1)?.file;
    if (file !== undefined) fdatasync(file, () => {}); // Where it fails, the next save brings the changes.
  }

  /** The file that these are the changes of. */
  createFile(options: Omit<SavedFileOptions, 'path'>): SavedFile {
    return new SavedFile({
      ...options,
      path: this.#path,
      pieces: () => {
        this.#covered = this.#parts.length; // later changes may not be in it
        return options.pieces();
      },
      onSaved: () => {
        this.#saved();
        options.onSaved?.();
      },
      onError: error => {
        this.goOn();
        options.onError(error);
      },
    });
  }

  /**
   * Changes go on in the newest part, since the save has failed or isn't needed yet. Otherwise each try and each start
   * would begin another one.
   */
  goOn(): void {
    this.#covered = Math.max(0, Math.min(this.#covered, this.#parts.length - 1));
  }

  #saved(): void {
    const stuck = this.#parts.splice(0, this.#covered).filter(part => !discard(part));
    this.#parts.unshift(...stuck);
    this.#covered = stuck.length;
  }
}

/** A part that came back later would undo newer changes, so it is emptied, whoever keeps it from being deleted. */
function discard(part: Part): boolean {
  try {
    if (part.file === undefined) truncateSync(part.path);
    else {
      ftruncateSync(part.file);
      closeSync(part.file);
      part.file = undefined;
    }
  } catch {
    return !existsSync(part.path);
  }
  part.hasGap = false;
  try {
    rmSync(part.path, { force: true });
  } catch {
    // Empty, it does no harm.
  }
  return true;
}

/** Read in pieces, since some hold more than fits into one text. */
function* linesOf(path: string): Generator<string> {
  const file = retryHeldSync(() => openSync(path, 'r'));
  try {
    const piece = Buffer.allocUnsafe(PIECE_BYTES);
    let begun: Buffer[] = [];
    for (let count = readSync(file, piece); count > 0; count = readSync(file, piece)) {
      let start = 0;
      for (let end = piece.indexOf('\n'); end >= 0 && end < count; end = piece.indexOf('\n', start)) {
        yield Buffer.concat([...begun, piece.subarray(start, end)]).toString();
        begun = [];
        start = end + 1;
      }
      begun.push(Buffer.from(piece.subarray(start, count)));
    }
    yield Buffer.concat(begun).toString();
  } finally {
    closeSync(file);
  }
}

/** None of a folder that isn't there: it is made with the first file. */
export function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}
