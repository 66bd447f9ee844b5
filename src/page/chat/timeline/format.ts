/** Message text as markup: code, quotes, bold, links, mentions and issue keys. */
import { cut } from '../../../shared/cut.ts';
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import { LINK, withoutEnd } from '../../../shared/messages/links.ts';
import type { Sought } from '../../../shared/messages/search.ts';
import { nameApart } from '../../people.ts';
import { type ChatRecord, findChat } from '../../state.ts';
import { type Html, html, safeUrl } from '../../ui/html.ts';
import { iconButton } from '../../ui/icons.ts';
import { inAllLanguages, t } from '../../ui/texts.ts';
import { calledByPart, typedTag } from '../composer/mentions.ts';
import { issueKeyAt, knownIssue } from './issue-keys.ts';

/** What can be mentioned in a chat, as it stands in the text. */
interface Mention {
  tag: string;
  everyone: boolean;
}

/** In a message that has called somebody, all may be called in its author's language; who writes one uses their own. */
export function mentionsOf(
  chat: Pick<ChatRecord, 'kind' | 'members'> | undefined,
  text: string,
  called: readonly string[] = [],
): Mention[] {
  if (chat?.kind !== 'group' || !chat.members?.length || !text.includes('@')) return [];
  const everyone = called.length
    ? inAllLanguages('mention.allLabel').flatMap(word => typedTag(text, word) ?? [])
    : [`@${t('mention.allLabel')}`];
  // Whether others are called alike takes a while to find out for each of hundreds.
  const named = chat.members.filter(({ name }) => text.includes(`@${name}`));
  const others = new Set(everyone.length ? [] : called);
  const byPart = calledByPart(
    text,
    chat.members.filter(({ deviceId }) => others.has(deviceId)),
  );
  const tags = [
    ...named.flatMap(({ deviceId: id, name }) => [`@${nameApart({ id, name })}`, `@${name}`]),
    ...byPart.map(({ tag }) => tag),
  ];
  const mentions = [
    ...everyone.map(tag => ({ tag, everyone: true })),
    ...tags.map(tag => ({ tag, everyone: false })),
  ];
  // The longest first: the tag of one member may begin another's.
  return mentions.sort((a, b) => b.tag.length - a.tag.length);
}

/** Texts that are shown whole although they are long. */
const unfolded = new Set<string>();
export const unfoldText = (messageId: string): unknown => unfolded.add(messageId);
export const foldTexts = () => unfolded.clear();

const FIRST_SIGNS = 3000;
const FIRST_LINES = 40;
const startOf = (text: string) => cut(text, FIRST_SIGNS).split('\n', FIRST_LINES).join('\n');

/** Whether what somebody looks for isn't in the part of a text that is shown: the words as they were typed, or else all of them. */
export function isFoldedAway({ id, text }: StoredMessage, { phrase, holdsWords }: Sought): boolean {
  const start = startOf(text);
  if (unfolded.has(id) || start === text) return false;
  return !(phrase.test(text) ? phrase.test(start) : holdsWords(start));
}

/** The text of a message. A pasted log shows its beginning, and a button for the rest; answers are always whole. */
export function renderText({ id, text, peerId, out, mentions: called }: StoredMessage): Html {
  const chat = findChat(peerId);
  const mentions = mentionsOf(chat, text, called);
  const start = unfolded.has(id) || (chat?.kind === 'assistant' && !out) ? text : startOf(text);
  if (start === text) return mdFormat(text, mentions);
  const isCode = endsInCode(text, start);
  const shown = mdFormat(`${start}…${isCode ? FENCE : ''}`, mentions);
  return html`<div class="text-start">${shown}</div><button class="button small text unfold" data-unfold="${id}">${t('msg.showWhole')}</button>`;
}

const FENCE = '```';

/** Cuts a text so that every second part is the inside of a code fence. */
function splitCode(text: string, most = Infinity): string[] {
  const parts: string[] = [];
  let at = 0;
  while (parts.length < 2 * most) {
    const start = text.indexOf(FENCE, at);
    const end = start < 0 ? -1 : text.indexOf(FENCE, start + FENCE.length);
    if (end < 0) break;
    parts.push(text.slice(at, start), text.slice(start + FENCE.length, end));
    at = end + FENCE.length;
    // The block ends its line by itself.
    if (text[at] === '\n') at++;
  }
  return [...parts, text.slice(at)];
}

/** Whether a fence is open where the beginning of a text ends, and closed later. */
function endsInCode(text: string, start: string): boolean {
  const parts = splitCode(start);
  return parts.at(-1)!.includes(FENCE) && splitCode(text, parts.length).length > parts.length;
}

/** The first of several lines names the language. */
function readCode(content: string) {
  const lineEnd = content.indexOf('\n');
  return {
    language: lineEnd < 0 ? '' : content.slice(0, lineEnd).trim(),
    body: content.slice(lineEnd + 1).replace(/\n$/, ''),
  };
}

/** What stands in one of the code blocks of a text. */
export function codeIn(text: string, block: number): string | undefined {
  const content = splitCode(text)[2 * block + 1];
  return content === undefined ? undefined : readCode(content).body;
}

/** Marks in one text; what follows stays plain. Thousands of them would keep the window busy for seconds. */
const MOST_MARKS = 500;

interface Scan {
  mentions: readonly Mention[];
  marksLeft: number;
}

/** Code fences first: nothing inside them is formatted. */
export function mdFormat(text: string, mentions: readonly Mention[]): Html {
  const scan = { mentions, marksLeft: MOST_MARKS };
  return html`${splitCode(text, MOST_MARKS).map((part, i) => {
    if (i % 2 === 0) return inlineFormat(part, scan);
    scan.marksLeft--;
    return codeBlockHtml(part, i >> 1);
  })}`;
}

function codeBlockHtml(content: string, block: number): Html {
  const { language, body } = readCode(content);
  const attributes = html`data-copy-code="${block}"`;
  const copy = iconButton('copy', t('composer.copyCode'), attributes, { look: 'small', size: 14 });
  // Without blanks between the elements: the bubble shows them.
  return html`<div class="code-block"><div class="code-head">${language}${copy}</div><pre><code>${body}</code></pre></div>`;
}

/** Something is quoted by a word or a blank behind the sign. "> 5 triệu", ">= 3" and ">_<" mean what they say. */
const QUOTED = /^>(?![^\s\p{L}]|\s*\p{N})/u;

/** Line by line; tables and quoted lines are blocks, so that only the others need a line break. */
function inlineFormat(text: string, scan: Scan): Html {
  const lines = text.split('\n');
  const parts: Html[] = [];
  for (let i = 0; i < lines.length; ) {
    const rows = cellsFrom(lines, i, scan.marksLeft);
    if (isTable(rows)) parts.push(tableHtml(rows, scan));
    else
      for (const [k, row] of rows.entries())
        parts.push(lineHtml(row.join('\t'), i + k < lines.length - 1, scan));
    i += rows.length;
  }
  return html`${parts}`;
}

const lineHtml = (line: string, hasNext: boolean, scan: Scan): Html =>
  QUOTED.test(line) && scan.marksLeft-- > 0
    ? html`<span class="quoted">${inlineScan(line.replace(/^> ?/, ''), scan)}</span>`
    : html`${inlineScan(line, scan)}${hasNext && '\n'}`;

/** The lines from there on that have as many tabs, cut at them. */
function cellsFrom(lines: readonly string[], from: number, most: number): string[][] {
  const rows = [lines[from]!.split('\t')];
  for (let i = from + 1; i < lines.length && rows.length < most; i++) {
    const row = lines[i]!.split('\t');
    if (row.length !== rows[0]!.length) break;
    rows.push(row);
  }
  return rows;
}

/** Cells in a row; thousands of tabs are no table. */
const MOST_CELLS = 50;

/** Pasted cells. Lines that all begin with a tab are only indented. */
function isTable(rows: string[][]): boolean {
  const { length } = rows[0]!;
  return rows.length > 1 && length > 1 && length <= MOST_CELLS && rows.some(([first]) => first);
}

/** Where there is no room, texts are broken into lines, but no codes, amounts and phone numbers. */
const cellLook = (cell: string) => (cell.length > 40 ? 'long' : /^(\P{L}*|\S*)$/u.test(cell) && 'figure');

/** Tabs alone would put a figure behind a longer name under the next heading. */
function tableHtml(rows: string[][], scan: Scan): Html {
  scan.marksLeft -= rows.length;
  return html`<table class="cells">${rows.map(
    row =>
      html`<tr>${row.map(cell => html`<td class="${cellLook(cell)}">${inlineScan(cell, scan)}</td>`)}</tr>`,
  )}</table>`;
}

/** One line, from left to right: the first mark that fits at a place wins, and the scan goes on behind it. */
function inlineScan(line: string, scan: Scan): Html {
  const parts: Html[] = [];
  let copied = 0;
  for (let at = 0; at < line.length && scan.marksLeft > 0; at++) {
    const mark = markAt(line, at, scan);
    if (!mark) continue;
    scan.marksLeft--;
    parts.push(html`${line.slice(copied, at)}${mark.markup}`);
    copied = mark.end;
    at = mark.end - 1;
  }
  return html`${parts}${line.slice(copied)}`;
}

interface Mark {
  markup: Html;
  end: number;
}

function markAt(line: string, at: number, scan: Scan): Mark | undefined {
  const inside = (sign: string, wrap: (text: string) => Html): Mark | undefined => {
    if (!line.startsWith(sign, at)) return undefined;
    const start = at + sign.length;
    const end = line.indexOf(sign, start);
    if (end <= start) return undefined;
    const text = line.slice(start, end);
    const behind = end + sign.length;
    return sign === '`' || isAroundWords(text, line, at, behind)
      ? { markup: wrap(text), end: behind }
      : undefined;
  };
  const inner = (text: string) => inlineScan(text, scan);
  switch (line[at]) {
    case '`':
      return inside('`', code => html`<code>${code}</code>`);
    case '*':
      return (
        inside('**', text => html`<b>${inner(text)}</b>`) ?? inside('*', text => html`<i>${inner(text)}</i>`)
      );
    case '~':
      return inside('~~', text => html`<s>${inner(text)}</s>`);
    case 'h':
    case 'H':
      return linkAt(line, at) ?? issueAt(line, at);
    case '@':
      return mentionAt(line, at, scan.mentions);
  }
  return issueAt(line, at);
}

/**
 * Unlike the stars of a size, a password, a phone's code or a footnote: "60*40*50", "Ab**1**c", "*100*12#", "(*) (*)".
 * Other scripts than the Latin one write words without blanks between them.
 */
const isAroundWords = (text: string, line: string, at: number, behind: number) =>
  !/[\p{Script=Latin}\p{N}*]/u.test(`${line[at - 1] ?? ''}${line[behind] ?? ''}`) &&
  !/[\s)]/.test(text[0]!) &&
  !/[\s(]/.test(text.at(-1)!);

/** For lists and quotes, where bold words aren't drawn: models set many. */
export const withoutBold = (line: string): string =>
  line.replace(/\*\*([^\n]+?)\*\*/g, (mark, text: string, at: number) =>
    isAroundWords(text, line, at, at + mark.length) ? text : mark,
  );

/** The same for what a model has written, which sets headings, too. */
export const withoutMarks = (text: string): string => withoutBold(text.replace(/^#{2,6} +/gm, ''));

const LINK_HERE = new RegExp(LINK, 'iy');

function linkAt(line: string, at: number): Mark | undefined {
  LINK_HERE.lastIndex = at;
  const found = LINK_HERE.exec(line)?.[0];
  if (!found) return undefined;
  const url = withoutEnd(found);
  return {
    markup: html`<a href="${safeUrl(url)}" data-ext rel="noreferrer">${url}</a>${found.slice(url.length)}`,
    end: at + found.length,
  };
}

function mentionAt(line: string, at: number, mentions: readonly Mention[]): Mark | undefined {
  const mention = mentions.find(({ tag }) => line.startsWith(tag, at));
  if (!mention) return undefined;
  return {
    markup: html`<span class="mention ${mention.everyone && 'mention-all'}">${mention.tag}</span>`,
    end: at + mention.tag.length,
  };
}

function issueAt(line: string, at: number): Mark | undefined {
  const sign = line[at]!;
  const key = sign >= 'A' && sign <= 'Z' ? issueKeyAt(line, at) : undefined;
  if (!key) return undefined;
  const issue = knownIssue(key);
  const title = issue ? `${issue.status} · ${issue.summary}` : t('jira.open');
  return {
    markup: html`<button class="issue-key" data-jira-key="${key}" title="${title}">${key}</button>`,
    end: at + key.length,
  };
}
