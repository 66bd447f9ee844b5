/** Packs and unpacks piece by piece, so that long data is never whole in memory and the page goes on meanwhile. */
import { takeRests } from '../rests.ts';
import { CompressionStream, DecompressionStream, TextEncoder, type Transformer } from '../web.ts';
import { grown } from './grown.ts';

/** Texts are encoded as UTF-8. Pieces are asked for one after the other, so a long part is never whole in memory. */
export type Content = string | Uint8Array | Iterable<string | Uint8Array>;

const SLICE = 256 * 1024;
/** So many times as long does packed data become at most. */
export const MOST_GROWTH = 1032;

/** Whoever packs them takes as long for a slice of ten bytes as for a thousand times as many, so small pieces are joined. */
export function* slicesOf(content: Content): Generator<Uint8Array> {
  let slice = new Uint8Array(SLICE);
  let used = 0;
  for (const bytes of encoded(content))
    for (let at = 0; at < bytes.length; ) {
      const part = bytes.subarray(at, at + SLICE - used);
      slice.set(part, used);
      used += part.length;
      at += part.length;
      if (used < SLICE) continue;
      yield slice;
      slice = new Uint8Array(SLICE);
      used = 0;
    }
  if (used) yield slice.subarray(0, used);
}

/** Texts in a row become bytes together, which takes a fifth of the time. None begins or ends within a sign. */
function* encoded(content: Content): Generator<Uint8Array> {
  const encoder = new TextEncoder();
  let text = '';
  for (const piece of typeof content === 'string' || content instanceof Uint8Array ? [content] : content) {
    if (typeof piece === 'string') {
      text += piece;
      if (text.length < SLICE) continue;
    }
    if (text) yield encoder.encode(text);
    text = '';
    if (piece instanceof Uint8Array) yield piece;
  }
  if (text) yield encoder.encode(text);
}

export const deflated = (slices: Iterable<Uint8Array>) =>
  transform(new CompressionStream('deflate-raw'), slices);

export async function* inflated(packed: Uint8Array): AsyncGenerator<Uint8Array> {
  let length = 0;
  const slices = packedSlices(packed, () => length);
  for await (const piece of transform(new DecompressionStream('deflate-raw'), slices)) {
    length += piece.length;
    yield piece;
  }
}

/**
 * Browsers unpack a slice in one go, and a hostile one becomes a thousand times as long. So each is as long as becomes
 * about half a megabyte, going by what came before.
 */
function* packedSlices(packed: Uint8Array, unpacked: () => number): Generator<Uint8Array> {
  let length = 2048;
  for (let at = 0; at < packed.length; ) {
    yield packed.subarray(at, at + length);
    at += length;
    const wanted = unpacked() ? (at / unpacked()) * 2 * SLICE : length;
    length = Math.max(512, Math.min(length * 2, Math.round(wanted)));
  }
}

async function* transform(
  { readable, writable }: Transformer,
  input: Iterable<Uint8Array>,
): AsyncGenerator<Uint8Array> {
  const writer = writable.getWriter();
  const reader = readable.getReader();
  const feed = async () => {
    const rest = takeRests();
    for (const slice of input) {
      if (rest.isDue()) await rest();
      await writer.write(slice);
    }
    await writer.close();
  };
  const fed = feed();
  fed.catch(() => writer.abort()).catch(() => {}); // the reader fails then, too
  let isDone = false;
  try {
    const rest = takeRests();
    for (let { done, value } = await reader.read(); !done; { done, value } = await reader.read()) {
      yield value!;
      if (rest.isDue()) await rest();
    }
    await fed;
    isDone = true;
  } finally {
    if (!isDone) await Promise.allSettled([reader.cancel(), writer.abort()]);
  }
}

/** The pieces as one. With the right size, nothing has to be moved later. */
export async function joined(pieces: AsyncIterable<Uint8Array>, size = 0): Promise<Uint8Array> {
  let whole = new Uint8Array(size);
  let length = 0;
  for await (const piece of pieces) {
    const end = length + piece.length;
    if (end > whole.length) whole = grown(whole, end);
    whole.set(piece, length);
    length = end;
  }
  return whole.subarray(0, length);
}
