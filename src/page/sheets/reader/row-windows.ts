import { grown } from '../../../shared/office/grown.ts';
import { COLON, GT, SLASH } from '../../../shared/office/xml-signs.ts';
import { ZipError } from '../../../shared/office/zip.ts';
import { LIM } from './limits.ts';
import { asUtf8 } from './utf8.ts';

/** Long enough that cutting costs nothing, short enough to stay in the processor's memory. */
const WINDOW = 1024 * 1024;
const [R, O, W] = [114, 111, 119];

/**
 * Joins pieces of a worksheet so that each window ends behind a row, and no row is torn. What has no more rows comes in
 * one window at the end, within the limit of other parts. A window holds only until the next one is asked for.
 */
export async function* rowWindows(pieces: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
  let buffer = new Uint8Array(WINDOW * 2);
  let length = 0;
  let wanted = WINDOW;
  for await (const piece of pieces) {
    if (length + piece.length > buffer.length) buffer = grown(buffer, length + piece.length);
    buffer.set(piece, length);
    length += piece.length;
    if (length < wanted) continue;
    const end = isWide(buffer) ? 0 : lastRowEnd(buffer, length);
    // Without a row's end, looking again pays only once there's much more.
    wanted = end ? WINDOW : length * 2;
    if (!end && length > LIM.small) throw new ZipError('tooBig');
    if (!end) continue;
    yield buffer.subarray(0, end);
    buffer.copyWithin(0, end, length);
    length -= end;
  }
  yield isWide(buffer) ? asUtf8(buffer.subarray(0, length)) : buffer.subarray(0, length);
}

/** Behind the last `</row>`, with or without a prefix; 0 when there is none. */
function lastRowEnd(bytes: Uint8Array, length: number): number {
  for (let at = length - 1; at >= 5; at--)
    if (
      bytes[at] === GT &&
      bytes[at - 1] === W &&
      bytes[at - 2] === O &&
      bytes[at - 3] === R &&
      (bytes[at - 4] === SLASH || bytes[at - 4] === COLON)
    )
      return at + 1;
  return 0;
}

/** Text of two bytes for each character can't be cut like this; hardly any program writes it. */
const isWide = (bytes: Uint8Array) => bytes[0]! >= 0xfe && bytes[1]! >= 0xfe;
