import { dirname } from 'node:path';
import type { FmFile, FmScan } from '../../../shared/bridge/library.ts';
import { LongAnswer, linesOf } from '../../../shared/bridge/long-answer.ts';
import { norm } from '../paths.ts';
import { DocumentTable } from './document-table.ts';
import type { Listed, Records } from './records.ts';

/** Documents of the library, over all folders. */
const MAX_FILES = 50_000;
/** Names that a table takes, those of documents that are gone among them. */
const PLACES = 131_072;
/** For a list that stays as it is. Its table would move to another one when it's full. */
export const PLACES_AT_REST = MAX_FILES + 1;

/** A folder that has documents in it or further down. */
interface Folder {
  path: string;
  parent: Folder | undefined;
  folders: Set<Folder>;
  /** Rows of the table, also of documents that are gone. */
  rows: number[];
  /** Documents in this very folder. */
  size: number;
}

/** The list as the page gets it. */
export function toPageList(list: DocumentList, rest: Partial<FmScan> = {}): LongAnswer<FmScan> {
  const { scannedAt, truncated } = list;
  return new LongAnswer<FmScan>({ scannedAt, truncated, ...rest }, 'files', linesOf(list));
}

/**
 * The library's documents in the order in which they were found. Their records are made when somebody asks for them. No
 * change or question walks them all.
 */
export class DocumentList {
  truncated = false;
  scannedAt = 0;
  size = 0;
  #table: DocumentTable<Folder>;
  readonly #folders = new Map<string, Folder>();

  constructor(
    readonly complete: Records['complete'],
    places = PLACES,
  ) {
    this.#table = new DocumentTable(places);
  }

  /** All at once, which takes a moment; whoever goes through the list itself can rest in between. */
  get files(): FmFile[] {
    return [...this];
  }
  *[Symbol.iterator](): Generator<FmFile> {
    yield* this.#read(this.#table.rows(), this.#table);
  }

  /** The documents of each size that several have. */
  *ofEqualSize(): Generator<Iterable<FmFile>> {
    const table = this.#table;
    for (const rows of table.ofEqualSize().values()) yield this.#read(rows, table);
  }

  get(id: string): FmFile | undefined {
    const row = this.#table.find(id);
    return row === undefined ? undefined : this.#file(row);
  }

  /** Adds a document, or puts it in the place of its older record. A full list takes no more. */
  put(file: Listed): boolean {
    const row = this.#table.find(file.id);
    if (row === undefined && this.size >= MAX_FILES) return false;
    const folder = this.#folder(file.dir);
    if (row === undefined) {
      folder.rows.push(this.#table.add(folder, file));
      folder.size++;
      this.size++;
    } else this.#table.change(row, file);
    this.#tidy();
    return true;
  }

  delete(id: string): boolean {
    const row = this.#table.find(id);
    if (row === undefined) return false;
    const folder = this.#table.folderOf(row)!;
    this.#table.remove(row);
    folder.size--;
    this.size--;
    this.#forgetEmpty(folder);
    return true;
  }

  /** A renamed document keeps its place. */
  rename(id: string, file: Listed): void {
    const row = this.#table.find(id);
    if (row === undefined) return;
    if (id !== file.id) this.delete(file.id); // what stood under the new name is gone
    this.#table.change(row, file);
    this.#tidy();
  }

  /** The ids of the documents in a folder and further down. */
  below(path: string): string[] {
    const found: string[] = [];
    const take = (folder: Folder) => {
      for (const row of folder.rows) if (this.#table.folderOf(row)) found.push(this.#table.read(row).id);
      folder.folders.forEach(take);
    };
    const folder = this.#folders.get(norm(path));
    if (folder) take(folder);
    return found;
  }

  *#read(rows: Iterable<number>, table: DocumentTable<Folder>): Generator<FmFile> {
    for (const row of rows) if (table.folderOf(row)) yield this.#file(row, table);
  }
  #file(row: number, table = this.#table): FmFile {
    const { id, name, rootId, size, mtimeMs } = table.read(row);
    return this.complete({ id, dir: table.folderOf(row)!.path, name, rootId, size, mtimeMs });
  }

  #folder(path: string): Folder {
    const known = this.#folders.get(norm(path));
    if (known) {
      known.path = path; // on Windows it may be in another letter case now
      return known;
    }
    const above = dirname(path);
    const parent = above === path ? undefined : this.#folder(above);
    const folder = { path, parent, folders: new Set<Folder>(), rows: [], size: 0 };
    parent?.folders.add(folder);
    this.#folders.set(norm(path), folder);
    return folder;
  }

  #forgetEmpty(folder: Folder): void {
    if (folder.size || folder.folders.size) return;
    this.#folders.delete(norm(folder.path));
    folder.parent?.folders.delete(folder);
    if (folder.parent) this.#forgetEmpty(folder.parent);
  }

  /**
   * Once the table is used up, after tens of thousands of new documents, what is there moves to a new one. Whoever is
   * going through the old one isn't disturbed.
   */
  #tidy(): void {
    if (!this.#table.isFull) return;
    const old = this.#table;
    this.#table = new DocumentTable(old.places);
    for (const folder of this.#folders.values()) folder.rows = [];
    for (const row of old.rows()) {
      const folder = old.folderOf(row);
      folder?.rows.push(this.#table.add(folder, old.read(row)));
    }
  }
}
