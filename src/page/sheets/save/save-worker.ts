/** Writes edited cells into a workbook beside the page, which goes on meanwhile. */
import type { EditsBySheet } from '../edits/cell-edits.ts';
import type { Results } from '../totals/totals.ts';
import { patchXlsx } from './patch.ts';
import { SaveFault } from './row.ts';

export interface SaveOrder {
  bytes: Uint8Array;
  edits: EditsBySheet;
  names: readonly string[];
  /** What formulas give since the cells were edited. */
  results?: Results;
}
export type SaveAnswer =
  { bytes: Uint8Array<ArrayBuffer> } | { message: string; fault?: Pick<SaveFault, 'code' | 'ref'> };

self.onmessage = async ({ data }: MessageEvent<SaveOrder>) => {
  const answer = (message: SaveAnswer, transfer: Transferable[] = []) =>
    self.postMessage(message, { transfer });
  try {
    const bytes = (await patchXlsx(
      data.bytes,
      data.edits,
      data.names,
      data.results,
    )) as Uint8Array<ArrayBuffer>;
    answer({ bytes }, [bytes.buffer]);
  } catch (error) {
    const { message } = error as Error;
    answer(
      error instanceof SaveFault ? { message, fault: { code: error.code, ref: error.ref } } : { message },
    );
  }
};
