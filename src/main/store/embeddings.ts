import { closeSync, existsSync, openSync } from 'node:fs';
import { isLocalChat } from '../../shared/messages/chats.ts';
import type { StoredMessage } from '../../shared/messages/kinds.ts';
import { inBackground } from '../../shared/rests.ts';
import { MIB } from '../../shared/units.ts';
import { JsonReader } from '../disk/json-reader.ts';
import { retryHeldSync } from '../disk/replace-file.ts';
import type { SavedFile } from '../disk/saved-file.ts';
import { Journal } from './journal.ts';
import type { MessageLog } from './message-log.ts';
import { newestOf } from './search.ts';
import { objectOf } from './sections.ts';

/**
 * Beyond so many the oldest texts lose theirs: after some years they would take a gigabyte, and each search half a second.
 * Words still find them. They go many at a time, since the file is then written anew.
 */
const MOST_VECTORS = 36_000;
const KEPT_VECTORS = 30_000;
/** Read at once, while nothing else runs. */
const PIECE_BYTES = MIB;

interface Vector {
  /** Half the memory of plain numbers, and read in half the time. */
  values: Float32Array;
  /** Its Euclidean length, computed once. */
  norm: number;
}

/** A message found by meaning, its cosine score, its z-score, and how many messages were scored. */
export interface ScoredMessage {
  m: StoredMessage;
  s: number;
  z: number;
  n: number;
}

/**
 * What stays on this device has none: the server that makes vectors would see it, and the assistant would find its own
 * earlier answers.
 */
const isEmbedded = (message: StoredMessage | undefined): message is StoredMessage =>
  message?.kind === 'text' && !message.deleted && !!message.text && !isLocalChat(message.peerId);

/**
 * A vector for the meaning of each text message, and the texts that still need one.
 *
 * After a year the file holds hundreds of megabytes, so each vector is only appended to a journal. The file is written
 * anew when the journal has grown long, and when messages are gone whose vectors shall leave the disk.
 */
export class Embeddings {
  readonly #log: MessageLog;
  readonly #path: string;
  readonly #journal: Journal;
  readonly #file: SavedFile;
  readonly #vectors = new Map<string, Vector>();
  /** Waiting texts in the order in which they are handed out; made at the first request. */
  #queue: Set<string> | undefined;
  /** The texts that are being worked on. */
  readonly #handedOut = new Map<string, string>();

  #loading: Promise<void> | undefined;
  /** Until then the file can't be written anew. */
  #isRead: boolean;
  /** What the disk says of these ids is out of date. */
  readonly #changedMeanwhile = new Set<string>();
  /** The file is to be written anew with the next change. */
  #isOutdated = false;

  constructor(path: string, log: MessageLog) {
    this.#path = path;
    this.#log = log;
    this.#journal = new Journal(path);
    this.#isRead = this.#journal.isEmpty && !existsSync(path);
    this.#file = this.#journal.createFile({
      delayMs: 10_000,
      share: 0.02,
      pieces: () => objectOf([...this.#vectors], vector => [Buffer.from(JSON.stringify(numbersOf(vector)))]),
      onSaved: () => {
        this.#isOutdated = false;
      },
      onError: logError,
    });
  }

  /**
   * Reads what is on the disk, while everything else goes on. To be waited for before a search; whoever has turned AI
   * off needs neither the time nor the memory.
   */
  load(): Promise<void> {
    this.#loading ??= this.#isRead ? Promise.resolve() : inBackground(this.#read());
    return this.#loading;
  }

  /** Whatever the file lacks is in the journal, and writing it anew would keep the program from ending for seconds. */
  flush(): void {
    if (this.#journal.isWhole) this.#file.stop();
    else this.#file.flush();
  }

  /** A vector for a text that was changed since it was handed out is ignored; the new text is still waiting. */
  set(id: string, values: number[]): void {
    const text = this.#handedOut.get(id);
    this.#handedOut.delete(id);
    if (text !== undefined && text !== this.#log.get(id)?.text) return;
    this.#vectors.set(id, vectorOf(values));
    this.#forgetOld();
    this.#changed(id);
  }

  /** An edited text waits for a new vector. */
  delete(id: string): void {
    if (this.#vectors.delete(id) || !this.#isRead) this.#changed(id);
    if (isEmbedded(this.#log.get(id))) this.#queue?.add(id);
  }

  /** For another model, whose vectors can't be compared with these. With a length only those of another one go. */
  async forget(length?: number): Promise<void> {
    await inBackground(this.#forget(length));
    this.#queue = undefined;
  }
  *#forget(length?: number): Generator<void> {
    for (const [id, { values }] of this.#vectors) {
      if (values.length !== length) this.delete(id);
      yield;
    }
  }

  /** A new message waits behind the texts that are there already. */
  added(message: StoredMessage): void {
    if (isEmbedded(message)) this.#queue?.add(message.id);
  }

  /** The next texts without a vector; they are handed out again until `set` answers them. */
  pending(recentLimit = 10_000, batch = 32): { id: string; text: string }[] {
    void this.load();
    if (!this.#isRead) return [];
    this.#queue ??= new Set(newestOf(this.#log.chats.values(), recentLimit, isEmbedded).map(({ id }) => id));
    const texts: { id: string; text: string }[] = [];
    for (const id of this.#queue) {
      const message = this.#log.get(id);
      if (this.#vectors.has(id) || !isEmbedded(message)) {
        this.#queue.delete(id);
        continue;
      }
      texts.push({ id, text: message.text });
      this.#handedOut.set(id, message.text);
      if (texts.length === batch) break;
    }
    return texts;
  }

  /**
   * The messages nearest in meaning, best first. The z-score tells whether one stands out from the crowd, which the
   * score alone doesn't: unrelated texts score 0.15 with one model and 0.45 with another.
   */
  search(query: number[], limit = 20, minScore = 0.2): ScoredMessage[] {
    void this.load();
    const { values: sought, norm } = vectorOf(query);
    if (!norm) return [];
    const scored: { m: StoredMessage; s: number }[] = [];
    let sum = 0;
    let squares = 0;
    for (const [id, vector] of this.#vectors) {
      // Another length comes from another model.
      if (vector.values.length !== query.length || !vector.norm) continue;
      const m = this.#log.get(id);
      if (!isEmbedded(m)) continue;
      const s = dot(sought, vector.values) / (norm * vector.norm);
      scored.push({ m, s });
      sum += s;
      squares += s * s;
    }
    const n = scored.length;
    const mean = sum / n;
    const deviation = Math.sqrt(Math.max(0, squares / n - mean * mean)) || 1e-9;
    return scored
      .filter(({ s }) => s >= minScore)
      .sort((a, b) => b.s - a.s)
      .slice(0, limit)
      .map(({ m, s }) => ({ m, s, z: (s - mean) / deviation, n }));
  }

  #forgetOld(): void {
    if (this.#vectors.size <= MOST_VECTORS) return;
    const newest = new Set(newestOf(this.#log.chats.values(), KEPT_VECTORS, isEmbedded).map(({ id }) => id));
    for (const id of this.#vectors.keys()) if (!newest.has(id)) this.#vectors.delete(id);
    this.#isOutdated = true;
  }

  #changed(id: string): void {
    if (!this.#isRead) this.#changedMeanwhile.add(id);
    const vector = this.#vectors.get(id);
    try {
      this.#journal.add('vectors', id, vector ? numbersOf(vector) : null);
    } catch (error) {
      logError(error);
    }
    this.#isOutdated ||= this.#isGone(id) || !this.#journal.isWhole;
    if (!this.#isOutdated) return;
    if (this.#isRead) this.#file.changed();
    else void this.load().then(() => this.#file.changed());
  }
  /** Its vector shall leave the disk. That of an edited text is followed by another one. */
  #isGone(id: string): boolean {
    return !this.#vectors.has(id) && !isEmbedded(this.#log.get(id));
  }

  *#read(): Generator<void> {
    yield* this.#readFile();
    let changes = 0;
    try {
      for (const [, id, values] of this.#journal.changes()) {
        this.#take(id, values);
        this.#isOutdated ||= this.#isGone(id);
        changes++;
        yield;
      }
    } catch (error) {
      logError(error);
    }
    this.#forgetOld();
    this.#journal.goOn();
    this.#isRead = true;
    this.#changedMeanwhile.clear();
    // Only once it has grown by half, or each day would begin with writing all of it.
    this.#isOutdated ||= changes > this.#vectors.size / 3;
  }

  *#readFile(): Generator<void> {
    let file: number | undefined;
    try {
      file = retryHeldSync(() => openSync(this.#path, 'r'));
      const json = new JsonReader(file, PIECE_BYTES);
      for (const id of json.members()) {
        this.#take(id, json.value());
        yield;
      }
    } catch {
      // What a damaged file has lost is computed again.
    } finally {
      if (file !== undefined) closeSync(file);
    }
  }

  #take(id: string, values: unknown): void {
    if (this.#changedMeanwhile.has(id)) return;
    if (Array.isArray(values)) this.#vectors.set(id, vectorOf(values));
    else this.#vectors.delete(id);
  }
}

const logError = (error: unknown) => console.error('[store] lỗi ghi embeddings:', error);

function vectorOf(numbers: number[]): Vector {
  const values = Float32Array.from(numbers);
  return { values, norm: Math.sqrt(dot(values, values)) };
}

/** Four sums side by side, since each addition waits for the one before it. A list of them would cost it all again. */
function dot(a: Float32Array, b: Float32Array): number {
  const whole = a.length & ~3;
  let p = 0;
  let q = 0;
  let r = 0;
  let s = 0;
  for (let i = 0; i < whole; i += 4) {
    p += a[i]! * b[i]!;
    q += a[i + 1]! * b[i + 1]!;
    r += a[i + 2]! * b[i + 2]!;
    s += a[i + 3]! * b[i + 3]!;
  }
  for (let i = whole; i < a.length; i++) p += a[i]! * b[i]!;
  return p + q + r + s;
}

/** As they are stored. Digits that no comparison needs would double the file. */
const numbersOf = ({ values }: Vector): number[] =>
  Array.from(values, value => Math.round(value * 1e5) / 1e5);
