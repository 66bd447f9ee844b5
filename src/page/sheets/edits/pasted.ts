import type { CopiedCell } from '../../viewer/grid/copied-cells.ts';
import { isDateFmt, isTimeFmt } from '../numbers/codes.ts';
import { AMOUNT, copiedFmt, wholeFmt } from '../numbers/format-ids.ts';
import { dayOrder } from '../numbers/moments.ts';
import { moneyIn, moneyOf, signIn } from '../numbers/money.ts';
import { type Env, readTyped, typedText } from '../numbers/typed.ts';
import { withFormat } from '../reader/styles.ts';
import { hasRoom, type StyledCell, shownFmt } from './text-format.ts';
import { type CellEdit, parseInput } from './typed.ts';

/** What a copied cell means in another one. Its text is as one would type it there. */
export function pasted(copied: CopiedCell, format: string, env: Env): CellEdit {
  const { text, number, format: own } = copied;
  // Without the look of a day, its number says nothing to anybody.
  const isDay = isDateFmt(own ?? '') || (own === undefined && /\d[/:]\d/.test(text));
  const [money, shown] = [signIn(text.trim()), moneyOf(format, env)];
  const isOther = !!money && !!shown && money !== shown;
  const isText = own === '@' || format === '@' || (isDay && !isDateFmt(format)) || isOther;
  const value = isText ? null : (number ?? readCopied(copied, format, env));
  if (value !== null) return { t: 'n', v: value, raw: typedText(value, format, env) };
  const typed = parseInput(text, { t: 's', format }, env);
  // A text stays one, even if it could be a number or a formula.
  const isSame = typed.t === 'clear' || (typed.t === 's' && typed.v === text);
  return isSame ? typed : { t: 's', v: text, raw: `'${text}` };
}

/** No spreadsheet program keeps longer ones. */
const CODE = /^\P{Cc}{1,255}$/u;
/** Amounts with or without groups and decimals, also as in accounts. */
const PLAIN = /^(?:General|(?:#,##)?0(?:\.0+)?)(?:;|$)/;
const isPlain = (format: string) => PLAIN.test(format.replace(/[_*].|\s/g, ''));
/** Other programs may write signs and days in their own language; 000000 and 0" kg" say the same in each. */
const isCommon = (format: string) => /^[^.,]*[0#?][^.,]*$/.test(format) && !isDateFmt(format);
const isDayFmt = (format: string) => isDateFmt(format) && !isTimeFmt(format);
/**
 * A copied number brings its format along: codes keep their zeros, and đồng become no dollars. Only among days, amounts,
 * shares or money of the same kind, the cell chooses how they look. 2/15 would be no day among ours. `edit` is what its text alone becomes.
 */
export function asCopied(edit: CellEdit, { origin, number, format }: CopiedCell, cell: StyledCell): CellEdit {
  const { source, r, c, env } = cell;
  if (number === undefined || !format || !(origin || isCommon(format)) || !source.fits) return edit;
  const { style = cell.style } = edit;
  const shown = source.format(r, c, style);
  if (shown === '@' || dayOrder(format) === false || !CODE.test(format)) return edit;
  const own = source.format(r, c, cell.style);
  if (isDayFmt(own) && isDayFmt(format) && Number.isInteger(number)) return edit;
  const kind = shownFmt(shown, cell);
  const isAlike = kind && kind === (isPlain(format) ? AMOUNT : wholeFmt(format));
  // A long code has only figures, which a plain cell would show as 3.1E+12.
  if (isAlike && !(format === '0' && own === 'General')) return edit;
  const id = copiedFmt(format);
  // Other money would say something else, but a plain amount is better than none.
  if (kind === AMOUNT && !hasRoom(id, number, { ...cell, style })) return edit;
  return { t: 'n', v: number, raw: typedText(number, format, env), style: withFormat(style, id) };
}

/** Forms number their columns so, and from another program nobody hears whether that is a text. */
const ITEM = /^\(\d\d?(?:\.\d)?\)$/;

/** 9.000 and 2/1 mean what they meant where they come from, whatever the language of the window. */
function readCopied(copied: CopiedCell, format: string, env: Env): number | null {
  const { decimal, isNumber } = copied;
  const text = copied.text.trim();
  if (isDateFmt(format)) {
    const isDayFirst = dayOrder(copied.format ?? '') ?? copied.isDayFirst;
    return readTyped(text, format, { ...env, isDayFirst });
  }
  if (format === 'General' && !isNumber && ITEM.test(text)) return null;
  const looks = isNumber && format === 'General' ? '#,##0' : format;
  // In any list, $1,300 is more than a dollar.
  const hasGroups = decimal && !moneyIn(text) ? !text.includes(decimal) : undefined;
  return readTyped(text, looks, { ...env, decimal, hasGroups });
}
