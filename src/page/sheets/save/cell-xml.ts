import { xmlEsc } from '../../../shared/office/text.ts';
import type { CellEdit } from '../edits/typed.ts';
import type { Scalar } from '../formula/values.ts';
import { type FontRecord, NO_RESULT_YET } from '../types.ts';

/** What is written into a cell: a typed value or formula, or only what its own formula gives now. */
export type CellChange = (CellEdit & { result?: Scalar }) | { t: 'result'; result: Scalar; style?: number };
/** Whether a cell is made for it where there is none. */
export const isContent = (change: CellChange): boolean =>
  change.t === 'clear' ? !!change.style : change.t !== 'result';

// biome-ignore lint/suspicious/noControlCharactersInRegex: XML can't hold these characters.
const FORBIDDEN = /[\u0000-\u0008\u000b-\u001f\ufffe\uffff]|\p{Surrogate}/gu;
const codeOf = (sign: string) => `_x${sign.charCodeAt(0).toString(16).toUpperCase().padStart(4, '0')}_`;

/** Spreadsheets have escapes for what XML can't hold, so a text that looks like one is escaped itself. */
const escapedText = (text: string): string =>
  xmlEsc(text.replace(/_(?=x[\da-f]{4}_)/gi, '_x005F_').replace(FORBIDDEN, codeOf));

/** No value where the next program has to calculate it. */
function resultOf(result: Scalar | undefined): { type: string | null; value: string | null } {
  if (typeof result === 'number') return { type: null, value: String(result) };
  if (typeof result === 'boolean') return { type: 'b', value: result ? '1' : '0' };
  if (typeof result === 'string') return { type: 'str', value: escapedText(result) };
  if (!result || result.text === NO_RESULT_YET) return { type: null, value: null };
  return { type: 'e', value: result.text };
}

function lookOf({ name, sz, color, u, ...flags }: FontRecord, prefix: string): string {
  const given = (['b', 'i', 'strike'] as const).filter(flag => flags[flag]).map(flag => `${flag}`);
  if (u && /^\w+$/.test(u)) given.push(`u val="${u}"`); // it comes from the file as it stands there
  if (color) given.push(`color rgb="FF${color.slice(1)}"`);
  return [...given, `sz val="${sz}"`, `rFont val="${name}"`]
    .map(property => `<${prefix}${property}/>`)
    .join('');
}

/** The type of a cell, and its content; elements carry the prefix that the sheet uses. */
export function cellContent(edit: CellChange, prefix: string): { type: string | null; content: string } {
  const element = (name: string, content: string, attributes = '') =>
    `<${prefix}${name}${attributes}>${content}</${prefix}${name}>`;
  const preserve = ' xml:space="preserve"';
  const withResult = (result: Scalar | undefined, formula = '') => {
    const { type, value } = resultOf(result);
    const kept = value && /^\s|\s$/.test(value) ? preserve : '';
    return { type, content: formula + (value === null ? '' : element('v', value, kept)) };
  };
  switch (edit.t) {
    case 'n':
      return { type: null, content: element('v', String(edit.v)) };
    case 'b':
      return { type: 'b', content: element('v', edit.v ? '1' : '0') };
    case 's': {
      const text = element('t', escapedText(edit.v), preserve);
      const look = edit.font && element('rPr', lookOf(edit.font, prefix));
      return { type: 'inlineStr', content: element('is', look ? element('r', look + text) : text) };
    }
    case 'f':
      return withResult(edit.result, element('f', xmlEsc(edit.v.replace(FORBIDDEN, ''))));
    case 'result':
      return withResult(edit.result);
    case 'clear':
      return { type: null, content: '' };
  }
}
