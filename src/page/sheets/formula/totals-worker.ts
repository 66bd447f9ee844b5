/** Calculates beside the page, which goes on meanwhile. It reads the workbook for itself. */
import type { EditsBySheet } from '../edits/cell-edits.ts';
import type { TableEnds } from '../edits/table-rows.ts';
import { openBook } from '../reader/book.ts';
import { Calculator, type Results } from './calculator.ts';
import { type Packed, pack } from './packed.ts';

/** First the workbook, then its edits, each time all of them. */
export type TotalsOrder = { bytes: Uint8Array } | { id: number; edits: EditsBySheet; ends: TableEnds };
export interface TotalsAnswer {
  id: number;
  /** Null when there are none to be had. */
  results: Map<number, Packed> | null;
}

let calculator: Promise<Calculator>;
let newest = 0;

self.onmessage = async ({ data }: MessageEvent<TotalsOrder>) => {
  if ('bytes' in data) {
    calculator = openBook(data.bytes).then(book => new Calculator(book));
    return;
  }
  const { id, edits, ends } = data;
  newest = id;
  const answer = (results: TotalsAnswer['results'], transfer: ArrayBuffer[] = []) =>
    self.postMessage({ id, results } satisfies TotalsAnswer, { transfer });
  let found: Results | null;
  try {
    found = await (await calculator).resultsOf(edits, () => newest === id, ends);
  } catch (error) {
    console.warn('[XlsxRender] totals', error);
    return answer(null);
  }
  if (!found) return;
  const results = new Map([...found].map(([sheet, cells]) => [sheet, pack(cells)]));
  const lists = [...results.values()].flatMap(({ keys, kinds, values }) => [keys, kinds, values]);
  answer(
    results,
    lists.map(({ buffer }) => buffer as ArrayBuffer),
  );
};
