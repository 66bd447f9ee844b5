import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { fileOf, type StoredFile, type StoredMessage } from '../../shared/messages/kinds.ts';
import { replaceFile, replaceFileSync } from '../disk/replace-file.ts';
import { namesIn } from './journal.ts';

/** The form of the ids that every sender makes; no other may become a file name. */
const FILE_ID_RE = /^[A-Za-z0-9-]{1,128}$/;
const DATA_URL_RE = /^data:image\/[A-Za-z0-9_+.-]+;base64,/;

/** Thumbnails arrive inside their messages and move into files of their own, which keeps the store's file small. */
export class Thumbs {
  readonly #folder: string;
  readonly #moved: (message: StoredMessage) => void;
  #inline: StoredMessage[] = [];

  /** `moved` hears of each record that now names a file. */
  constructor(folder: string, moved: (message: StoredMessage) => void) {
    this.#folder = folder;
    this.#moved = moved;
    try {
      mkdirSync(folder, { recursive: true });
    } catch {
      // The thumbnails stay inside their messages.
    }
  }

  /** The next save moves an inline thumbnail out; until then the message is sent with it. */
  add(message: StoredMessage): void {
    if (message.kind === 'image' && message.file?.thumb?.startsWith('data:')) this.#inline.push(message);
  }

  /** The pictures known at the start: some lack a thumbnail that another copy has brought. */
  addKnown(pictures: Iterable<StoredMessage>): void {
    let files: Set<string> | undefined;
    for (const message of pictures) {
      const file = fileOf(message);
      if (!file || file.thumb) {
        this.add(message);
        continue;
      }
      files ??= new Set(namesIn(this.#folder));
      const name = `${file.fileId}.jpg`;
      if (!FILE_ID_RE.test(file.fileId) || !files.has(name)) continue;
      file.thumb = pathToFileURL(join(this.#folder, name)).href;
      this.#moved(message);
    }
  }

  /** Deletes the thumbnails of all others. */
  async keepOnly(pictures: Iterable<StoredMessage>): Promise<void> {
    const others = new Set(namesIn(this.#folder).filter(name => name.endsWith('.jpg')));
    for (const message of pictures) others.delete(`${fileOf(message)?.fileId}.jpg`);
    for (const name of others) await rm(join(this.#folder, name), { force: true }).catch(() => {}); // the next start will
  }

  /** A thumbnail as it came; nothing for one that is gone. */
  read(file: StoredFile): string | undefined {
    if (!file.thumb?.startsWith('file:')) return file.thumb;
    try {
      const path = join(this.#folder, basename(fileURLToPath(file.thumb)));
      return `data:image/jpeg;base64,${readFileSync(path, 'base64')}`;
    } catch {
      return; // The message does without.
    }
  }

  async moveOut(): Promise<void> {
    const writes = new Map<string, Promise<void>>(); // forwarded copies share a file
    const moves = [...this.#moves()].map(async ({ path, bytes, done }) => {
      if (!writes.has(path) && !existsSync(path)) writes.set(path, replaceFile(path, [bytes]));
      await writes.get(path);
      done();
    });
    // Where it fails, the thumbnail is saved inside its message, and the next start tries again.
    await Promise.allSettled(moves);
  }
  moveOutNow(): void {
    for (const { path, bytes, done } of this.#moves()) {
      try {
        if (!existsSync(path)) replaceFileSync(path, bytes);
        done();
      } catch {
        // As above.
      }
    }
  }

  *#moves(): Generator<{ path: string; bytes: Buffer; done: () => void }> {
    const messages = this.#inline;
    this.#inline = [];
    for (const message of messages) {
      // Recalled meanwhile, or another form of address: it stays as it is.
      const { fileId = '', thumb = '' } = fileOf(message) ?? {};
      const [prefix] = DATA_URL_RE.exec(thumb) ?? [];
      if (!prefix || !FILE_ID_RE.test(fileId)) continue;
      const path = join(this.#folder, `${fileId}.jpg`);
      const done = () => {
        const file = fileOf(message);
        if (file?.thumb !== thumb) return;
        file.thumb = pathToFileURL(path).href;
        this.#moved(message);
      };
      yield { path, bytes: Buffer.from(thumb.slice(prefix.length), 'base64'), done };
    }
  }
}
