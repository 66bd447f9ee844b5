/** The numbers of list items, counted the way Word does. */
import { keptAt } from '../maps.ts';

/** In front of a level's text: the levels above, which may have letters, are written in plain figures too. */
export const PLAIN_FIGURES = '\ue007';
/** Word counts no further, and a Roman number would have no end. */
const MOST = 32_767;
/** No list of Word's has more, whatever a file says. */
const MOST_LEVELS = 9;

/** As the page's layout library reads them. */
export interface ListLevel {
  level: number;
  start?: string | number;
  restart?: number;
  format?: string;
  /** Such as "%1.%2": the numbers of the levels above and of this one. */
  text?: string;
  paragraphStyle?: string;
}
export interface ListDefinitions {
  numberings: {
    id: string;
    abstractId: string;
    overrides: { level: number; start?: number; numberingLevel?: ListLevel }[];
  }[];
  abstractNumberings: { id: string; levels: ListLevel[]; numberingStyleLink?: string }[];
}

const ROMAN: [number, string][] = [
  [1000, 'm'],
  [900, 'cm'],
  [500, 'd'],
  [400, 'cd'],
  [100, 'c'],
  [90, 'xc'],
  [50, 'l'],
  [40, 'xl'],
  [10, 'x'],
  [9, 'ix'],
  [5, 'v'],
  [4, 'iv'],
  [1, 'i'],
];
function roman(value: number): string {
  let text = '';
  for (const [worth, sign] of ROMAN) for (; value >= worth; value -= worth) text += sign;
  return text;
}
/** a to z, then aa to zz. */
const letters = (value: number, alphabet: string) =>
  alphabet[(value - 1) % alphabet.length]!.repeat(Math.min(10, Math.ceil(value / alphabet.length)));
const digits = (value: number, zero: number) =>
  String(value).replace(/\d/g, digit => String.fromCharCode(zero + Number(digit)));
const HAN = '〇一二三四五六七八九';
/** Up to 99, as lists have them. */
function han(value: number): string {
  const [tens, ones] = [Math.floor(value / 10), value % 10];
  if (tens > 9) return [...String(value)].map(digit => HAN[Number(digit)]).join('');
  return (tens ? `${tens > 1 ? HAN[tens] : ''}十` : '') + (ones ? HAN[ones] : '');
}
const LATIN = 'abcdefghijklmnopqrstuvwxyz';

const FORMATS: Record<string, (value: number) => string> = {
  none: () => '',
  decimalZero: value => String(value).padStart(2, '0'),
  lowerRoman: roman,
  upperRoman: value => roman(value).toUpperCase(),
  lowerLetter: value => letters(value, LATIN),
  upperLetter: value => letters(value, LATIN).toUpperCase(),
  ordinal: value =>
    `${value}${['th', 'st', 'nd', 'rd'][value % 100 > 10 && value % 100 < 14 ? 0 : value % 10] ?? 'th'}`,
  russianLower: value => letters(value, 'абвгдежзиклмнопрстуфхцчшщэюя'),
  russianUpper: value => letters(value, 'АБВГДЕЖЗИКЛМНОПРСТУФХЦЧШЩЭЮЯ'),
  arabicAlpha: value => letters(value, 'أبتثجحخدذرزسشصضطظعغفقكلمنهوي'),
  arabicAbjad: value => letters(value, 'أبجدهوزحطيكلمنسعفصقرشتثخذضظغ'),
  hebrew1: value => letters(value, 'אבגדהוזחטיכלמנסעפצקרשת'),
  hebrew2: value => letters(value, 'אבגדהוזחטיכלמנסעפצקרשת'),
  thaiLetters: value => letters(value, 'กขคงจฉชซฌญฎฏฐฑฒณดตถทธนบปผฝพฟภมยรลวศษสหฬอฮ'),
  thaiNumbers: value => digits(value, 0xe50),
  hindiNumbers: value => digits(value, 0x966),
  decimalFullWidth: value => digits(value, 0xff10),
  decimalEnclosedCircle: value => (value < 21 ? String.fromCharCode(0x245f + value) : String(value)),
};
for (const name of 'chineseCounting chineseCountingThousand japaneseCounting taiwaneseCounting taiwaneseCountingThousand ideographDigital koreanDigital2'.split(
  ' ',
))
  FORMATS[name] = han;

export const formatNumber = (value: number, format = 'decimal'): string =>
  value < 1 || value > MOST ? String(value) : (FORMATS[format]?.(value) ?? String(value));

export class ListCounter {
  private readonly abstracts: Map<string, ListDefinitions['abstractNumberings'][number]>;
  private readonly lists: Map<string, ListDefinitions['numberings'][number]>;
  /** For each definition the number that each level has reached. */
  private readonly reached = new Map<string, (number | undefined)[]>();
  private readonly begun = new Set<string>();
  constructor(
    definitions: ListDefinitions | undefined,
    /** The list that a list style stands for. */
    private readonly listOfStyle: (style: string) => string | undefined,
  ) {
    this.abstracts = new Map(definitions?.abstractNumberings.map(one => [one.id, one]));
    this.lists = new Map(definitions?.numberings.map(one => [one.id, one]));
  }

  private definition(listId: string, depth = 0): ListDefinitions['abstractNumberings'][number] | undefined {
    const found = this.abstracts.get(this.lists.get(listId)?.abstractId ?? '');
    const linked = found?.numberingStyleLink && depth < 5 && this.listOfStyle(found.numberingStyleLink);
    return linked && linked !== listId ? this.definition(linked, depth + 1) : found;
  }
  private levelOf(listId: string, level: number): ListLevel | undefined {
    const override = this.lists.get(listId)?.overrides.find(one => one.level === level)?.numberingLevel;
    return override ?? this.definition(listId)?.levels.find(one => one.level === level);
  }
  /** A style that numbers its paragraphs may leave it to the list which level is meant. */
  levelOfStyle(listId: string, style: string): number {
    return this.definition(listId)?.levels.find(one => one.paragraphStyle === style)?.level ?? 0;
  }

  /** Counts one more item and answers what stands before it; null when there is no such list. */
  next(listId: string, level: number): string | null {
    const definition = this.definition(listId);
    const own = this.levelOf(listId, level);
    if (!definition || !own || level >= MOST_LEVELS) return null;
    const numbers = keptAt(this.reached, definition.id, () => []);
    if (!this.begun.has(`${listId}-${level}`)) {
      this.begun.add(`${listId}-${level}`);
      const start = this.lists.get(listId)?.overrides.find(one => one.level === level)?.start;
      if (start !== undefined && start !== null) numbers[level] = start - 1;
    }
    const startOf = (at: number) => Number(this.levelOf(listId, at)?.start ?? 1);
    for (let above = 0; above < level; above++) numbers[above] ??= startOf(above);
    numbers[level] = (numbers[level] ?? startOf(level) - 1) + 1;
    for (let below = level + 1; below < numbers.length; below++)
      if (this.levelOf(listId, below)?.restart !== 0) numbers[below] = undefined;
    if (own.format === 'bullet') return own.text ?? '';
    const text = own.text ?? '';
    const isPlain = text.startsWith(PLAIN_FIGURES);
    return text.slice(isPlain ? 1 : 0).replace(/%(\d)/g, (_, digit: string) => {
      const at = Number(digit) - 1;
      return formatNumber(numbers[at] ?? startOf(at), isPlain ? undefined : this.levelOf(listId, at)?.format);
    });
  }
}
