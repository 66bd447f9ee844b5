/** Style text from a document: nothing in it may reach the outside, and fonts that are missing get one like them. */

/** Bullets of the fonts Symbol and Wingdings, which other fonts don't have at these places. */
const BULLETS: Record<string, string> = {
  '\uf0b7': '•',
  '\uf0a7': '▪',
  '\uf0d8': '➢',
  '\uf0fc': '✓',
  '\uf076': '❖',
  '\uf0a8': '◻',
  '\uf0e0': '→',
  '\uf0b2': '○',
  '\uf06c': '●',
  '\uf06e': '■',
  '\uf071': '❑',
  '\uf0a1': '○',
};

/** Fonts of the same widths. */
const ALIAS: Record<string, string> = {
  calibri: 'Carlito',
  cambria: 'Caladea',
  arial: 'Liberation Sans',
  helvetica: 'Liberation Sans',
  'times new roman': 'Liberation Serif',
  'courier new': 'Liberation Mono',
  'segoe ui': 'Open Sans',
  tahoma: 'DejaVu Sans',
  verdana: 'DejaVu Sans',
};
const SYMBOLS = /^\s*["']?(symbol|wingdings(?: \d)?|webdings)["']?\s*(,|$)/i;
const SERIF =
  /^(times|cambria|georgia|garamond|book antiqua|palatino|century|constantia|minion|baskerville|bookman|didot|sylfaen|mingliu|simsun|ms mincho)/i;
const MONO = /courier|consolas|lucida console|monaco|mono|menlo|andale/i;
const GENERIC = /^(serif|sans-serif|monospace|cursive|fantasy|system-ui)$/i;

/** The fonts of a declaration, with others behind them for computers that lack the first. */
export function fontStack(list: string): string {
  if (SYMBOLS.test(list)) return '"Segoe UI Symbol", "Noto Sans Symbols", sans-serif';
  const names = list
    .split(',')
    .map(name => name.trim())
    .filter(Boolean);
  if (!names.length) return list;
  const plain = (name: string) => name.replace(/["']/g, '');
  const first = plain(names[0]!);
  const alias = ALIAS[first.toLowerCase()];
  if (alias && !names.some(name => plain(name).toLowerCase() === alias.toLowerCase()))
    names.push(`"${alias}"`);
  if (!names.some(name => GENERIC.test(name)))
    names.push(MONO.test(first) ? 'monospace' : SERIF.test(first) ? 'serif' : 'sans-serif');
  return names.join(', ');
}

const DATA_IMG = /^data:image\/(?:png|jpe?g|gif|bmp|webp);base64,[a-z\d+/=\s]*$/i;
/** Pictures come along inside the document; any other address would be asked for. */
export const isDataImage = (address: string) => DATA_IMG.test(address);

/** Letters may be written as escapes, which would hide words from the rules below. */
const unescapeLetters = (css: string) =>
  css
    .replace(/\\0{0,4}([2-7][\da-f])(?![\da-f])\s?/gi, (_, hex: string) => {
      const sign = String.fromCharCode(Number.parseInt(hex, 16));
      return /["'\\]/.test(sign) ? ' ' : sign;
    })
    .replace(/\\([g-z(@-])/gi, '$1');

export const cleanCss = (css: string | null | undefined): string =>
  unescapeLetters((css ?? '').replace(/\/\*[\s\S]*?(\*\/|$)/g, ''))
    .replace(/[<>]/g, ' ')
    .replace(/[\uf000-\uf0ff]/g, sign => BULLETS[sign] ?? '•')
    .replace(/@(import|charset|namespace|font-face|-moz-document)[^;{}]*(\{[^{}]*\})?;?/gi, '')
    .replace(/expression|behaviou?r|-moz-binding|javascript:|vbscript:/gi, 'x-blocked')
    .replace(/url\(\s*(?:"([^"]*)"|'([^']*)'|([^)]*))\s*\)?/gi, (_, ...groups: (string | undefined)[]) => {
      const address = (groups[0] ?? groups[1] ?? groups[2] ?? '').trim();
      return isDataImage(address) || /^#[\w-]+$/.test(address) ? `url("${address}")` : 'none';
    })
    .replace(/image-set\([^)]*\)?/gi, 'none')
    .replace(
      /(font-family|--[\w-]{1,60}-font)\s*:([^;}]*)/gi,
      (_, name: string, list: string) => `${name}:${fontStack(list)}`,
    );
