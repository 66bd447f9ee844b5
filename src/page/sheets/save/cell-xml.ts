import { xmlEsc } from '../../../shared/office/text.ts';
import type { CellEdit } from '../edits/typed.ts';

// biome-ignore lint/suspicious/noControlCharactersInRegex: XML can't hold these characters.
const FORBIDDEN = /[\u0000-\u0008\u000b-\u001f\ufffe\uffff]|\p{Surrogate}/gu;
const codeOf = (sign: string) => `_x${sign.charCodeAt(0).toString(16).toUpperCase().padStart(4, '0')}_`;

/** Spreadsheets have escapes for what XML can't hold, so a text that looks like one is escaped itself. */
const escapedText = (text: string): string =>
  xmlEsc(text.replace(/_(?=x[\da-f]{4}_)/gi, '_x005F_').replace(FORBIDDEN, codeOf));

/** The type of a cell, and its content; elements carry the prefix that the sheet uses. */
export function cellContent(edit: CellEdit, prefix: string): { type: string | null; content: string } {
  const element = (name: string, content: string, attributes = '') =>
    `<${prefix}${name}${attributes}>${content}</${prefix}${name}>`;
  switch (edit.t) {
    case 'n':
      return { type: null, content: element('v', String(edit.v)) };
    case 'b':
      return { type: 'b', content: element('v', edit.v ? '1' : '0') };
    case 's': {
      const text = element('t', escapedText(edit.v), ' xml:space="preserve"');
      return { type: 'inlineStr', content: element('is', text) };
    }
    case 'f':
      return { type: null, content: element('f', xmlEsc(edit.v.replace(FORBIDDEN, ''))) };
    case 'clear':
      return { type: null, content: '' };
  }
}
