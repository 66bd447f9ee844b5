/** Calculates beside the page, which goes on meanwhile. It reads the workbook for itself. */
import type { EditsBySheet } from '../edits/cell-edits.ts';
import type { TableEnds } from '../edits/table-rows.ts';
import { openBook } from '../reader/book.ts';
import { Calculator, type CellPlace, type Results } from './calculator.ts';
import type { Place } from './moved.ts';
import { type Packed, pack } from './packed.ts';

/** First the workbook, then its edits, each time all of them. In between, it's asked what reads some cells. */
export type TotalsOrder =
  | { bytes: Uint8Array; locale: string }
  | { id: number; edits: EditsBySheet; ends: TableEnds }
  | { place: Place; edits: EditsBySheet };
export type TotalsAnswer =
  /** Null when there are none to be had. */
  { id: number; results: Map<number, Packed> | null } | { readers: CellPlace[] };

let calculator: Promise<Calculator>;
let newest = 0;

self.onmessage = async ({ data }: MessageEvent<TotalsOrder>) => {
  if ('bytes' in data) {
    calculator = openBook(data.bytes, data).then(book => new Calculator(book));
    return;
  }
  if ('place' in data) {
    const readers = await calculator
      .then(calculator => calculator.readersOf(data.place, data.edits))
      .catch(() => []); // no formula shows a result then
    return self.postMessage({ readers } satisfies TotalsAnswer);
  }
  const { id, edits, ends } = data;
  newest = id;
  const answer = (results: Map<number, Packed> | null, transfer: ArrayBuffer[] = []) =>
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
