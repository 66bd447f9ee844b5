/** Markup that is safe to show. Only `html` makes it, and only it may enter the page. */
export class Html {
  constructor(readonly text: string) {}
  toString() {
    return this.text;
  }
}

type Part = Html | string | number | boolean | null | undefined | readonly Part[] | unknown;

const ENTITIES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};

/** Text for element content and quoted attributes alike. Where a peer sent an object instead, nothing is shown. */
export const esc = (value: unknown): string =>
  (typeof value === 'object' ? '' : String(value ?? '')).replace(/[&<>"']/g, sign => ENTITIES[sign]!);

function markup(part: Part): string {
  if (part instanceof Html) return part.text;
  if (Array.isArray(part)) return part.map(markup).join('');
  return part === null || part === undefined || typeof part === 'boolean' ? '' : esc(part);
}

/** Escapes every value that isn't markup itself; lists are joined; null, undefined and booleans draw nothing. */
export const html = (texts: TemplateStringsArray, ...parts: Part[]): Html =>
  new Html(texts.reduce((all, text, i) => all + markup(parts[i - 1]) + text));

/** Only web addresses become links. */
export const safeUrl = (url: unknown): string => (/^https?:\/\//i.test(String(url)) ? String(url) : '');
