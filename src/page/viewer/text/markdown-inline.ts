import { type Html, html } from '../../ui/html.ts';

/** What a rule found: the text within goes through the later rules, and is then wrapped. */
interface Found {
  end: number;
  inner: string;
  wrap: (content: Html) => Html;
}
type Rule = (text: string) => (at: number) => Found | null;

/** Stands around the number of a finished piece of markup, where the later rules take it for a single sign. */
const MARK = '\0';

/** Nobody writes so long a line of formatted text. */
const MAX_LINE = 100_000;
/** Without one of these there's nothing to format. */
const SIGNS = /[`[*_~<&\0]/;

const MAX_REFERENCE = 2000;
const MAX_NAME = 300;

/** Addresses that stand apart from the texts that lead there, by their names in lower case. */
export type References = Map<string, string>;
const REFERENCE = /^ {0,3}\[([^\]^][^\]]{0,200})\]:\s*(\S+)(?:\s+(?:"[^"]*"|'[^']*'|\([^)]*\)))?\s*$/;

/** The name and the address that a line gives to the rest of the document. */
export function referenceIn(line: string): [name: string, address: string] | null {
  const [, name, address] = (line.length < MAX_REFERENCE && REFERENCE.exec(line)) || [];
  return name && address ? [name.toLowerCase(), address.replace(/^<|>$/g, '')] : null;
}

/** Markup that other programs draw; here only the text in it is seen. All else stays text, as "a<b và c>d" does. */
const TAG =
  /<!--[^<>]*-->|<\/?(?:a|abbr|b|big|blockquote|br|center|code|dd|del|details|div|dl|dt|em|font|h[1-6]|hr|i|img|ins|kbd|li|mark|ol|p|picture|pre|q|s|samp|small|source|span|strong|sub|summary|sup|table|tbody|td|tfoot|th|thead|tr|tt|u|ul|var)(?:\s+(?:[\w:-]+\s*=\s*(?:"[^"<>]*"|'[^'<>]*'|[^\s"'<>]+)|open|hidden|reversed|nowrap))*\s*\/?>/gi;
const ENTITY = /&(?:#(\d{1,7})|#x([\da-f]{1,6})|([a-z]{2,8}));/gi;
/** Each name with its sign behind it. */
const ENTITIES = new Map(
  [
    'amp& lt< gt> quot" apos\' nbsp\u00a0 ensp\u2002 emsp\u2003 copy© reg® trade™ hellip… mdash— ndash– bull• middot·',
    'lsquo‘ rsquo’ ldquo“ rdquo” laquo« raquo» sect§ deg° times× divide÷ plusmn± larr← rarr→ uarr↑ darr↓ euro€',
  ].flatMap(line => line.split(' ').map(entity => [entity.slice(0, -1), entity.slice(-1)] as const)),
);
function signOf(entity: string, decimal?: string, hex?: string, name?: string): string {
  if (name) return ENTITIES.get(name) ?? entity;
  const code = Number.parseInt(decimal ?? hex!, decimal ? 10 : 16);
  return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : entity;
}

/** One line of text; code spans first, and nothing within them is formatted. */
export function mdInline(line: string, references: References = new Map()): Html {
  if (line.length > MAX_LINE || !SIGNS.test(line)) return html`${line}`;
  const made: Html[] = [];
  const keep = (piece: Html) => `${MARK}${made.push(piece) - 1}${MARK}`;
  const expand = (text: string): Html =>
    html`${text.split(MARK).map((part, i) => (i % 2 ? made[Number(part)] : part))}`;

  function format(text: string, rules: Rule[]): string {
    const [rule, ...later] = rules;
    if (!rule) return text;
    const find = rule(text);
    let result = '';
    let done = 0;
    for (let at = 0; at < text.length; at++) {
      const found = find(at);
      if (!found) continue;
      result += text.slice(done, at) + keep(found.wrap(expand(format(found.inner, later))));
      done = found.end;
      at = done - 1;
    }
    return format(result + text.slice(done), later);
  }

  const withoutCode = splitCode(line.replaceAll(MARK, '\ufffd'))
    .map(({ code, text }) => {
      if (code) return keep(html`<code>${text}</code>`);
      return text
        .replace(TAG, tag => {
          const picture = /^<img\s/i.test(tag) && /\salt=(?:"([^"]+)"|'([^']+)')/i.exec(tag);
          if (picture) return keep(pictureOf(html`${picture[1] ?? picture[2]}`));
          return /^<br\b/i.test(tag) ? keep(html`<br>`) : '';
        })
        .replace(ENTITY, (entity, decimal, hex, name) => keep(html`${signOf(entity, decimal, hex, name)}`));
    })
    .join('');
  return expand(format(withoutCode, references.size ? rulesWith(references) : RULES));
}

/** Code stands between two equally long runs of backticks; a run without its partner is only text. */
function splitCode(line: string): { code: boolean; text: string }[] {
  const runs = [...line.matchAll(/`+/g)];
  const partners: (RegExpExecArray | undefined)[] = [];
  const nextOfLength = new Map<number, RegExpExecArray>();
  for (let i = runs.length - 1; i >= 0; i--) {
    partners[i] = nextOfLength.get(runs[i]![0].length);
    nextOfLength.set(runs[i]![0].length, runs[i]!);
  }
  const parts: { code: boolean; text: string }[] = [];
  let done = 0;
  runs.forEach((run, i) => {
    const partner = partners[i];
    if (run.index < done || !partner) return;
    parts.push({ code: false, text: line.slice(done, run.index) });
    parts.push({ code: true, text: line.slice(run.index + run[0].length, partner.index) });
    done = partner.index + partner[0].length;
  });
  return [...parts, { code: false, text: line.slice(done) }];
}

/** Answers the next place of a pattern, for places that only go up: so the text is searched once in all. */
function finder(text: string, pattern: RegExp): (from: number) => number {
  let found = -1;
  return from => {
    if (found < from) {
      pattern.lastIndex = from;
      found = pattern.exec(text)?.index ?? Infinity;
    }
    return found;
  };
}

/** "[text][name]", or the name alone; what nobody has given an address is only text. */
const referenced =
  (references: References, opening: string, wrap: (content: Html, address: string) => Html): Rule =>
  text => {
    const nextClose = finder(text, /\]/g);
    const nextEnd = finder(text, /\]/g);
    return at => {
      if (!text.startsWith(opening, at)) return null;
      const start = at + opening.length;
      const close = nextClose(start);
      if (close === Infinity) return null;
      const end = text[close + 1] === '[' ? nextEnd(close + 2) : close;
      const [from, to] = end > close + 2 ? [close + 2, end] : [start, close];
      const address = to - from < MAX_NAME && references.get(text.slice(from, to).toLowerCase());
      const inner = text.slice(start, close);
      return address ? { end: end + 1, inner, wrap: content => wrap(content, address) } : null;
    };
  };

const TITLE_END = /\s*(?:"[^"]*")?\s*\)/y;

/** "[text](address)", with an optional title that isn't shown; nothing of it can be followed or loaded. */
const linked =
  (opening: string, fewest: number, wrap: (content: Html, address: string) => Html): Rule =>
  text => {
    const nextClose = finder(text, /\]/g);
    const nextEnd = finder(text, /[)\s\0]/g);
    return at => {
      if (!text.startsWith(opening, at)) return null;
      const start = at + opening.length;
      const close = nextClose(start);
      if (close - start < fewest || text[close + 1] !== '(') return null;
      const end = nextEnd(close + 2);
      if (end === close + 2 || end === Infinity) return null;
      TITLE_END.lastIndex = end;
      if (!TITLE_END.test(text)) return null;
      const address = text.slice(close + 2, end);
      return {
        end: TITLE_END.lastIndex,
        inner: text.slice(start, close),
        wrap: content => wrap(content, address),
      };
    };
  };

/** A pair of doubled signs around text that neither begins nor ends with a blank. */
const doubled =
  (sign: string, wrap: (content: Html) => Html): Rule =>
  text => {
    const escaped = sign.replace(/./g, '\\$&');
    const nextClose = finder(text, new RegExp(`(?<=\\S)${escaped}`, 'g'));
    return at => {
      if (!text.startsWith(sign, at) || !/\S/.test(text[at + 2] ?? ' ')) return null;
      let close = nextClose(at + 3);
      if (close === Infinity) return null;
      while (text[close + 2] === sign[0]) close++; // "***both***"
      return { end: close + 2, inner: text.slice(at + 2, close), wrap };
    };
  };

const WORD = /[\p{L}\p{M}\p{N}_]/u;

/** A single sign on both sides, with none between; within a word it means nothing. */
const single =
  (sign: string, mayEndInWord: boolean): Rule =>
  text =>
  at => {
    if (text[at] !== sign || text[at - 1] === sign || WORD.test(text[at - 1] ?? ' ')) return null;
    const close = text.indexOf(sign, at + 1);
    if (close < 0 || text[close + 1] === sign) return null;
    if (!mayEndInWord && WORD.test(text[close + 1] ?? ' ')) return null;
    const inner = text.slice(at + 1, close);
    return inner && inner === inner.trim()
      ? { end: close + 1, inner, wrap: content => html`<em>${content}</em>` }
      : null;
  };

const strong = (content: Html) => html`<strong>${content}</strong>`;

const pictureOf = (content: Html) => html`<span class="fv-md-img">[${content}]</span>`;
const linkTo = (content: Html, address: string) =>
  html`<span class="fv-md-link" title="${address}">${content}</span>`;

const PICTURES = linked('![', 0, pictureOf);
const LINKS = linked('[', 1, linkTo);
const LOOKS: Rule[] = [
  doubled('**', strong),
  doubled('__', strong),
  single('*', true),
  single('_', false),
  doubled('~~', content => html`<del>${content}</del>`),
];
const RULES = [PICTURES, LINKS, ...LOOKS];
const rulesWith = (references: References): Rule[] => [
  PICTURES,
  referenced(references, '![', pictureOf),
  LINKS,
  referenced(references, '[', linkTo),
  ...LOOKS,
];
