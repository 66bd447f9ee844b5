import { currentLocale, t } from '../../ui/texts.ts';
import { fmtGeneral, formatNumber } from '../reader/number-format.ts';
import { makeCtl } from '../reader/pace.ts';
import { CELL, type Range } from '../types.ts';
import type { Shown } from './shown.ts';

const MOST_CELLS = 3_000_000;

/** Average, count and sum of what is selected. Null when `isCurrent` says that it's no longer asked for. */
export async function figuresOf(
  { book, sheet }: Shown,
  { r0, c0, r1, c1 }: Range,
  isCurrent: () => boolean,
): Promise<string[] | null> {
  if (r0 === r1 && c0 === c1) return [];
  const { cells, maxR, maxC } = sheet;
  const tick = makeCtl();
  let [count, numbers, sum, visited] = [0, 0, 0, 0];
  let format: { fmt: string; isDate: boolean } | undefined;
  for (let r = r0; r <= Math.min(r1, maxR) && visited < MOST_CELLS; r++) {
    if (r % 1024 === 0) {
      await tick();
      if (!isCurrent()) return null;
    }
    const end = cells.end(r);
    for (let at = cells.from(r, c0); at < end && cells.column(at) <= Math.min(c1, maxC); at++) {
      visited++;
      const type = cells.type(at);
      if (type === CELL.empty) continue;
      count++;
      if (type !== CELL.number) continue;
      numbers++;
      sum += cells.value(at) as number;
      format ??= book.xf(cells.style(at));
    }
  }
  if (!count) return [];
  const text = (value: number) =>
    format && !format.isDate && format.fmt !== 'General'
      ? formatNumber(value, format.fmt, book.env)
      : fmtGeneral(Number(value.toPrecision(12)));
  return [
    ...(numbers ? [t('fm.xr.avg', { x: text(sum / numbers).trim() })] : []),
    t('fm.xr.count', { x: grouped(count) }),
    ...(numbers ? [t('fm.xr.sum', { x: text(sum).trim() })] : []),
  ];
}

/** A whole number as it's written in the user's language. */
export const grouped = (value: number): string => value.toLocaleString(currentLocale);
