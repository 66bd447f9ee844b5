import type { JsonReader } from '../disk/json-reader.ts';

/** The value of one top-level key of the store's file. */
export interface Section {
  read(file: JsonReader): void;
  /** Takes a change from the journal; null deletes. */
  apply(id: string, value: unknown): void;
  pieces(): Iterable<Buffer>;
}

/** A JSON object in pieces. Each value's are asked for when its turn comes. */
export function* objectOf<V>(
  members: Iterable<readonly [key: string, value: V]>,
  piecesOf: (value: V) => Iterable<Buffer>,
): Generator<Buffer> {
  let before = '{';
  for (const [key, value] of members) {
    yield Buffer.from(`${before}${JSON.stringify(key)}:`);
    yield* piecesOf(value);
    before = ',';
  }
  yield Buffer.from(before === '{' ? '{}' : '}');
}

/** Records by ids that come from outside; each keeps its JSON until it is replaced. */
export class Table<V> implements Section {
  readonly #rows = new Map<string, { value: V; json?: Buffer }>();

  read(file: JsonReader): void {
    if (file.isObject()) for (const id of file.members()) this.set(id, file.value() as V);
    else file.value();
  }
  apply(id: string, value: unknown): void {
    if (value === null) this.delete(id);
    else this.set(id, value as V);
  }

  pieces(): Generator<Buffer> {
    return objectOf([...this.#rows], row => {
      row.json ??= Buffer.from(JSON.stringify(row.value));
      return [row.json];
    });
  }

  get(id: string): V | undefined {
    return this.#rows.get(id)?.value;
  }
  set(id: string, value: V): void {
    this.#rows.set(id, { value });
  }
  delete(id: string): void {
    this.#rows.delete(id);
  }
  ids(): string[] {
    return [...this.#rows.keys()];
  }
  values(): V[] {
    return [...this.#rows.values()].map(row => row.value);
  }
  entries(): [string, V][] {
    return [...this.#rows].map(([id, row]) => [id, row.value]);
  }
}

/** A short list, serialized anew each time. */
export class List<T> implements Section {
  items: T[] = [];

  read(file: JsonReader): void {
    this.apply('', file.value());
  }
  /** A short list changes as a whole. */
  apply(_id: string, value: unknown): void {
    if (Array.isArray(value)) this.items = value;
  }
  pieces(): Buffer[] {
    return [Buffer.from(JSON.stringify(this.items))];
  }
}

/** What another version has written and this one doesn't know. */
export class Unknown implements Section {
  #bytes: Buffer = Buffer.from('null');

  read(file: JsonReader): void {
    this.#bytes = file.bytes();
    JSON.parse(this.#bytes.toString()); // damaged bytes must not be written again
  }
  apply(): void {}
  pieces(): Buffer[] {
    return [this.#bytes];
  }
}
