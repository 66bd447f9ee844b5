import { addTo } from '../../../shared/maps.ts';
import type { Listed } from './records.ts';

const ID_BYTES = 8;
/** In UTF-8, at most. */
const LETTER_BYTES = 3;

type Row = Omit<Listed, 'dir'>;

/**
 * Documents as rows of numbers and bytes. As an object with its texts, each would take five times the memory, and the
 * engine would keep as much again that it needed to move them about.
 */
export class DocumentTable<Folder> {
  #length = 0;
  #names = 0;
  readonly #folders: (Folder | undefined)[] = [];
  readonly #rootIds: string[] = [];
  readonly #sizes: Float64Array;
  readonly #times: Float64Array;
  readonly #ids: Buffer;
  /** Each row, counted from 1, at the first free place from where its id points to. */
  readonly #index: Uint32Array;
  /** All names in a row. Each document knows where its own begins and ends. */
  #text: Buffer;
  #textEnd = 0;
  readonly #starts: Uint32Array;
  readonly #ends: Uint32Array;

  /** Every new name takes a place, and none is used twice. */
  constructor(readonly places: number) {
    this.#sizes = new Float64Array(places);
    this.#times = new Float64Array(places);
    this.#ids = Buffer.alloc(places * ID_BYTES);
    this.#index = new Uint32Array(2 * places);
    this.#text = Buffer.alloc(places);
    this.#starts = new Uint32Array(places);
    this.#ends = new Uint32Array(places);
  }

  /** Whether the next name has no place. */
  get isFull(): boolean {
    return this.#names === this.places;
  }

  /** In the order in which they were added. Some may be of documents that are gone. */
  *rows(): Generator<number> {
    for (let row = 0; row < this.#length; row++) yield row;
  }

  /** The row of a document that is there. */
  find(id: string): number | undefined {
    for (let place = this.#firstPlace(id); this.#index[place]; place = this.#nextPlace(place)) {
      const row = this.#index[place]! - 1;
      if (this.#folders[row] && this.#id(row) === id) return row;
    }
    return undefined;
  }

  /** Nothing for a row whose document is gone. */
  folderOf(row: number): Folder | undefined {
    return this.#folders[row];
  }

  read(row: number): Row {
    return {
      id: this.#id(row),
      name: this.#name(row),
      rootId: this.#rootIds[row]!,
      size: this.#sizes[row]!,
      mtimeMs: this.#times[row]!,
    };
  }

  /** The rows of documents whose size others have too, by size. Empty ones have nothing in common. */
  ofEqualSize(): Map<number, number[]> {
    const sizes = this.#sizes.filter((_, row) => this.#folders[row]).sort();
    const groups = new Map<number, number[]>();
    const repeated = new Set(sizes.filter((size, at) => size > 0 && size === sizes[at - 1]));
    for (let row = 0; row < this.#length; row++) {
      const size = this.#sizes[row]!;
      if (this.#folders[row] && repeated.has(size)) addTo(groups, size, row);
    }
    return groups;
  }

  add(folder: Folder, document: Row): number {
    const row = this.#length++;
    this.#folders.push(folder);
    this.#rename(row, document);
    this.#set(row, document);
    return row;
  }

  /** Its folder stays the same. */
  change(row: number, document: Row): void {
    if (this.#name(row) !== document.name) this.#rename(row, document);
    this.#set(row, document);
  }

  remove(row: number): void {
    this.#folders[row] = undefined;
  }

  #id(row: number): string {
    return this.#ids.toString('hex', row * ID_BYTES, (row + 1) * ID_BYTES);
  }
  #name(row: number): string {
    return this.#text.toString('utf8', this.#starts[row], this.#ends[row]);
  }

  #set(row: number, { rootId, size, mtimeMs }: Row): void {
    this.#rootIds[row] = rootId;
    this.#sizes[row] = size;
    this.#times[row] = mtimeMs;
  }

  #rename(row: number, { id, name }: Row): void {
    this.#ids.write(id, row * ID_BYTES, 'hex');
    let place = this.#firstPlace(id);
    while (this.#index[place]) place = this.#nextPlace(place);
    this.#index[place] = row + 1;

    const most = this.#textEnd + LETTER_BYTES * name.length;
    if (most > this.#text.length) this.#text = Buffer.concat([this.#text], 2 * most);
    this.#starts[row] = this.#textEnd;
    this.#textEnd += this.#text.write(name, this.#textEnd);
    this.#ends[row] = this.#textEnd;
    this.#names++;
  }

  #firstPlace(id: string): number {
    return Number.parseInt(id.slice(0, 8), 16) % this.#index.length;
  }
  #nextPlace(place: number): number {
    return (place + 1) % this.#index.length;
  }
}
