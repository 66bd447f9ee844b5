import { rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { HOUR_MS } from '../../shared/units.ts';
import { replaceFile, replaceFileSync, retryHeldSync } from './replace-file.ts';
import { freeBytes, isDiskFull } from './room.ts';

/** Hears what becomes of the files that must not be lost. */
export interface SaveWatch {
  saved(path: string): void;
  failed(path: string, error: unknown): void;
  /** The file couldn't be read, and stands under another name now. */
  setAside(path: string, newPath: string): void;
}

/** A full disk gets room again, and another program lets go of the file. */
const RETRY_MS = 5_000;
/** A large file that is written for every message wears a disk out within years, and keeps an old one busy all day. */
const PER_HOUR = 1_000_000_000;
/** Some disks are wrong about their room, so after this time a write is tried whatever they say. */
const LONGEST_WAIT_MS = 300_000;

export interface SavedFileOptions {
  path: string;
  /** Who may read a new file. */
  mode?: number;
  /** From the first unsaved change to its write. */
  delayMs: number;
  /** The part of its time that the program may spend on writing; a large file is then written less often. */
  share?: number;
  /** Bytes that may be written at once, and again in each hour. */
  perHour?: number;
  /**
   * The whole content, asked for piece by piece while the event loop goes on. What changes after its piece was given
   * out is saved by the next write.
   */
  pieces: () => Iterable<Buffer>;
  /** Runs before each write in the background. */
  prepare?: () => Promise<void>;
  onSaved?: () => void;
  /** The write is tried again by itself. */
  onError: (error: unknown) => void;
}

/** Keeps a file up to date with what is in memory: one write at a time, in the background, each of the whole file. */
export class SavedFile {
  readonly #options: SavedFileOptions;
  #timer: NodeJS.Timeout | undefined;
  #due = 0;
  #isChanged = false;
  #isWriting = false;
  #hurries = false;
  #lastWrite = Promise.resolve();
  #tookMs = 0;
  /** How much of the content was given out for this write. */
  #given = 0;
  /** What was written lately. */
  #spent = 0;
  #spentAt = 0;
  /** The last write filled the disk with so many bytes. */
  #filled = 0;
  #triedAt = 0;

  constructor(options: SavedFileOptions) {
    this.#options = options;
  }

  /**
   * Saves the change within a time; later ones join its write. Each write is of the whole file, so what is easily
   * learnt again should leave a long time. Only what is nowhere else hurries whatever was written lately.
   */
  changed(withinMs = this.#options.delayMs, hurries = false): void {
    this.#isChanged = true;
    this.#hurries ||= hurries;
    const { share = 1 } = this.#options;
    const soon = performance.now() + Math.max(withinMs, this.#tookMs * (1 / share - 1));
    const due = Math.max(soon, this.#restsUntil());
    if (this.#timer && this.#due <= due) return;
    clearTimeout(this.#timer);
    this.#due = due;
    this.#timer = setTimeout(
      () => {
        this.#timer = undefined;
        this.#lastWrite = this.#lastWrite.then(() => this.#write());
      },
      Math.max(0, due - performance.now()),
    );
  }

  async #write(): Promise<void> {
    const { path, mode, prepare, onSaved, onError } = this.#options;
    const isStillFull = await this.#isStillFull();
    if (!this.#isChanged) return;
    if (isStillFull) return this.#retry();
    const start = performance.now();
    // It was asked for before the last one had ended.
    if (start < this.#restsUntil()) return this.changed();
    this.#hurries = false;
    this.#triedAt = start;
    this.#given = 0;
    this.#isWriting = true;
    try {
      await prepare?.();
      if (!this.#isWriting) return;
      this.#isChanged = false;
      await replaceFile(path, this.#content(), mode);
      this.#filled = 0;
      this.#spend(this.#given);
      if (this.#isWriting) onSaved?.();
    } catch (error) {
      // After a flush the file is up to date, and this write was called off.
      if (!this.#isWriting) return;
      this.#filled = isDiskFull(error) ? this.#given : 0;
      this.#retry();
      onError(error);
    } finally {
      this.#isWriting = false;
      this.#tookMs = performance.now() - start;
    }
  }

  /** Each try would take the last room from every other program, and wear the disk out. */
  async #isStillFull(): Promise<boolean> {
    if (!this.#filled || performance.now() - this.#triedAt > LONGEST_WAIT_MS) return false;
    const free = await freeBytes(dirname(this.#options.path));
    return free !== null && free <= this.#filled;
  }

  #restsUntil(): number {
    const { perHour = PER_HOUR } = this.#options;
    return this.#hurries ? 0 : this.#spentAt + (this.#spent / perHour - 1) * HOUR_MS;
  }

  #spend(bytes: number): void {
    const now = performance.now();
    const { perHour = PER_HOUR } = this.#options;
    this.#spent = Math.max(0, this.#spent - ((now - this.#spentAt) / HOUR_MS) * perHour) + bytes;
    this.#spentAt = now;
  }

  #retry(): void {
    this.changed(RETRY_MS, true);
    this.#timer?.unref(); // It doesn't keep a program that wants to end.
  }

  *#content(): Generator<Buffer> {
    for (const piece of this.#options.pieces()) {
      if (!this.#isWriting) throw new Error('Called off');
      this.#given += piece.length;
      yield piece;
    }
  }

  /** Writes no more until the next change, for content that is on the disk in another way, too. */
  stop(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#isWriting = false;
  }

  /** Writes what isn't on disk yet before it returns, and stops the timer. */
  flush(): void {
    const { path, mode, pieces, onSaved, onError } = this.#options;
    clearTimeout(this.#timer);
    this.#timer = undefined;
    if (!this.#isChanged && !this.#isWriting) return;
    try {
      // The write in the background would bring older content back. Its temporary file may still be open, so this
      // one takes another name.
      if (this.#isWriting) retryHeldSync(() => rmSync(`${path}.tmp`, { force: true }));
      replaceFileSync(path, pieces(), mode, `${path}.last`);
      this.#isChanged = false;
      this.#isWriting = false;
      onSaved?.();
    } catch (error) {
      this.#retry();
      onError(error);
    }
  }
}
