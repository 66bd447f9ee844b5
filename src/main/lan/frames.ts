/** The chat channel's framing: the length of the body in four bytes, big-endian, then the body as UTF-8 JSON. */
import type { Socket } from 'node:net';

/** Bytes: the longest body that a reader accepts. */
export const MAX_FRAME = 4_194_304;
const HEADER = 4;
/**
 * Bytes that all connections together may keep of frames whose rest hasn't come. An office never comes near it; whoever
 * begins large frames on many connections ends with them.
 */
const MAX_HELD = 64 * MAX_FRAME;
let heldByAll = 0;

/** Whether the other side accepts it. */
export const isReadable = (frame: Buffer): boolean => frame.length - HEADER <= MAX_FRAME;

export function encode(packet: object): Buffer {
  const body = JSON.stringify(packet);
  const frame = Buffer.allocUnsafe(HEADER + Buffer.byteLength(body));
  frame.writeUInt32BE(frame.length - HEADER);
  frame.write(body, HEADER);
  return frame;
}

/** Calls back with the value of every whole frame, in order; a frame that is no JSON is skipped. */
export function attachParser(socket: Socket, onPacket: (packet: unknown) => void): void {
  /** The beginning of a frame whose rest hasn't come yet fills `size` bytes of `held`, which doubles when full. */
  let held: Buffer = Buffer.alloc(0);
  let size = 0;

  socket.on('data', (chunk: Buffer) => {
    const bytes = size ? append(chunk) : chunk;
    const used = readFrames(bytes);
    if (used || !size) hold(Buffer.from(bytes.subarray(used)));
    size = bytes.length - used;
    if (heldByAll > MAX_HELD) socket.destroy();
  });
  socket.on('close', () => hold(Buffer.alloc(0)));

  function hold(buffer: Buffer): void {
    heldByAll += buffer.length - held.length;
    held = buffer;
  }

  function append(chunk: Buffer): Buffer {
    const needed = size + chunk.length;
    if (needed > held.length) {
      const larger = Buffer.allocUnsafe(Math.max(2 * held.length, needed));
      held.copy(larger, 0, 0, size);
      hold(larger);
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
      if (end - body > MAX_FRAME) socket.destroy();
      if (end > bytes.length) break;
      start = end;
      const packet = parse(bytes.toString('utf8', body, end));
      try {
        if (packet !== undefined) onPacket(packet);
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
    return isWithin(value, MAX_DEPTH) ? value : undefined;
  } catch {
    // Not from a device of ours; there is nothing to keep.
  }
}

const isWithin = (value: unknown, levels: number): boolean =>
  typeof value !== 'object' ||
  value === null ||
  (levels > 0 && Object.values(value).every(inner => isWithin(inner, levels - 1)));
