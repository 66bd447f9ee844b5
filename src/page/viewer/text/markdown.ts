/**
 * Markdown as markup: blocks here, what stands within a line in `markdown-inline.ts`. Files come from anywhere, so every
 * step looks at each character a fixed number of times, whatever is in the text.
 */
import { runsOf } from '../../../shared/runs.ts';
import { type Html, html } from '../../ui/html.ts';
import { mdInline, type References, referenceIn } from './markdown-inline.ts';

const MAX_DEPTH = 5;
/** Lines or items; of longer ones each part is laid out when it comes into view. */
const MAX_BLOCK = 500;
const MAX_CELLS = 1500;
/** In a row; with many more the browser would take minutes. */
const MAX_COLUMNS = 500;
/** What a file says about itself in front of its text. */
const MAX_HEAD = 100;
/** What comes after so many lines is left to the plain text. */
const MAX_LINES = 100_000;

const MD_LIST = /^\s*([-*+]|\d{1,9}[.)])\s+(.*)$/;
const MD_FENCE = /^\s*(```|~~~)/;
const MD_HEADING = /^\s*(#{1,6})\s+(.*)$/;

const isBlank = (line: string) => !line.trim();
function isRule(line: string): boolean {
  if (!/^\s*[-*_]/.test(line)) return false;
  const signs = line.replace(/\s/g, '');
  return signs.length > 2 && signs === signs[0]!.repeat(signs.length);
}
const isQuote = (line: string) => line.trimStart().startsWith('>');
const isSeparator = (line = '') => mdCells(line).every(cell => /^:?-+:?$/.test(cell));
const isTable = (line: string, next: string | undefined) => line.includes('|') && isSeparator(next);
const isOrdered = (marker: string) => /\d/.test(marker);

/** The cells of a table's row; a bar behind a backslash is only a sign. */
function mdCells(line: string): string[] {
  const cells = line
    .trim()
    .replace(/^\|/, '')
    .split(/(?<!\\)\|/, MAX_COLUMNS);
  if (cells.length > 1 && !cells.at(-1)) cells.pop();
  return cells.map(cell => cell.replaceAll('\\|', '|').trim());
}

export function mdToHtml(source: string, depth = 0, references: References = new Map()): Html {
  const lines = source.replace(/\r\n?/g, '\n').split('\n', MAX_LINES + 1);
  if (lines.length > MAX_LINES) lines.splice(-1, 1, '', '…');
  const blocks: Html[] = [];
  let at = 0;
  if (!depth) {
    const head = headOf(lines);
    if (head) blocks.push(html`<pre><code>${head.join('\n')}</code></pre>`);
    at = head ? head.length + 2 : 0;
    for (const line of lines) {
      const found = referenceIn(line);
      if (found) references.set(...found);
    }
  }
  const inline = (text: string) => mdInline(text, references);
  /** Takes lines as long as they belong to the block. */
  const take = (belongs: (line: string) => boolean) => {
    const start = at;
    while (at < lines.length && belongs(lines[at]!)) at++;
    return lines.slice(start, at);
  };
  const startsBlock = (line: string) =>
    MD_HEADING.test(line) ||
    MD_FENCE.test(line) ||
    isQuote(line) ||
    MD_LIST.test(line) ||
    isRule(line) ||
    isTable(line, lines[at + 1]);

  while (at < lines.length) {
    const line = lines[at]!;
    if (isBlank(line) || referenceIn(line)) {
      at++;
      continue;
    }
    const fence = MD_FENCE.exec(line)?.[1];
    const heading = MD_HEADING.exec(line);
    if (fence) {
      at++;
      const code = take(next => !next.trim().startsWith(fence));
      at++;
      blocks.push(html`<pre><code>${code.join('\n')}</code></pre>`);
    } else if (heading) {
      at++;
      blocks.push(drawHeading(heading[1]!.length, heading[2]!, inline));
    } else if (isRule(line)) {
      at++;
      blocks.push(html`<hr>`);
    } else if (isQuote(line)) {
      const quoted = take(isQuote).map(next => next.trimStart().replace(/^>\s?/, ''));
      const content = quoted.join('\n');
      blocks.push(
        html`<blockquote>${depth < MAX_DEPTH ? mdToHtml(content, depth + 1, references) : content}</blockquote>`,
      );
    } else if (isTable(line, lines[at + 1])) {
      at += 2;
      const rows = take(next => next.includes('|') && !isBlank(next));
      blocks.push(...drawTable(line, rows, inline));
    } else if (MD_LIST.test(line)) blocks.push(...takeList());
    else {
      const first = at++;
      take(next => !isBlank(next) && !startsBlock(next) && at - first < MAX_BLOCK);
      blocks.push(drawParagraph(lines.slice(first, at), inline));
    }
  }
  return html`${blocks}`;

  /** Flat, and counted from its own first number; what is indented goes on with the item before it. */
  function takeList(): Html[] {
    const marker = MD_LIST.exec(lines[at]!)![1]!;
    const ordered = isOrdered(marker);
    const items: string[][] = [];
    for (; at < lines.length; at++) {
      const line = lines[at]!;
      const item = MD_LIST.exec(line);
      if (item && isOrdered(item[1]!) === ordered) items.push([item[2]!]);
      else if (/^\s{2}/.test(line) && !isBlank(line)) items.at(-1)!.push(line.trim());
      else break;
    }
    return [...runsOf(items, MAX_BLOCK)].map((part, i) => {
      const content = part.map(item => html`<li>${drawItem(item.join(' '), inline)}</li>`);
      const start = Number.parseInt(marker, 10) + i * MAX_BLOCK;
      const room = roomFor(part.length, LINE_PX);
      if (!ordered) return html`<ul${room}>${content}</ul>`;
      return html`<ol${start !== 1 && html` start="${start}"`}${room}>${content}</ol>`;
    });
  }
}

type Inline = (text: string) => Html;

/** Title, author and the like, between two rules at the very beginning. */
function headOf(lines: readonly string[]): string[] | null {
  if (lines[0]?.trimEnd() !== '---' || !/^\w[\w-]*:/.test(lines[1] ?? '')) return null;
  const end = lines.slice(1, MAX_HEAD).findIndex(line => /^(---|\.\.\.)\s*$/.test(line));
  return end < 0 ? null : lines.slice(1, end + 1);
}

/** Of a part that isn't seen yet; with too small a guess many would come into view together. */
const roomFor = (lines: number, pixels: number) =>
  lines > FEW_LINES && html` style="contain-intrinsic-height:auto ${lines * pixels}px"`;
const FEW_LINES = 20;
const [LINE_PX, ROW_PX] = [22, 31];

function drawHeading(level: number, text: string, inline: Inline): Html {
  let end = text.length;
  while (end && /[\s#]/.test(text[end - 1]!)) end--;
  const content = inline(text.slice(0, end));
  const levels = [
    html`<h1>${content}</h1>`,
    html`<h2>${content}</h2>`,
    html`<h3>${content}</h3>`,
    html`<h4>${content}</h4>`,
    html`<h5>${content}</h5>`,
    html`<h6>${content}</h6>`,
  ];
  return levels[level - 1]!;
}

function drawItem(text: string, inline: Inline): Html {
  const box = /^\[([ xX])\]\s/.exec(text);
  return box ? html`${box[1] === ' ' ? '[ ] ' : '[x] '}${inline(text.slice(4))}` : inline(text);
}

function drawTable(head: string, body: string[], inline: Inline): Html[] {
  const titles = mdCells(head);
  const [first = [], ...others] = runsOf(body, Math.ceil(MAX_CELLS / titles.length));
  const rows = (lines: string[]) =>
    html`<tbody>${lines.map(row => html`<tr>${mdCells(row).map(cell => html`<td>${inline(cell)}</td>`)}</tr>`)}</tbody>`;
  return [
    html`
  <table${roomFor(first.length, ROW_PX)}>
    <thead><tr>${titles.map(cell => html`<th>${inline(cell)}</th>`)}</tr></thead>
    ${rows(first)}
  </table>`,
    ...others.map(part => html`<table${roomFor(part.length, ROW_PX)}>${rows(part)}</table>`),
  ];
}

const drawParagraph = (lines: string[], inline: Inline): Html =>
  html`<p>${lines.map((line, i) => {
    if (i === lines.length - 1) return inline(line.trim());
    return html`${inline(line.trim())}${line.endsWith('  ') && html`<br>`} `;
  })}</p>`;
