import { appendFileSync } from 'node:fs';
import { appendFile, readFile, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { ShareLogEntry } from '../../shared/bridge/shares.ts';
import { fields, parsedJson } from '../../shared/fields.ts';
import { createTurns } from '../../shared/turns.ts';
import { MIB } from '../../shared/units.ts';
import { codeOf, isGone } from '../disk/errors.ts';
import { renameRetry, retryHeld } from '../disk/replace-file.ts';

const FLUSH_MS = 1_000;
/** While only counted entries wait. */
const HELD_FLUSH_MS = 5_000;
/** Alike events within this time are one entry with a count. */
const ONE_EVENT_MS = 60_000;
const MAX_QUEUED = 5_000;
const MAX_HELD = 500;
const PAGE = { usual: 200, most: 1_000 };

/**
 * Who looked at shared documents, here and at colleagues'. It stays on this computer, in three files that take turns.
 * Nobody ever waits for it, and what can't be written is lost.
 */
export function createShareLog({
  dataDir,
  maxBytes = MIB,
  now = Date.now,
}: {
  dataDir: string;
  maxBytes?: number;
  now?: () => number;
}) {
  /** The newest first. */
  const files = ['share-log.jsonl', 'share-log.1.jsonl', 'share-log.2.jsonl'].map(name =>
    join(dataDir, name),
  );
  const [current, older, oldest] = files as [string, string, string];
  let queue: ShareLogEntry[] = [];
  const held = new Map<string, ShareLogEntry>();
  let timer: NodeJS.Timeout | undefined;
  const inTurn = createTurns(1);
  let isClosed = false;

  /** Whether so much time lies between them that they aren't counted as one; also when the clock was set back. */
  const areApart = (a: number, b: number) => Math.abs(a - b) >= ONE_EVENT_MS;

  function add(entry: ShareLogEntry): void {
    const key = foldKey(entry);
    if (key) hold(key, entry);
    else if (queue.push(entry) > MAX_QUEUED) queue.shift();
    if (isClosed) writeNow();
    else arm();
  }

  function hold(key: string, entry: ShareLogEntry): void {
    const earlier = held.get(key);
    if (earlier && !areApart(earlier.ts, entry.ts)) {
      earlier.count!++;
      return;
    }
    if (earlier) queue.push(earlier);
    else if (held.size >= MAX_HELD) releaseHeld();
    held.delete(key);
    held.set(key, { ...entry, count: entry.count ?? 1 });
  }

  function releaseHeld(isDue: (entry: ShareLogEntry) => boolean = () => true): void {
    for (const [key, entry] of held) {
      if (!isDue(entry)) continue;
      held.delete(key);
      queue.push(entry);
    }
  }

  function arm(): void {
    timer ??= setTimeout(
      () => {
        timer = undefined;
        void flush();
      },
      queue.length ? FLUSH_MS : HELD_FLUSH_MS,
    ).unref();
  }

  function takeLines(all: boolean): string {
    releaseHeld(entry => all || areApart(entry.ts, now()));
    const lines = queue.map(entry => `${JSON.stringify(entry)}\n`).join('');
    queue = [];
    return lines;
  }

  const flush = (all = false): Promise<void> =>
    inTurn(async () => {
      const lines = takeLines(all);
      if (held.size) arm();
      if (!lines) return;
      try {
        if (await isFull()) await rotate();
        await retryHeld(() => appendFile(current, lines));
      } catch (error) {
        tellFailure(error);
      }
    });

  /** The program ends: a moment later it may be gone. */
  function writeNow(): void {
    const lines = takeLines(true);
    try {
      if (lines) appendFileSync(current, lines);
    } catch (error) {
      tellFailure(error);
    }
  }

  const isFull = () =>
    stat(current).then(
      ({ size }) => size > maxBytes,
      () => false,
    );
  async function rotate(): Promise<void> {
    for (const [from, to] of [
      [older, oldest],
      [current, older],
    ] as const)
      await renameRetry(from, to).catch(error => {
        if (!isGone(error)) throw error;
      });
  }

  async function* newestFirst(): AsyncGenerator<ShareLogEntry> {
    for (const file of files) {
      const lines = (await readFile(file, 'utf8').catch(() => '')).split('\n');
      for (const line of lines.reverse()) {
        const entry = parse(line);
        if (entry) yield entry;
      }
    }
  }

  /** The newest first, of one kind or of all; `before` is the time of the last one on the page before. */
  async function read({
    before = Infinity,
    limit = PAGE.usual,
    op,
  }: {
    before?: number;
    limit?: number;
    op?: string;
  } = {}): Promise<ShareLogEntry[]> {
    await flush(true);
    const wanted = Math.min(Math.max(limit, 1), PAGE.most);
    const found: ShareLogEntry[] = [];
    let last = -Infinity;
    for await (const entry of newestFirst()) {
      // A counted entry carries the time of its first event, but was written after its last.
      if (entry.ts + ONE_EVENT_MS + HELD_FLUSH_MS < last) break;
      if (entry.ts >= before || (op && entry.op !== op)) continue;
      if (found.push(entry) === wanted) last = Math.min(...found.map(({ ts }) => ts));
    }
    return found.sort((a, b) => b.ts - a.ts).slice(0, wanted);
  }

  return {
    add,
    flush,
    read,
    clear(): Promise<void> {
      queue = [];
      held.clear();
      return inTurn(async () => {
        for (const file of files) await retryHeld(() => rm(file, { force: true }));
      });
    },
    /** Writes what isn't on disk yet before it returns. What was being sent until then is told of afterwards. */
    close(): void {
      isClosed = true;
      clearTimeout(timer);
      writeNow();
    },
  };
}
export type ShareLog = ReturnType<typeof createShareLog>;

const tellFailure = (error: unknown) => console.error('[share] lỗi ghi nhật ký:', codeOf(error));

/** Looking through a folder again and again, waiting for a decision, or guessing is one event; else each stands for itself. */
function foldKey({ dir, deviceId, ip, op, result, share, path }: ShareLogEntry): string | undefined {
  if (op === 'LIST' && result === 'ok') return ['L', dir, deviceId, share, path].join('|');
  if (result === 'pending') return ['P', dir, deviceId, op].join('|');
  if (deviceId === null && ip) return ['D', ip, result].join('|');
}

/** Nothing for a line that a crash has cut off. */
function parse(line: string): ShareLogEntry | undefined {
  const entry = fields(parsedJson(line));
  return Number.isFinite(entry.ts) ? (entry as unknown as ShareLogEntry) : undefined;
}
