import { hasDecimalCommas, inLanguage } from '../../../shared/office/number-signs.ts';
import { isDateFmt } from '../numbers/codes.ts';
import { formatNumber } from '../numbers/format.ts';
import { fitGeneral } from '../numbers/general.ts';
import { signIn } from '../numbers/money.ts';
import type { BookEnv, CellStyle, TextRun } from '../types.ts';
import type { Own } from './content.ts';
import { cssFont, measure, pointsToPx } from './fonts.ts';
import { overflowSpan } from './geometry.ts';
import { isEmpty, type Shown } from './shown.ts';

/** The room between a cell's edge and what it holds. */
export const marginOf = (zoom: number) => Math.max(1, Math.round(2 * zoom));

export type Align = 'left' | 'right' | 'center';

/** A text in its cell. */
export interface Fitted {
  text: string;
  /** Of its letters, in pixels. */
  size: number;
  /** Between its letters. */
  spacing: number;
  /** Before it. */
  margin: number;
  /** How far it reaches over the neighbours at both sides. */
  spill: { l: number; r: number };
  /** It needs more room than its cell has. */
  isLong: boolean;
}
interface Line {
  /** Of a number. */
  value: number | null;
  /** Its pieces, where they have several looks. */
  runs: TextRun[] | null;
  look: Pick<CellStyle['font'], 'name' | 'b' | 'i'>;
  room: number;
  along: Align;
  indent: number;
}

/** Makes a line fit: a number loses digits, another text becomes smaller, or reaches over its neighbours. */
export function fit(
  whole: Fitted,
  shown: Shown,
  own: Own,
  { value, runs, look, room, along, indent }: Line,
): Fitted {
  const { zoom } = shown.plan;
  const { env } = shown.book;
  const { style, condition } = own;
  const { text, size, margin } = whole;
  const css = cssFont(look, size);
  const needed = runs ? widthOfRuns(runs, look, style.font.sz, zoom) : measure(css, text);
  if (style.shrink)
    return needed > room && room > 4 ? { ...whole, size: Math.max(1, (size * room) / needed) } : whole;
  if (value !== null) {
    if (needed <= room) return whole;
    const format = condition?.numFmt ?? style.fmt;
    const shorter = isDateFmt(format) && formatNumber(value, format.replace(/yyyy/i, 'yy'), env);
    const plain = text.replace(hasDecimalCommas(env) ? /(?<=\d)\./g : /(?<=\d),/g, ''); // a sum that has grown since its column was made
    const short = fitting([text, shorter || plain], value, format, css, room, zoom, env);
    const more = Math.max(0, measure(css, short) - room);
    // It may take the margin before it, unless an edited cell has its mark there.
    const left = shown.typed(own.r, own.c) === undefined ? Math.max(0, margin - more) : margin;
    return { ...whole, text: short, margin: left, spacing: (margin - left - more) / short.length };
  }
  if (style.h === 'fill')
    return { ...whole, text: text.repeat(Math.max(1, Math.floor(room / (needed || room)))) };
  if (needed <= room) return whole;
  if (own.isMerged) return { ...whole, isLong: true };
  const spill = overflowSpan(own.c, along, needed + 2 * margin + indent + 1, {
    width: c => (c === own.c ? own.width : shown.plan.width(c)),
    empty: c => isSpillable(shown, own.r, c),
    minC: 0,
    maxC: shown.plan.C - 1,
  });
  return { ...whole, spill, isLong: true };
}

/**
 * A number is never cut, since it would look like another one. Columns are as wide as digits on whole pixels need, and
 * here they are up to half a pixel wider: so a number may be a little longer, and its digits move together.
 */
function fitting(
  forms: string[],
  value: number,
  format: string,
  font: string,
  room: number,
  zoom: number,
  env: BookEnv,
): string {
  const digit = measure(font, '0') / zoom;
  // The edges and margins of the cell were rounded, but whether a number fits doesn't depend on the zoom.
  const exact = room + 2 * marginOf(zoom) + 2 - 5 * zoom;
  const most = exact * Math.max(1, digit / Math.max(1, Math.round(digit)));
  const fits = (form: string) => measure(font, form) <= most;
  const whole = forms.find(fits);
  if (whole) return whole;
  // Of money, too, the digits say more than nothing. The bar above has all of it.
  const isPlain = !format || format === 'General' || !!signIn(forms[0]!.trim());
  const shorter = isPlain ? fitGeneral(value, form => fits(inLanguage(form, env))) : null;
  return shorter
    ? inLanguage(shorter, env)
    : '#'.repeat(Math.max(1, Math.floor(room / (measure(font, '#') || room))));
}

/** Whether the text of a neighbour may show in a cell. */
const isSpillable = (shown: Shown, r: number, c: number): boolean =>
  !shown.sheet.merges.at(r, c) && isEmpty(shown, r, c);

function widthOfRuns(
  runs: TextRun[],
  own: { name: string; b: boolean; i: boolean },
  sz: number,
  zoom: number,
) {
  return runs.reduce((sum, { t, f }) => {
    const font = f ? { name: f.name ?? own.name, b: !!f.b, i: !!f.i } : own;
    return sum + measure(cssFont(font, pointsToPx(f?.sz ?? sz) * zoom), t.replace(/\r?\n/g, ' '));
  }, 0);
}
