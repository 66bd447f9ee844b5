/** The texts of all passages on the disk, a file for each document. Only those that were read lately stay in memory. */
import { mkdir, opendir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { replaceFile } from '../disk/replace-file.ts';

const MAX_CACHED = 48;
const EXTENSION = '.json';
/** Between two turns of the event loop. */
const NAMES_AT_ONCE = 500;

export function createPassages(folder: string) {
  /** The longest unused first. */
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
    async write(id: string, texts: string[]): Promise<void> {
      unwanted.delete(id);
      await removal; // which may be that of the same document
      await mkdir(folder, { recursive: true });
      await replaceFile(pathOf(id), [Buffer.from(beginningOf(id) + JSON.stringify(texts).slice(1) + END)]);
      cache.delete(id);
    },

    /** Null unless there are as many as the index knows of. */
    async read(id: string, count: number): Promise<StoredTexts | null> {
      const texts = cache.get(id) ?? StoredTexts.in(await readFile(pathOf(id)).catch(() => null), id);
      if (texts?.length !== count) return null;
      cache.delete(id);
      cache.set(id, texts);
      if (cache.size > MAX_CACHED) cache.delete(cache.keys().next().value!);
      return texts;
    },

    /** In the background; what is left when the program ends goes after its next start. */
    remove(id: string): void {
      cache.delete(id);
      unwanted.add(id);
      if (!isRemoving) void removeAll();
    },

    /** Removes what belongs to no record, as after a crash. */
    async keepOnly(isKnown: (id: string) => boolean): Promise<void> {
      const files = await opendir(folder, { bufferSize: NAMES_AT_ONCE }).catch(() => []);
      for await (const { name } of files)
        if (!isKnown(name.slice(0, -EXTENSION.length)))
          await rm(join(folder, name), { force: true }).catch(() => {}); // the next start tries again
    },

    forget: () => cache.clear(),
  };
}
export type Passages = ReturnType<typeof createPassages>;

/** A file is `{"v":1,"id":"…","texts":["…","…"]}`. */
const beginningOf = (id: string) => `{"v":1,"id":"${id}","texts":[`;
const END = '}';
/** Inside a text each quote has a backslash before it, so this stands only between two. */
const BETWEEN = '","';

/** A search wants one of three hundred texts, so each is decoded when it is asked for. */
export class StoredTexts {
  /** Where the text of each string begins; after the last one, where another would. */
  readonly #starts: number[];
  readonly #bytes: Buffer;

  private constructor(bytes: Buffer, start: number) {
    this.#bytes = bytes;
    this.#starts = [start];
    for (let at = bytes.indexOf(BETWEEN, start); at >= 0; at = bytes.indexOf(BETWEEN, at + BETWEEN.length))
      this.#starts.push(at + BETWEEN.length);
    this.#starts.push(bytes.length - `"]${END}`.length + BETWEEN.length);
  }

  static in(bytes: Buffer | null, id: string): StoredTexts | null {
    const beginning = `${beginningOf(id)}"`;
    const isWhole =
      bytes?.toString('latin1', 0, beginning.length) === beginning &&
      bytes.toString('latin1', bytes.length - 3) === `"]${END}`;
    return isWhole ? new StoredTexts(bytes, beginning.length) : null;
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
