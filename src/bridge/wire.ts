/**
 * Messages over a WebSocket: one text frame of JSON, then the byte blocks that the message holds. Bytes cross as they are,
 * and each block arrives as an array of its own.
 */

import { MIB } from '../shared/units.ts';

/** Bytes: a longer frame closes the connection. */
export const FRAME_MAX = 512 * MIB;
/** In place of a long block, the page gets an address that begins so: to fetch it takes half the time. */
export const BLOCK = '/block/';
/** Closes the connection of a page when a newer one takes its place. */
export const REPLACED = 4001;
/**
 * For frames to the back end, which can do nothing else while it receives one, so that a large block comes in several. The
 * page takes a whole block in far less time than its pieces.
 */
export const BYTES_AT_ONCE = MIB;
/** A message holds at most so many blocks. */
const BLOCKS_MAX = 10_000;

type Block = { at: string[]; kind: 'bytes' | 'samples'; data: Uint8Array<ArrayBuffer> };

/** Takes the byte blocks out of plain data and notes where each belongs. What holds none is not copied. */
function takeBlocks(value: object, path: string[], blocks: Block[]): object | null {
  if (value instanceof ArrayBuffer) return takeBlocks(new Uint8Array(value), path, blocks);
  if (ArrayBuffer.isView(value)) {
    const data = new Uint8Array(value.buffer as ArrayBuffer, value.byteOffset, value.byteLength);
    blocks.push({ at: [...path], kind: value instanceof Float32Array ? 'samples' : 'bytes', data });
    return null;
  }
  let copy: any;
  for (const key of Object.keys(value)) {
    const item = (value as any)[key];
    if (typeof item !== 'object' || item === null) continue;
    path.push(key);
    const taken = takeBlocks(item, path, blocks);
    path.pop();
    if (taken === item) continue;
    copy ??= Array.isArray(value) ? [...value] : { ...value };
    copy[key] = taken;
  }
  return copy ?? value;
}

function* piecesOf(data: Uint8Array<ArrayBuffer>, length: number) {
  let at = 0;
  do {
    yield data.subarray(at, at + length);
    at += length;
  } while (at < data.length);
}

export function toFrames(message: object, bytesAtOnce = FRAME_MAX): (string | Uint8Array<ArrayBuffer>)[] {
  const blocks: Block[] = [];
  const plain = takeBlocks(message, [], blocks);
  const places = blocks.map(({ at, kind, data }) => [kind, `${data.length}`, ...at]);
  const text = JSON.stringify(blocks.length ? { message: plain, blocks: places } : { message: plain });
  return [text, ...blocks.flatMap(({ data }) => [...piecesOf(data, bytesAtOnce)])];
}

function putBlock(root: any, at: string[], block: unknown) {
  let target = root;
  const key = at.pop();
  for (const step of at) target = Object.hasOwn(Object(target), step) ? target[step] : undefined;
  if (key === undefined || !Object.hasOwn(Object(target), key)) throw new Error('a block without a place');
  target[key] = block;
}

/** Puts the frames of one connection together again. Throws at a frame that doesn't belong. */
export function createFrameReader(deliver: (message: any) => void) {
  let message: unknown;
  let places: string[][] = [];
  let block: Uint8Array<ArrayBuffer> | undefined;
  let received = 0;
  return (frame: string | Uint8Array) => {
    if (typeof frame === 'string') {
      if (places.length) throw new Error('a block is missing');
      const head = JSON.parse(frame);
      message = head?.message;
      places = head?.blocks ?? [];
      const isPlace = (place: unknown) =>
        Array.isArray(place) && place.every(step => typeof step === 'string');
      if (typeof message !== 'object' || message === null) throw new Error('no message');
      if (!Array.isArray(places) || places.length > BLOCKS_MAX || !places.every(isPlace))
        throw new Error('no places');
    } else {
      const [place] = places;
      if (!place) throw new Error('a block too many');
      const [kind, length, ...at] = place;
      const isWhole = !block && frame.length === Number(length);
      if (!isWhole || kind === 'samples') {
        // Samples need a buffer of their own, because they may lie at any byte of the received one.
        block ??= new Uint8Array(Number(length));
        block.set(frame, received);
        received += frame.length;
        if (received < block.length) return;
      }
      putBlock(message, at, kind === 'samples' ? new Float32Array(block!.buffer) : (block ?? frame));
      places.shift();
      block = undefined;
      received = 0;
    }
    if (!places.length) deliver(message);
  };
}
