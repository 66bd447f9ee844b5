import { dirname } from 'node:path';
import type { FmFile } from '../../shared/bridge/library.ts';
import { norm } from './paths.ts';

/** Documents of the library, over all folders. */
export const MAX_FILES = 50_000;

/** A folder that has documents in it or further down. */
interface Folder {
  parent: Folder | undefined;
  folders: Set<Folder>;
  documents: Set<string>;
}

/** The library's documents in the order in which they were found. No change or question walks them all. */
export class DocumentList {
  truncated = false;
  scannedAt = 0;
  #files = new Map<string, FmFile>();
  readonly #folders = new Map<string, Folder>();

  get files(): FmFile[] {
    return [...this.#files.values()];
  }
  get size(): number {
    return this.#files.size;
  }
  get(id: string): FmFile | undefined {
    return this.#files.get(id);
  }

  /** Adds a document, or puts it in the place of its older record. A full list takes no more. */
  put(file: FmFile): boolean {
    if (!this.#files.has(file.id)) {
      if (this.#files.size >= MAX_FILES) return false;
      this.#folder(norm(file.dir)).documents.add(file.id);
    }
    this.#files.set(file.id, file);
    return true;
  }

  delete(id: string): boolean {
    const file = this.#files.get(id);
    if (!file) return false;
    this.#files.delete(id);
    this.#folder(norm(file.dir)).documents.delete(id);
    this.#forgetEmpty(norm(file.dir));
    return true;
  }

  /** A renamed document keeps its place. */
  rename(id: string, file: FmFile): void {
    if (id === file.id) this.put(file);
    if (id === file.id || !this.#files.has(id)) return;
    const order = [...this.#files.keys()];
    this.delete(id);
    this.delete(file.id); // what stood under the new name is gone
    this.put(file);
    const files = this.#files;
    this.#files = new Map();
    for (const known of order) {
      const now = files.get(known === id ? file.id : known);
      if (now) this.#files.set(now.id, now);
    }
  }

  /** The documents in a folder and further down. */
  below(path: string): FmFile[] {
    const found: FmFile[] = [];
    const take = ({ documents, folders }: Folder) => {
      for (const id of documents) found.push(this.#files.get(id)!);
      folders.forEach(take);
    };
    const folder = this.#folders.get(norm(path));
    if (folder) take(folder);
    return found;
  }

  #folder(path: string): Folder {
    let folder = this.#folders.get(path);
    if (!folder) {
      const above = dirname(path);
      folder = {
        parent: above === path ? undefined : this.#folder(above),
        folders: new Set(),
        documents: new Set(),
      };
      folder.parent?.folders.add(folder);
      this.#folders.set(path, folder);
    }
    return folder;
  }

  #forgetEmpty(path: string): void {
    const folder = this.#folders.get(path);
    if (!folder || folder.documents.size || folder.folders.size) return;
    this.#folders.delete(path);
    folder.parent?.folders.delete(folder);
    if (folder.parent) this.#forgetEmpty(dirname(path));
  }
}
