import { fmtCount } from '../../ui/format.ts';
import { t } from '../../ui/texts.ts';
import { CellError, isBlank, isUnknown, type Scalar } from '../formula/values.ts';
import { isTimeFmt } from '../numbers/codes.ts';
import { formatNumber } from '../numbers/format.ts';
import { builtinFmt, HOURS, hasCents, wholeFmt } from '../numbers/format-ids.ts';
import { moneyOf } from '../numbers/money.ts';
import { Total } from '../numbers/total.ts';
import { makeCtl } from '../reader/pace.ts';
import { cellAt, cellKey, inRange } from '../reader/references.ts';
import { CELL, type CellStyle, type Cells, NO_RESULT_YET, type Range } from '../types.ts';
import { isSeen, type Shown } from './shown.ts';

const MOST_CELLS = 3_000_000;

/**
 * Average, count and sum of what is selected, as it's seen: without hidden cells, and with what was typed. Null when
 * `isCurrent` says that it's no longer asked for.
 */
export async function figuresOf(
  shown: Shown,
  range: Range,
  isCurrent: () => boolean,
): Promise<string[] | null> {
  const { r0, c0, r1, c1 } = range;
  if (r0 === r1 && c0 === c1) return [];
  const { book, sheet, looks } = shown;
  const { cells, maxR } = sheet;
  const changed = shown.changed();
  const tick = makeCtl();
  let [count, numbers, visited] = [0, 0, 0];
  const total = new Total();
  let last: CellStyle | undefined;
  let format: CellStyle | undefined;
  let [isDay, hasTime] = [false, false];
  /** An amount keeps its groups also where it is chosen with numbers that have no format. */
  let isAmount = false;
  /** Euros and rupiah come to no amount of either. */
  const money = new Set<string>();
  /** Some cells have no result yet, which may be any number. */
  let isOpen = false;
  function see(style: CellStyle) {
    last = style;
    isDay = style.isDate && !isTimeFmt(style.fmt);
    hasTime ||= style.isDate && !isDay;
    if (style.isDate) return;
    const sign = moneyOf(style.fmt, book.env);
    if (sign) money.add(sign);
    isAmount ||= style.fmt.includes('#,##0');
    // The first cell may be the only one without cents.
    if (!format || hasCents(style.fmt, wholeFmt(format.fmt))) format = style;
  }
  const add = (r: number, c: number, value: Scalar, at?: number) => {
    if (isBlank(value) || !isSeen(shown, { r, c })) return;
    count++;
    if (isUnknown(value)) isOpen = true;
    if (typeof value !== 'number') return;
    const style = looks.style(r, c, at);
    if (style !== last) see(style);
    if (isDay) return; // days add up to nothing
    numbers++;
    total.add(value);
  };
  for (let r = r0; r <= Math.min(r1, maxR) && visited < MOST_CELLS; r++) {
    if (r % 1024 === 0) {
      await tick();
      if (!isCurrent()) return null;
    }
    const end = cells.end(r);
    for (let at = cells.from(r, c0); at < end && cells.column(at) <= c1; at++) {
      visited++;
      const c = cells.column(at);
      const now = changed.get(cellKey(r, c));
      add(r, c, now === undefined ? storedAt(cells, at) : now, at);
    }
  }
  for (const [key, value] of changed) {
    const { r, c } = cellAt(key);
    // Files hold empty cells, too, also below the content.
    if (inRange(range, r, c) && (r > maxR || cells.find(r, c) < 0)) add(r, c, value);
  }
  if (!count) return [];
  const text = (value: number) => {
    if (isOpen) return NO_RESULT_YET;
    if (money.size > 1) return formatNumber(value, '#,##0.00', book.env);
    if (hasTime && !format) return formatNumber(value, builtinFmt(HOURS), book.env);
    if (format && format.fmt !== 'General') return formatNumber(value, format.fmt, book.env);
    const rounded = Number(value.toPrecision(12));
    return formatNumber(rounded, isAmount ? '#,##0.##' : 'General', book.env);
  };
  return [
    ...(numbers ? [t('fm.xr.avg', { x: text(total.sum / numbers).trim() })] : []),
    t('fm.xr.count', { x: fmtCount(count) }),
    ...(numbers ? [t('fm.xr.sum', { x: text(total.sum).trim() })] : []),
  ];
}

/** Only numbers matter by themselves, so that no text has to be looked up. */
function storedAt(cells: Cells, at: number): Scalar {
  const type = cells.type(at);
  if (type === CELL.empty) return null;
  if (type === CELL.error) return new CellError(String(cells.value(at)));
  return type === CELL.number ? (cells.value(at) as number) : true;
}
