/** The texts of all passages on the disk, a file for each document. Only those that were read lately stay in memory. */

import { mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { keep } from '../../../shared/maps.ts';
import { replaceFile } from '../../disk/replace-file.ts';
import type { IndexFileRecord } from './records.ts';

/** Texts belong to one state of a document: after a crash the index may know an older one, with other vectors. */
type Owner = Pick<IndexFileRecord, 'id' | 'at'>;

const MAX_CACHED = 48;
const EXTENSION = '.json';

export function createPassages(folder: string) {
  /** By the beginnings of their files, the longest unused first. */
  const cache = new Map<string, StoredTexts>();
  /** What is still to be removed, one after the other: a folder may hold thousands. */
  const unwanted = new Set<string>();
  let removal = Promise.resolve();
  let isRemoving = false;
  const pathOf = (id: string) => join(folder, id + EXTENSION);

  async function removeAll(): Promise<void> {
    isRemoving = true;
    for (const id of unwanted) {
      unwanted.delete(id);
      removal = rm(pathOf(id), { force: true }).catch(() => {});
      await removal;
    }
    isRemoving = false;
  }

  return {
    async write(owner: Owner, texts: string[]): Promise<void> {
      const { id } = owner;
      unwanted.delete(id);
      await removal; // which may be that of the same document
      await mkdir(folder, { recursive: true });
      await replaceFile(pathOf(id), [Buffer.from(beginningOf(owner) + JSON.stringify(texts).slice(1) + END)]);
    },

    /** Null unless there are as many as the index knows of. */
    async read(record: Owner & Pick<IndexFileRecord, 'n'>): Promise<StoredTexts | null> {
      const beginning = beginningOf(record);
      const texts =
        cache.get(beginning) ??
        StoredTexts.in(await readFile(pathOf(record.id)).catch(() => null), beginning);
      if (texts?.length !== record.n) return null;
      keep(cache, beginning, texts, MAX_CACHED);
      return texts;
    },

    /** In the background; what is left when the program ends goes after its next start. */
    remove(id: string): void {
      unwanted.add(id);
      if (!isRemoving) void removeAll();
    },

    /** Removes what belongs to no record, as after a crash. */
    async keepOnly(isKnown: (id: string) => boolean): Promise<void> {
      for (const name of await readdir(folder).catch(() => []))
        if (!isKnown(name.slice(0, -EXTENSION.length)))
          await rm(join(folder, name), { force: true }).catch(() => {}); // the next start tries again
    },

    forget: () => cache.clear(),
  };
}
export type Passages = ReturnType<typeof createPassages>;

/** A file is `{"v":1,"id":"…","at":1,"texts":["…","…"]}`. */
const beginningOf = ({ id, at }: Owner) => `{"v":1,"id":"${id}","at":${at},"texts":[`;
const END = '}';
/** Stands between two texts, and at the end of one that ends so itself: there a backslash belongs to its first quote. */
const BETWEEN = '","';
const BACKSLASH = 0x5c;

function isEscaped(bytes: Buffer, at: number): boolean {
  let first = at;
  while (bytes[first - 1] === BACKSLASH) first--;
  return (at - first) % 2 === 1;
}

/** A search wants one of three hundred texts, so each is decoded when it is asked for. */
export class StoredTexts {
  /** Where the text of each string begins; after the last one, where another would. */
  readonly #starts: number[];
  readonly #bytes: Buffer;

  private constructor(bytes: Buffer, start: number) {
    this.#bytes = bytes;
    this.#starts = [start];
    for (let at = bytes.indexOf(BETWEEN, start); at >= 0; at = bytes.indexOf(BETWEEN, at)) {
      const isBetween = !isEscaped(bytes, at);
      at += isBetween ? BETWEEN.length : 1;
      if (isBetween) this.#starts.push(at);
    }
    this.#starts.push(bytes.length - `"]${END}`.length + BETWEEN.length);
  }

  static in(bytes: Buffer | null, beginning: string): StoredTexts | null {
    const first = `${beginning}"`;
    const isWhole =
      bytes?.toString('latin1', 0, first.length) === first &&
      bytes.toString('latin1', bytes.length - 3) === `"]${END}`;
    return isWhole ? new StoredTexts(bytes, first.length) : null;
  }

  get length(): number {
    return this.#starts.length - 1;
  }
  all(): string[] {
    return Array.from({ length: this.length }, (_, index) => this.at(index));
  }
  at(index: number): string {
    const text = this.#bytes.toString(
      'utf8',
      this.#starts[index]!,
      this.#starts[index + 1]! - BETWEEN.length,
    );
    return JSON.parse(`"${text}"`);
  }
}
