/** Numbers as one types them into a cell whose format tells what they mean: amounts, shares, days and times. */
import { withPlainSign } from '../../../shared/office/notation.ts';
import { inLanguage, type Language } from '../../../shared/office/number-signs.ts';
import type { BookEnv } from '../types.ts';
import { isGrouped, isOwnAmount, isPercent, isTooLong, readAmount } from './amounts.ts';
import { isDateFmt, isTimeFmt } from './codes.ts';
import { formatNumber } from './format.ts';
import { readFraction } from './fractions.ts';
import { momentText, readMoment } from './moments.ts';
import { asKept } from './rounded.ts';

export interface Env extends Pick<BookEnv, 'date1904' | 'locale'>, Pick<Language, 'decimal'> {
  /** Whether days stand before their months, where more than the format tells. */
  isDayFirst?: boolean | undefined;
  /** Whether 12,500 is in thousands, where that's known before its format. */
  hasGroups?: boolean | undefined;
  /** That of days without one, if it isn't the current one. */
  year?: number | undefined;
}

/** 17.15, 17h or 5 pm, with or without a day. */
const SHORT_TIME = /^(.*\d,?\s+)?(\d\d?)(?=\D)(?:\.([0-5]\d)|h)?(\s*[ap]m)?$/i;
/** 120h or 1,5h, but not 17.30h, which may be a time. */
export const HOURS_ALONE = /^(\d+(?:,\d\d?|\.(?:\d|[27]5))?) ?h$/i;

/** Null for a text that isn't such a number. */
export function readTyped(typed: string, format: string, env: Env): number | null {
  const text = withPlainSign(typed).replace(
    /(\.\d{3}|\d)[.,]-(?=\D*$)/, // 150.000,- on receipts
    (_, end) => end + (end[0] === '.' ? ',00' : '.00'),
  );
  if (isTooLong(text)) return null;
  const [, alone] = HOURS_ALONE.exec(text) ?? [];
  if (alone && isTimeFmt(format)) return Number(alone.replace(',', '.')) / 24;
  // Behind a day, and in a column of times, Indonesians and Thais mean 17:15 by 17.15, and nobody days or a share of one.
  const [, day = '', hours, minutes = '00', half = ''] = SHORT_TIME.exec(text) ?? [];
  if (hours && (day ? isDateFmt(format) : isTimeFmt(format)))
    return readMoment(`${day}${hours}:${minutes}${half}`, format, env);
  const amount = isOwnAmount(text, env) ? readAmount(text, 'General', env) : null;
  if (isDateFmt(format)) return amount ?? readMoment(text, format, env);
  if (format === 'General' || !/\d/.test(text)) return amount ?? readFraction(text, format) ?? null;
  return readShown(text, format, env) ?? readAmount(text, format, env);
}

/** As the cell itself would write it, with its leading zeros or its brackets. */
function readShown(text: string, format: string, env: Env): number | undefined {
  const whole = Number(text.replace(/\D/g, ''));
  const [, { length: places } = ''] = /[.,](\d+)\D*$/.exec(text) ?? [];
  // A share has two more than one sees.
  return [0, places, places + 2]
    .map(places => asKept(whole / 10 ** places))
    .flatMap(size => [size, -size])
    .find(value => formatNumber(value, format, env).trim() === text);
}

/** The text that would be read as this number again. */
export function typedText(value: number, format: string, env: Env): string {
  const number = asKept(value);
  if (isDateFmt(format)) return momentText(number, format, env);
  if (isPercent(format)) return `${inLanguage(String(asKept(number * 100)), env)}%`;
  const text = inLanguage(String(number), env);
  return format !== '@' && isGrouped(text, format, env) ? `${text}0` : text;
}
