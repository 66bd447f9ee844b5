/** The chat channel's framing: the length of the body in four bytes, big-endian, then the body as UTF-8 JSON. */
import type { Socket } from 'node:net';
import { debuglog } from 'node:util';
import { createMemory } from './memory.ts';

const debug = debuglog('lan');

/** Bytes: the longest body that a reader accepts. */
export const MAX_FRAME = 4_194_304;
const HEADER = 4;
/** More than the largest frame takes at 50 kB a second. */
const MAX_FRAME_MS = 100_000;

/**
 * What connections may keep together of frames whose rest hasn't come. An office never comes near it, and strangers
 * can't take the colleagues' part.
 */
const memory = { known: createMemory(64 * MAX_FRAME), strangers: createMemory(8 * MAX_FRAME) };

/** Whether the other side accepts it. */
export const isReadable = (frame: Buffer): boolean => frame.length - HEADER <= MAX_FRAME;

export function encode(packet: object): Buffer {
  const body = JSON.stringify(packet);
  const frame = Buffer.allocUnsafe(HEADER + Buffer.byteLength(body));
  frame.writeUInt32BE(frame.length - HEADER);
  frame.write(body, HEADER);
  return frame;
}

/**
 * Calls back with the value of every whole frame, in order, and its length in bytes; a frame that is no JSON is
 * skipped. `isStranger` tells whose part of the memory the connection uses.
 */
export function attachParser(
  socket: Socket,
  onPacket: (packet: unknown, bytes: number) => void,
  isStranger = () => false,
): void {
  /** The beginning of a frame whose rest hasn't come yet fills `size` bytes of `held`, which doubles when full. */
  let held: Buffer = Buffer.alloc(0);
  let size = 0;
  let share = memory.known;
  let deadline: NodeJS.Timeout | undefined;

  socket.on('data', (chunk: Buffer) => {
    const bytes = size ? append(chunk) : chunk;
    const used = readFrames(bytes);
    if (used || !size) begin(Buffer.from(bytes.subarray(used)));
    size = bytes.length - used;
    share.use(socket, held.length);
  });
  socket.on('close', () => begin(Buffer.alloc(0)));

  /** Each frame has its time and its place in the memory anew. */
  function begin(rest: Buffer): void {
    share.free(socket);
    clearTimeout(deadline);
    held = rest;
    if (!rest.length) return;
    share = isStranger() ? memory.strangers : memory.known;
    deadline = setTimeout(() => {
      debug('a frame was never finished by %s', socket.remoteAddress);
      socket.destroy();
    }, MAX_FRAME_MS);
  }

  function append(chunk: Buffer): Buffer {
    const needed = size + chunk.length;
    if (needed > held.length) {
      const larger = Buffer.allocUnsafe(Math.max(2 * held.length, needed));
      held.copy(larger, 0, 0, size);
      held = larger;
    }
    chunk.copy(held, size);
    return held.subarray(0, needed);
  }

  /** Answers how many bytes it used. */
  function readFrames(bytes: Buffer): number {
    let start = 0;
    while (bytes.length - start >= HEADER && !socket.destroyed) {
      const body = start + HEADER;
      const end = body + bytes.readUInt32BE(start);
      if (end - body > MAX_FRAME) {
        debug('a frame of %d bytes ends the connection of %s', end - body, socket.remoteAddress);
        socket.destroy();
      }
      if (end > bytes.length) break;
      start = end;
      const packet = parse(bytes.toString('utf8', body, end));
      try {
        if (packet !== undefined) onPacket(packet, end - body);
      } catch (error) {
        // Costs this packet alone: the peer sends again what matters.
        console.error('[chat] lỗi xử lý gói tin:', error);
      }
    }
    return socket.destroyed ? bytes.length : start;
  }
}

/** No packet comes near it, and what is stored must not exhaust the stack when it is written as JSON again. */
const MAX_DEPTH = 64;

function parse(text: string): unknown {
  try {
    const value = JSON.parse(text);
    if (isWithin(value, MAX_DEPTH)) return value;
    debug('skipped a frame that is nested too deeply');
  } catch {
    // Not from a device of ours; there is nothing to keep.
    debug('skipped a frame that is no JSON');
  }
}

const isWithin = (value: unknown, levels: number): boolean =>
  typeof value !== 'object' ||
  value === null ||
  (levels > 0 && Object.values(value).every(inner => isWithin(inner, levels - 1)));
