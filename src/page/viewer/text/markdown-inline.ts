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
const SIGNS = /[`[*_~\0]/;

/** One line of text; code spans first, and nothing within them is formatted. */
export function mdInline(line: string): Html {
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
    .map(({ code, text }) => (code ? keep(html`<code>${text}</code>`) : text))
    .join('');
  return expand(format(withoutCode, RULES));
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

const RULES: Rule[] = [
  linked('![', 0, content => html`<span class="fv-md-img">[${content}]</span>`),
  linked('[', 1, (content, address) => html`<span class="fv-md-link" title="${address}">${content}</span>`),
  doubled('**', strong),
  doubled('__', strong),
  single('*', true),
  single('_', false),
  doubled('~~', content => html`<del>${content}</del>`),
];
