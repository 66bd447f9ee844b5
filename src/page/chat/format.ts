/** Message text as markup: code, quotes, bold, links, mentions and issue keys. */
import type { StoredMessage } from '../../shared/messages/kinds.ts';
import { LINK, withoutEnd } from '../../shared/messages/links.ts';
import { type ChatRecord, findChat } from '../state.ts';
import { type Html, html, safeUrl } from '../ui/html.ts';
import { iconButton } from '../ui/icons.ts';
import { t } from '../ui/texts.ts';
import { issueKeyAt, knownIssue } from './issue-keys.ts';

/** What can be mentioned in a chat, as it stands in the text. */
interface Mention {
  tag: string;
  everyone: boolean;
}

export const mentionsOf = (chat: Pick<ChatRecord, 'kind' | 'members'> | undefined): Mention[] =>
  chat?.kind === 'group' && chat.members?.length
    ? [
        { tag: `@${t('mention.allLabel')}`, everyone: true },
        ...chat.members.map(member => ({ tag: `@${member.name}`, everyone: false })),
      ]
    : [];

export const renderText = (message: StoredMessage): Html =>
  mdFormat(message.text, mentionsOf(findChat(message.peerId)), message.id);

const FENCE = '```';

/** Code fences first: nothing inside them is formatted. `id` tells the code blocks of the page apart. */
export function mdFormat(text: string, mentions: readonly Mention[], id = ''): Html {
  const parts: Html[] = [];
  let at = 0;
  for (let blocks = 0; ; blocks++) {
    const start = text.indexOf(FENCE, at);
    if (start < 0) break;
    parts.push(inlineFormat(text.slice(at, start), mentions));
    at = start;
    const end = text.indexOf(FENCE, start + FENCE.length);
    if (end < 0) break;
    parts.push(codeBlockHtml(text.slice(start + FENCE.length, end), `code:${blocks}:${id}`));
    at = end + FENCE.length;
    // The block ends its line by itself.
    if (text[at] === '\n') at++;
  }
  return html`${parts}${inlineFormat(text.slice(at), mentions)}`;
}

/** The first of several lines names the language. */
function codeBlockHtml(content: string, id: string): Html {
  const lineEnd = content.indexOf('\n');
  const language = lineEnd < 0 ? '' : content.slice(0, lineEnd).trim();
  const body = content.slice(lineEnd + 1).replace(/\n$/, '');
  const attributes = html`data-copy-id="${id}"`;
  const copy = iconButton('copy', t('composer.copyCode'), attributes, { look: 'small', size: 14 });
  // Without blanks between the elements: the bubble shows them.
  return html`<div class="code-block"><div class="code-head">${language}${copy}</div><pre><code id="${id}">${body}</code></pre></div>`;
}

/** Line by line; quoted lines are blocks, so that only the others need a line break. */
function inlineFormat(text: string, mentions: readonly Mention[]): Html {
  const lines = text.split('\n');
  return html`${lines.map((line, i) =>
    line.startsWith('>')
      ? html`<span class="quoted">${inlineScan(line.replace(/^> ?/, ''), mentions)}</span>`
      : html`${inlineScan(line, mentions)}${i < lines.length - 1 && '\n'}`,
  )}`;
}

/** One line, from left to right: the first mark that fits at a place wins, and the scan goes on behind it. */
function inlineScan(line: string, mentions: readonly Mention[]): Html {
  const parts: Html[] = [];
  let copied = 0;
  for (let at = 0; at < line.length; at++) {
    const mark = markAt(line, at, mentions);
    if (!mark) continue;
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

function markAt(line: string, at: number, mentions: readonly Mention[]): Mark | undefined {
  const inside = (sign: string, wrap: (text: string) => Html): Mark | undefined => {
    if (!line.startsWith(sign, at)) return undefined;
    const start = at + sign.length;
    const end = line.indexOf(sign, start);
    return end > start ? { markup: wrap(line.slice(start, end)), end: end + sign.length } : undefined;
  };
  const scan = (text: string) => inlineScan(text, mentions);
  switch (line[at]) {
    case '`':
      return inside('`', code => html`<code>${code}</code>`);
    case '*':
      return (
        inside('**', text => html`<b>${scan(text)}</b>`) ?? inside('*', text => html`<i>${scan(text)}</i>`)
      );
    case '~':
      return inside('~~', text => html`<s>${scan(text)}</s>`);
    case 'h':
    case 'H':
      return linkAt(line, at) ?? issueAt(line, at);
    case '@':
      return mentionAt(line, at, mentions);
  }
  return issueAt(line, at);
}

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
