/** Days with the names of their months, in English and in the language of the window. */
import { keptAt } from './maps.ts';

/** By their names, long and short. */
function monthsIn(language: string): Map<string, number> {
  const months = new Map<string, number>();
  for (const month of ['long', 'short'] as const) {
    const writer = new Intl.DateTimeFormat(language, { day: 'numeric', month });
    for (let i = 0; i < 12; i++) {
      const name = writer.formatToParts(new Date(2023, i, 1)).find(({ type }) => type === 'month')!.value;
      months.set(name.toLowerCase(), i + 1);
    }
  }
  return months;
}
/** Some leave out the points of short ones, and others write "tháng 05". */
const patternOf = (months: Map<string, number>) =>
  [...months.keys()].join('|').replaceAll('.', '\\.?').replaceAll(' ', ' 0?');
const plain = (name: string) => name.toLowerCase().replace(/\.| 0?/g, '');

const ENGLISH = monthsIn('en');
/** How months are written in English, for patterns. */
export const MONTHS = patternOf(ENGLISH);

/** What follows belongs to no time. */
const ENDS = String.raw`(?![\d:.h]|\s?[ap]m)`;
/** In 5 May 27 the year stands behind the month. */
const MONTH_FIRST = new RegExp(
  String.raw`(?<!(?<![\d:.h])\d\d?[-/ ])\b(${MONTHS}) (\d\d?)${ENDS}(?:,? |$)`,
  'i',
);

const readers = new Map<string, { pattern: RegExp; numbers: Map<string, number> }>();
function readerIn(language: string) {
  const months = new Map([...ENGLISH, ...monthsIn(language)]);
  const pattern = new RegExp(
    String.raw`(?<![\d:.])(\d\d?)(?:[-/ ]| de )(${patternOf(months)})(?![\p{L}\p{M}\d])(?:(?:[-/]|,? (?:de |năm |พ\.ศ\. )?)(\d\d(?:\d\d)?)${ENDS})?`,
    'iu',
  );
  return { pattern, numbers: new Map([...months].map(([name, number]) => [plain(name), number])) };
}

/** 2 Jan, 2-Jan-27 or January 2, 2027 as 2/1, 2/1/27 or 2/1/2027, and so 2 de janeiro de 2027 in a Portuguese window. */
export function monthInFigures(text: string, language: string): string {
  const { pattern, numbers } = keptAt(readers, language, () => readerIn(language));
  return text
    .normalize()
    .replace(MONTH_FIRST, '$2 $1 ')
    .replace(pattern, (_, day: string, name: string, year?: string) =>
      [day, numbers.get(plain(name)), ...(year ? [year] : [])].join('/'),
    );
}
