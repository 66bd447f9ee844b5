/** Writes edited cells into a workbook beside the page, which goes on meanwhile. */
import type { EditsBySheet, StylesBySheet, WidthsBySheet } from '../edits/cell-edits.ts';
import type { TableEnds } from '../edits/table-rows.ts';
import { type Packed, PackedCells } from '../formula/packed.ts';
import { copiedFmt } from '../numbers/format-ids.ts';
import { patchXlsx } from './patch.ts';
import { SaveFault } from './row.ts';

export interface SaveOrder {
  bytes: Uint8Array;
  edits: EditsBySheet;
  names: readonly string[];
  /** What formulas give since the cells were edited; null when that isn't known. */
  results: Map<number, Packed> | null;
  /** Those that the results need. */
  styles?: StylesBySheet;
  ends?: TableEnds;
  widths?: WidthsBySheet;
  /** Those that copied cells have brought. */
  formats: string[];
}
export type SaveAnswer =
  { bytes: Uint8Array<ArrayBuffer> } | { message: string; fault?: Pick<SaveFault, 'code' | 'ref'> };

self.onmessage = async ({ data }: MessageEvent<SaveOrder>) => {
  const answer = (message: SaveAnswer, transfer: Transferable[] = []) =>
    self.postMessage(message, { transfer });
  try {
    for (const code of data.formats) copiedFmt(code);
    const results =
      data.results && new Map([...data.results].map(([sheet, cells]) => [sheet, new PackedCells(cells)]));
    const bytes = (await patchXlsx(
      data.bytes,
      data.edits,
      data.names,
      results,
      data.ends,
      data.styles,
      data.widths,
    )) as Uint8Array<ArrayBuffer>;
    answer({ bytes }, [bytes.buffer]);
  } catch (error) {
    const { message } = error as Error;
    answer(
      error instanceof SaveFault ? { message, fault: { code: error.code, ref: error.ref } } : { message },
    );
  }
};
