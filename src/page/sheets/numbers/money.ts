/** Money beside an amount, as people write it and as formats do. */
import { formatNumber } from './format.ts';

export interface Money {
  /** As cells show it. */
  sign: string;
  /** The language of the country that pays with it. */
  home?: string;
  /** Has no cents. */
  isWhole?: boolean;
  words: RegExp;
}
/** In front, behind, or both, as in "$500 USD". */
const beside = (words: string) =>
  new RegExp(`(?<=^[-−+(]?\\s?)(?:${words})(?!\\p{L})\\s*|\\s*(?<!\\p{L})(?:${words})(?=\\)?$)`, 'giu');
const KNOWN: Money[] = [
  { sign: '₫', home: 'vi', isWhole: true, words: beside('đồng|vn[dđð]|đ|₫') },
  { sign: 'Rp', home: 'id', isWhole: true, words: beside('rp\\.?|idr|rupiah') },
  { sign: 'R$', home: 'pt', words: beside('r\\$|brl|reais') },
  { sign: '฿', home: 'th', words: beside('บาท|thb|baht|฿') },
  {
    sign: '$',
    words: beside('usd ?\\$?|us? ?\\$s?|\\$|(?:us )?dollars?|d[oó]lar(?:es)?|đô la(?: mỹ)?|ดอลลาร์'),
  },
  { sign: '€', words: beside('€|eur|euros?') },
];
const OTHER = beside('\\p{Sc}');

export function moneyIn(text: string): Money | undefined {
  if (!/[\p{L}\p{Sc}]/u.test(text)) return;
  const [other] = text.match(OTHER) ?? [];
  return (
    KNOWN.find(({ words }) => text.search(words) >= 0) ??
    (other ? { sign: other.trim(), words: OTHER } : undefined)
  );
}

/** CHF and HK$ aren't read, but formats have them. */
const UNREAD = /(?<!\p{L})(?:[A-Z]{3}(?!\p{L})|\p{L}*\p{Sc})/u;
export const signIn = (text: string): string | undefined => moneyIn(text)?.sign ?? UNREAD.exec(text)?.[0];

/** The money that a format shows; undefined for plain numbers. */
export function moneyOf(format: string, env: { date1904: boolean }): string | undefined {
  if (format === 'General' || !/[\p{L}\p{Sc}]/u.test(format)) return;
  return signIn(formatNumber(1, format, env).trim());
}
/** Whether it's that of another country than the window's. */
export function isOtherMoney(format: string, env: { date1904: boolean; locale: string }): boolean {
  const money = moneyOf(format, env);
  return !!money && KNOWN.find(({ sign }) => sign === money)?.home !== env.locale;
}
/** Whether a text such as "Price (EUR)" names it. */
export const namesOtherMoney = (text: string, locale: string): boolean =>
  text.split(/[\s()/:,]+/).some(word => {
    const money = moneyIn(word);
    return !!money && money.home !== locale;
  });
