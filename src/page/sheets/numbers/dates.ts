/** Dates in the language and the calendar that their code names, as in "[$-42A]d mmmm yyyy". */
import { keptAt } from '../../../shared/maps.ts';
import { dateOf } from './serial.ts';

/** The library knows only English ones. */
const LANGUAGES = new Map([
  [0x1e, 'th'],
  [0x2a, 'vi'],
  [0x16, 'pt'],
  [0x21, 'id'],
]);
const THAI = 7;

/** Of a code in its brackets: the calendar and the language, as four and four digits of base 16. */
const PLACE = /\[\$[^\]-]*-([\da-f]+)\]/i;
const PIECES = /"[^"]*"?|\\.|\[[^\]]*\]|\.(?!0)|m{3,4}(?!m)|d{3,4}|y+/gi;

const writers = new Map<string, Intl.DateTimeFormat>();
const writerOf = (language: string, part: 'month' | 'weekday', length: 'long' | 'short') =>
  keptAt(
    writers,
    `${language} ${part} ${length}`,
    () => new Intl.DateTimeFormat(language, { [part]: length, timeZone: 'UTC' }),
  );

/** The code as the library understands it for this day. */
export function dateCode(code: string, value: number, date1904: boolean): string {
  const place = Number.parseInt(PLACE.exec(code)?.[1] ?? '0', 16);
  const language = LANGUAGES.get(place & 0xff);
  const isThai = ((place >> 16) & 0xff) === THAI;
  const date = dateOf(Math.floor(value), date1904);
  const named = (part: 'month' | 'weekday', length: number) =>
    `"${writerOf(language!, part, length > 3 ? 'long' : 'short').format(date)}"`;
  return code.replace(PIECES, piece => {
    if (piece === '.') return '\\.';
    if (language && PLACE.test(piece)) return '';
    if (language && /^m/i.test(piece)) return named('month', piece.length);
    if (language && /^d/i.test(piece)) return named('weekday', piece.length);
    if (!isThai || !/^y/i.test(piece)) return piece;
    const year = String(date.getUTCFullYear() + 543);
    return `"${piece.length > 2 ? year : year.slice(-2)}"`;
  });
}
