/** How months are written, for patterns. */
export const MONTHS =
  'jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sep(?:tember)?|oct(?:ober)?|nov(?:ember)?|dec(?:ember)?';

/** What follows belongs to no time. */
const ENDS = String.raw`(?![\d:.h]|\s?[ap]m)`;
const MONTH_FIRST = new RegExp(String.raw`\b(${MONTHS}) (\d\d?)${ENDS}(?:,? |$)`, 'i');
const DAY_FIRST = new RegExp(
  String.raw`(?<![\d:.])(\d\d?)[- ](${MONTHS})\b(?:[- ](\d\d(?:\d\d)?)${ENDS})?`,
  'i',
);

/** 2 Jan, 2-Jan-27 or January 2, 2027 as 2/1, 2/1/27 or 2/1/2027. */
export const monthInFigures = (text: string): string =>
  text.replace(MONTH_FIRST, '$2 $1 ').replace(DAY_FIRST, (_, day: string, name: string, year?: string) => {
    const start = name.slice(0, 3).toLowerCase();
    const month = MONTHS.split('|').findIndex(one => one.startsWith(start)) + 1;
    return [day, month, ...(year ? [year] : [])].join('/');
  });
