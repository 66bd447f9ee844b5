/** Text on its way into the XML of an Office document. */

// biome-ignore lint/suspicious/noControlCharactersInRegex: XML can't hold these characters.
const FORBIDDEN = /[\u0000-\u0008\u000e-\u001f\ufffe\uffff]/g;
const HALF_CHARACTER = /\p{Surrogate}/gu;

/** Leaves what XML can hold. Line feeds are the only line breaks: Word's own ones and page breaks become them too. */
export const cleanDocText = (text: string): string =>
  text
    .replace(/\r\n?|[\v\f]/g, '\n')
    .replace(FORBIDDEN, '')
    .replace(HALF_CHARACTER, '');

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;' };
/** For the content of an element. An attribute needs its quotes replaced as well. */
export const xmlEsc = (text: string): string => text.replace(/[&<>]/g, character => ENTITIES[character]!);
