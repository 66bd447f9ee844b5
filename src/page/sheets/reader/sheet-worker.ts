/** Reads one large part of a workbook beside the page, which starts it and ends it. */
import { ZipPackage } from '../../../shared/office/zip.ts';
import { type Answer, type Order, work } from './large-part.ts';

self.onmessage = async ({ data: { entry, left, job, options } }: MessageEvent<Order>) => {
  const answer = (message: Answer, transfer: Transferable[] = []) => self.postMessage(message, { transfer });
  try {
    const zip = new ZipPackage([entry], left);
    const result = await work(zip, entry, job, options);
    answer({ result, used: zip.used }, [...buffersOf(result)]);
  } catch (error) {
    // Without a code, memory has run out.
    answer({ fault: (error as { code?: string }).code ?? 'tooBig' });
  }
};

/** The lists in a record, and in the records inside it, change hands instead of being copied. */
function buffersOf(record: object, found = new Set<ArrayBufferLike>()): Set<ArrayBuffer> {
  for (const value of Object.values(record))
    if (ArrayBuffer.isView(value)) found.add(value.buffer);
    else if (value && typeof value === 'object' && !Array.isArray(value) && !(value instanceof Map))
      buffersOf(value, found);
  return found as Set<ArrayBuffer>;
}
