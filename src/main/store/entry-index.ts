import type { Entry } from './chat-log.ts';

/** Another one at each start, so that no colleague can make up ids that all fall on one place. */
const SEED = Math.floor(Math.random() * 2 ** 32);

function hashOf(id: string): number {
  let hash = SEED;
  for (let at = 0; at < id.length; at++) hash = Math.imul(hash ^ id.charCodeAt(at), 0x5bd1e995);
  return (hash ^ (hash >>> 15)) >>> 0;
}

/** Every message by its id. A `Map` of a million takes half a second longer to fill, at each start. */
export class EntryIndex {
  /** In the order in which they came. A removed one leaves a gap. */
  #entries: (Entry | undefined)[] = [];
  #hashes = new Uint32Array(512);
  /** At the place of an entry's hash, or the next free one, stands its number, from 1. */
  #numbers = new Uint32Array(1024);

  get(id: string): Entry | undefined {
    return this.#entries[this.#find(id, hashOf(id)) - 1];
  }

  set(entry: Entry): void {
    const { id } = entry.message;
    const hash = hashOf(id);
    const number = this.#find(id, hash);
    if (number) this.#entries[number - 1] = entry;
    else this.#add(entry, hash);
  }

  delete(id: string): boolean {
    const number = this.#find(id, hashOf(id));
    if (number) this.#entries[number - 1] = undefined;
    return number > 0;
  }

  /** The number of the entry with this id; 0 where there is none. */
  #find(id: string, hash: number): number {
    const last = this.#numbers.length - 1;
    for (let at = hash & last; ; at = (at + 1) & last) {
      const number = this.#numbers[at]!;
      if (!number) return 0;
      if (this.#hashes[number - 1] === hash && this.#entries[number - 1]?.message.id === id) return number;
    }
  }

  #add(entry: Entry, hash: number): void {
    if (this.#entries.length === this.#hashes.length) this.#grow();
    this.#hashes[this.#entries.length] = hash;
    const last = this.#numbers.length - 1;
    let at = hash & last;
    while (this.#numbers[at]) at = (at + 1) & last;
    this.#numbers[at] = this.#entries.push(entry);
  }

  /** Twice the room, unless half of it are gaps. */
  #grow(): void {
    const [entries, hashes] = [this.#entries, this.#hashes];
    const isFull = entries.filter(Boolean).length > hashes.length / 2;
    this.#entries = [];
    this.#hashes = new Uint32Array(isFull ? 2 * hashes.length : hashes.length);
    this.#numbers = new Uint32Array(2 * this.#hashes.length);
    for (let i = 0; i < entries.length; i++) if (entries[i]) this.#add(entries[i]!, hashes[i]!);
  }
}
