import type { CopiedCell } from '../../viewer/grid/copied-cells.ts';
import { isDateFmt } from '../numbers/codes.ts';

/**
 * How a line of cells goes on, by the number of steps from its first: days one by one, numbers as far apart as they are, and
 * PC006 with PC007. Null where they only repeat.
 */
export function seriesOf(cells: readonly CopiedCell[]): ((step: number) => CopiedCell) | null {
  const [first, second] = cells as [CopiedCell, CopiedCell?];
  if (cells.some(({ origin }) => origin?.formula)) return null;
  const { number, format = '', text } = first;
  if (number === undefined) {
    const [, before = '', count = ''] = /^(.*?)(\d{1,9})$/s.exec(text) ?? [];
    if (second || !count) return null;
    return step => ({
      ...first,
      text: before + String(Math.max(0, Number(count) + step)).padStart(count.length, '0'),
    });
  }
  const apart = second ? (second.number ?? Number.NaN) - number : 1;
  const isEven = cells.every((cell, i) => Math.abs((cell.number ?? Number.NaN) - number - i * apart) < 1e-9);
  if (!isEven || !(second || isDateFmt(format))) return null;
  return step => ({ ...first, number: number + step * apart });
}
