/** Number formats by their ids, as files store them. */
import { keptAt } from '../../../shared/maps.ts';

const ACCOUNT = (unit: string, decimals: string, dash: string) =>
  `_(${unit}* #,##0${decimals}_);_(${unit}* \\(#,##0${decimals}\\);_(${unit}* "-"${dash}_);_(@_)`;
/** A day that has no code of its own stands before its month, as everywhere else in the window, in every language. */
export const DAY_FMT = 'dd/mm/yyyy';

const BUILTIN_FMT = new Map<number, string>([
  [1, '0'],
  [2, '0.00'],
  [3, '#,##0'],
  [4, '#,##0.00'],
  [5, '"$"#,##0_);\\("$"#,##0\\)'],
  [6, '"$"#,##0_);[Red]\\("$"#,##0\\)'],
  [7, '"$"#,##0.00_);\\("$"#,##0.00\\)'],
  [8, '"$"#,##0.00_);[Red]\\("$"#,##0.00\\)'],
  [9, '0%'],
  [10, '0.00%'],
  [11, '0.00E+00'],
  [12, '# ?/?'],
  [13, '# ??/??'],
  [14, DAY_FMT],
  [15, 'd-mmm-yy'],
  [16, 'd-mmm'],
  [17, 'mmm-yy'],
  [18, 'h:mm AM/PM'],
  [19, 'h:mm:ss AM/PM'],
  [20, 'h:mm'],
  [21, 'h:mm:ss'],
  [22, `${DAY_FMT} h:mm`],
  [37, '#,##0 ;(#,##0)'],
  [38, '#,##0 ;[Red](#,##0)'],
  [39, '#,##0.00;(#,##0.00)'],
  [40, '#,##0.00;[Red](#,##0.00)'],
  [41, ACCOUNT('', '', '')],
  [42, ACCOUNT('"$"', '', '')],
  [43, ACCOUNT('', '.00', '??')],
  [44, ACCOUNT('"$"', '.00', '??')],
  [45, 'mm:ss'],
  [46, '[h]:mm:ss'],
  [47, 'mmss.0'],
  [48, '##0.0E+0'],
  [49, '@'],
]);
// East Asian dates.
for (const [first, last] of [
  [27, 36],
  [50, 58],
] as const)
  for (let id = first; id <= last; id++) BUILTIN_FMT.set(id, DAY_FMT);
/** From here on, formats that have no id in files. No workbook has so many; it gives these ids of its own when it's saved. */
export const OWN_FMTS = 29_999;
/** Hours beyond a day, too. */
export const HOURS = OWN_FMTS;
BUILTIN_FMT.set(HOURS, '[h]:mm');
/** From here on, money with its sign. */
export const MONEY_FMTS = 30_000;
/** Those that no single character stands for. */
const LONG_SIGNS = ['Rp', 'R$'];
/** Without decimals; the next one is with them. */
export const moneyFmt = (sign: string): number =>
  MONEY_FMTS + 2 * (LONG_SIGNS.includes(sign) ? LONG_SIGNS.indexOf(sign) : sign.charCodeAt(0));

/** From here on, those that copied cells bring from other workbooks, in the order in which they came. */
const COPIED_FMTS = MONEY_FMTS + 2 * 0x1_0000;
const COPIED = new Map<string, number>();
export function copiedFmt(code: string): number {
  const id = keptAt(COPIED, code, () => COPIED_FMTS + COPIED.size);
  BUILTIN_FMT.set(id, code);
  return id;
}
/** Whoever gives them to `copiedFmt` in this order knows them by the same ids. */
export const copiedFmts = (): string[] => [...COPIED.keys()];

/** What an id means that the workbook itself doesn't define. */
export function builtinFmt(id: number): string {
  if (id < MONEY_FMTS || id >= COPIED_FMTS) return BUILTIN_FMT.get(id) ?? 'General';
  const index = Math.floor((id - MONEY_FMTS) / 2);
  const sign = LONG_SIGNS[index] ?? String.fromCharCode(index);
  return /\p{Sc}|Rp/u.test(sign) ? `"${sign}"#,##0${id % 2 ? '.00' : ''}` : 'General';
}

// Behind the ids of amounts, shares and money stands the same format with decimals.
export const GENERAL = 0;
export const AMOUNT = 3;
export const SHARE = 9;
export const DAY = 14;
export const TIME = 20;
export const DAY_TIME = 22;
/** The same as `HOURS`, with seconds. */
export const DURATION = 46;

/** The format of amounts, shares or money without decimals; undefined for any other. */
export function wholeFmt(format: string): number | undefined {
  const [, sign] = /^"([^"]+)"/.exec(format) ?? [];
  const ids = sign ? [moneyFmt(sign)] : [AMOUNT, SHARE];
  return ids.find(id => format === builtinFmt(id) || format === builtinFmt(id + 1));
}
/** Whether a format shows the decimals of amounts, shares or money. `whole` is the same one without them. */
export const hasCents = (format: string, whole = wholeFmt(format)): boolean =>
  !!whole && format === builtinFmt(whole + 1);
