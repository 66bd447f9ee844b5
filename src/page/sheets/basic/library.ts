import type { Range } from '../types.ts';
import type { LibraryOrder } from './library-worker.ts';

/** What lies behind them isn't read, and can't be edited. */
export const MOST_ROWS = 100_000;
export const MOST_COLUMNS = 16_384;

/** A sheet without its cells, which follow in blocks of rows. */
export interface LibrarySheet {
  name: string;
  isHidden: boolean;
  /** Not a chart or a dialog. */
  isCells: boolean;
  maxR: number;
  maxC: number;
  merges: Range[];
  /** Of columns in pixels; 0 hides one, and undefined is the usual width. */
  widths: (number | undefined)[];
  hiddenRows: number[];
}
export type LibraryCell =
  | {
      t: 'n' | 's' | 'b' | 'e';
      v: number | string | boolean | null;
      /** As it's shown. */
      w?: string;
      f?: string;
      /** The area of its array formula. */
      array?: string;
      format?: string;
    }
  | undefined;

interface BookHead {
  sheets: LibrarySheet[];
  date1904: boolean;
  /** By office programs. */
  isMisread: boolean;
}
export type LibraryNews =
  BookHead | { sheet: number; from: number; rows: LibraryCell[][] } | { isDone: true } | { fault: string };

export interface LibraryBook extends BookHead {
  cell(sheet: number, r: number, c: number): LibraryCell;
  close(): void;
}

const LONGEST_MS = 120_000;

/** Settles when the sheets are known; `changed` tells of each block of cells that has come since. */
export function readWithLibrary(order: LibraryOrder, changed: (sheet: number) => void): Promise<LibraryBook> {
  const worker = new Worker('library-worker.js', { type: 'module' });
  const cells: LibraryCell[][][] = [];
  const close = () => {
    clearTimeout(limit);
    worker.terminate();
  };
  let limit: ReturnType<typeof setTimeout>;
  return new Promise((resolve, reject) => {
    const fail = (reason: string) => {
      close();
      reject(new Error(reason));
    };
    limit = setTimeout(fail, LONGEST_MS, 'timeout');
    worker.onerror = ({ message }) => fail(message || 'the reader of sheets ended');
    worker.onmessage = ({ data }: MessageEvent<LibraryNews>) => {
      if ('fault' in data) fail(data.fault);
      else if ('isDone' in data) close();
      else if ('rows' in data) {
        cells[data.sheet] ??= [];
        const rows = cells[data.sheet]!;
        for (const [i, row] of data.rows.entries()) rows[data.from + i] = row;
        changed(data.sheet);
      } else if (data.sheets.length)
        resolve({ ...data, close, cell: (sheet, r, c) => cells[sheet]?.[r]?.[c] });
      else fail('empty workbook');
    };
    worker.postMessage(order);
  });
}
