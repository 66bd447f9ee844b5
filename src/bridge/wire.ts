/**
 * Messages over a WebSocket: one text frame of JSON, then one frame for each byte block that the message holds. So
 * bytes cross as they are, without a copy, and each arrives as an array of its own.
 */

/** Bytes: a longer frame closes the connection. */
export const FRAME_MAX = 512 * 2 ** 20;
/** Closes the connection of a page when a newer one takes its place. */
export const REPLACED = 4001;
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

export function toFrames(message: object): (string | Uint8Array<ArrayBuffer>)[] {
  const blocks: Block[] = [];
  const plain = takeBlocks(message, [], blocks);
  const places = blocks.map(({ at, kind }) => [kind, ...at]);
  const text = JSON.stringify(blocks.length ? { message: plain, blocks: places } : { message: plain });
  return [text, ...blocks.map(block => block.data)];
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
      const place = places.shift();
      if (!place) throw new Error('a block too many');
      const [kind, ...at] = place;
      // Samples need a buffer of their own, because they may lie at any byte of the received one.
      putBlock(message, at, kind === 'samples' ? new Float32Array(new Uint8Array(frame).buffer) : frame);
    }
    if (!places.length) deliver(message);
  };
}
