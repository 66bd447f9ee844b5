/** Windows metafiles, which browsers don't show: the records of lines, letters and bitmaps that most of them hold. */

import { MIB } from '../../../shared/units.ts';
import { drawEmf, isEmf } from './emf.ts';
import { drawWmf, isWmf } from './wmf.ts';

const MOST_BYTES = 16 * MIB;
/** Of the longer side, so that letters stay sharp when the page is enlarged. */
const LARGEST = 2000;

/** The picture in twice the size that it's shown in; null when the bytes are no metafile, or one without such records. */
export async function drawMetafile(bytes: Uint8Array, width: number, height: number): Promise<Blob | null> {
  if (bytes.length < 44 || bytes.length > MOST_BYTES || !(width > 0 && height > 0)) return null;
  const draw = isEmf(bytes) ? drawEmf : isWmf(bytes) ? drawWmf : null;
  if (!draw) return null;
  const scale = Math.min(2, LARGEST / Math.max(width, height));
  const canvas = new OffscreenCanvas(Math.max(1, width * scale), Math.max(1, height * scale));
  const { hasDrawn } = await draw(canvas.getContext('2d')!, bytes);
  return hasDrawn ? canvas.convertToBlob() : null;
}
