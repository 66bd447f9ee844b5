/**
 * Markdown as markup: blocks here, what stands within a line in `markdown-inline.ts`. Files come from anywhere, so every
 * step looks at each character a fixed number of times, whatever is in the text.
 */
import { type Html, html } from '../../ui/html.ts';
import { mdInline } from './markdown-inline.ts';

const MAX_DEPTH = 5;
/** Of longer ones each part is laid out when it comes into view. */
const MAX_PARAGRAPH = 500;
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
    .split(/(?<!\\)\|/);
  if (cells.length > 1 && !cells.at(-1)) cells.pop();
  return cells.map(cell => cell.replaceAll('\\|', '|').trim());
}

export function mdToHtml(source: string, depth = 0): Html {
  const lines = source.replace(/\r\n?/g, '\n').split('\n', MAX_LINES + 1);
  if (lines.length > MAX_LINES) lines.splice(-1, 1, '', '…');
  const blocks: Html[] = [];
  let at = 0;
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
    if (isBlank(line)) {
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
      blocks.push(drawHeading(heading[1]!.length, heading[2]!));
    } else if (isRule(line)) {
      at++;
      blocks.push(html`<hr>`);
    } else if (isQuote(line)) {
      const quoted = take(isQuote).map(next => next.trimStart().replace(/^>\s?/, ''));
      const content = quoted.join('\n');
      blocks.push(
        html`<blockquote>${depth < MAX_DEPTH ? mdToHtml(content, depth + 1) : content}</blockquote>`,
      );
    } else if (isTable(line, lines[at + 1])) {
      at += 2;
      blocks.push(
        drawTable(
          line,
          take(next => next.includes('|') && !isBlank(next)),
        ),
      );
    } else if (MD_LIST.test(line)) blocks.push(takeList());
    else {
      const first = at++;
      take(next => !isBlank(next) && !startsBlock(next) && at - first < MAX_PARAGRAPH);
      blocks.push(drawParagraph(lines.slice(first, at)));
    }
  }
  return html`${blocks}`;

  /** Flat, and counted from 1; what is indented goes on with the item before it. */
  function takeList(): Html {
    const ordered = isOrdered(MD_LIST.exec(lines[at]!)![1]!);
    const items: string[][] = [];
    for (; at < lines.length; at++) {
      const line = lines[at]!;
      const item = MD_LIST.exec(line);
      if (item && isOrdered(item[1]!) === ordered) items.push([item[2]!]);
      else if (/^\s{2}/.test(line) && !isBlank(line)) items.at(-1)!.push(line.trim());
      else break;
    }
    const content = items.map(item => html`<li>${drawItem(item.join(' '))}</li>`);
    return ordered ? html`<ol>${content}</ol>` : html`<ul>${content}</ul>`;
  }
}

function drawHeading(level: number, text: string): Html {
  let end = text.length;
  while (end && /[\s#]/.test(text[end - 1]!)) end--;
  const content = mdInline(text.slice(0, end));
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

function drawItem(text: string): Html {
  const box = /^\[([ xX])\]\s/.exec(text);
  return box ? html`${box[1] === ' ' ? '[ ] ' : '[x] '}${mdInline(text.slice(4))}` : mdInline(text);
}

const drawTable = (head: string, body: string[]): Html => html`
  <table>
    <thead><tr>${mdCells(head).map(cell => html`<th>${mdInline(cell)}</th>`)}</tr></thead>
    <tbody>${body.map(row => html`<tr>${mdCells(row).map(cell => html`<td>${mdInline(cell)}</td>`)}</tr>`)}</tbody>
  </table>`;

const drawParagraph = (lines: string[]): Html =>
  html`<p>${lines.map((line, i) => {
    if (i === lines.length - 1) return mdInline(line.trim());
    return html`${mdInline(line.trim())}${line.endsWith('  ') && html`<br>`} `;
  })}</p>`;
