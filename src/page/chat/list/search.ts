/**
 * Search in the messages of every chat, by words and, with AI, by meaning. Its results stand under the chat list in
 * `#msgResults`.
 */
import { excerptOf } from '../../../shared/messages/excerpt.ts';
import { type StoredMessage, wordsOf } from '../../../shared/messages/kinds.ts';
import { placeTs } from '../../../shared/messages/log.ts';
import { type Sought, soughtBy } from '../../../shared/messages/search.ts';
import { avatar, codeMark, codesOfNamesakes } from '../../people.ts';
import { aiCloudBadge, aiUsable } from '../../shell/ai-readiness.ts';
import {
  API,
  activeChat,
  answerOf,
  type ChatRecord,
  drawWithState,
  findChat,
  messageChanged,
  quietly,
} from '../../state.ts';
import { fmtShort, stampOf } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { on, searchSoon } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { t } from '../../ui/texts.ts';
import { openNoteEditor } from '../notebook.ts';
import { openChat, openChatAtMessage } from '../open.ts';
import { previewText } from '../preview.ts';
import { isChatSeen } from '../reading.ts';
import { wordsNow } from '../task-changes.ts';
import { chatMark, isListShown, saidLine } from './list.ts';

const WAIT_MS = 200;
const MAX_HITS = 30;
const MAX_RELATED = 20;

const area = () => document.getElementById('msgResults')!;

export function setUpSearch() {
  area().hidden = true;
  on(area(), 'click', {
    '[data-notebook]': ({ dataset }) => openNotebook(dataset.chat!, soughtBy(searched)),
    '[data-hit]': ({ dataset }) => openChatAtMessage(dataset.chat!, dataset.hit!),
  });
  drawWithState(drawWaiting);
  // What was recalled or corrected is looked for anew.
  messageChanged.on(message => 'id' in message && hitOf(message.id) && find(searched));
}
const hitOf = (id: string) => area().querySelector(`[data-hit="${CSS.escape(id)}"]`);

/**
 * The list that tells of new messages is out of sight, also of those at the end of a chat that was opened further up. The
 * first hit of each chat tells of them.
 */
function drawWaiting() {
  const told = new Set<ChatRecord>();
  for (const mark of area().querySelectorAll('.hit-waiting')) {
    const chat = findChat(mark.closest<HTMLElement>('[data-chat]')!.dataset.chat);
    render(mark, html`${!!chat?.unread && !told.has(chat) && chatMark(chat)}`);
    if (chat) told.add(chat);
  }
}

async function openNotebook(chatId: string, words: Sought | null) {
  await openChat(chatId);
  const chat = activeChat();
  if (chat?.id === chatId && isChatSeen()) await openNoteEditor(chat, words);
}

/** What the results are for. */
let searched = '';

/** The results stay until the next ones are there. */
let isAnswered = false;
export const openFirstHit = () => isAnswered && area().querySelector<HTMLElement>('[data-hit]')?.click();

/** On every input of the sidebar's search field, outside the notes mode, and when the chat list comes back. */
export function updateGlobalSearch(text: string) {
  const query = isListShown() ? text.trim() : '';
  isAnswered = false;
  find(query);
  if (!query) show(query, []);
}

const find = searchSoon(async (query, isWanted) => {
  const found = (await answerOf(API.searchMessages(query))) ?? [];
  if (!isWanted()) return;
  isAnswered = true;
  show(query, found);
  if (!aiUsable('embed')) return;
  const related = await quietly(API.searchSemantic(query)); // what was found by words is enough without it
  if (related && isWanted()) show(query, found, related);
}, WAIT_MS);

function show(query: string, found: StoredMessage[], related: StoredMessage[] = []) {
  searched = query;
  const known = new Set(found.map(({ id }) => id));
  const rows = hitRows(
    found.map(hit => fromWords(hit, query)),
    MAX_HITS,
  );
  const relatedRows = hitRows(
    related.filter(({ id }) => !known.has(id)),
    MAX_RELATED,
  );
  const section = (heading: unknown, hits: Html[]) =>
    hits.length > 0 && html`<h3 class="section-label">${heading}</h3>${hits}`;
  area().hidden = !rows.length && !relatedRows.length;
  render(
    area(),
    html`
      ${section(t('search.messagesHeading'), rows)}
      ${found.length > MAX_HITS && html`<p class="meta">${t('search.onlyNewest', { n: MAX_HITS })}</p>`}
      ${section(html`${t('search.relatedHeading')} ${aiCloudBadge()}`, relatedRows)}
    `,
  );
  drawWaiting();
}

/** A line has room for so much before the words. */
const MOST_BEFORE = 12;

/** The title of a card, or the beginning of a long message, doesn't tell why it was found. */
function fromWords(found: StoredMessage, query: string): StoredMessage {
  const sought = soughtBy(query)!;
  const words = found.kind === 'image' || sought.test(previewText(found)) ? '' : wordsNow(found);
  const hit: StoredMessage = sought.test(words) ? { ...found, kind: 'text', text: words } : found;
  const text = hit.kind === 'note-update' ? hit.note.text : hit.text;
  const at = text.search(sought.placeIn(text));
  if (at <= MOST_BEFORE) return { ...hit, text };
  const before = text.slice(at - MOST_BEFORE, at).replace(/^(\S*\s+|[\p{M}\udc00-\udfff]+)/u, '');
  return { ...hit, text: `…${before}${text.slice(at)}` };
}

/** Everybody writes in a notebook. */
const foundLine = (chat: ChatRecord, hit: StoredMessage): Html =>
  hit.kind === 'note-update'
    ? html`<span class="unseen">${t('note.title')}</span>📝 <bdi>${excerptOf(hit.text)}</bdi>`
    : html`${saidLine(chat, hit)}${hit.kind === 'image' && ` ${wordsOf(hit)}`}`;

/** What has no chat to open, such as the personal calendar, is found on its own screen. */
function hitRows(hits: readonly StoredMessage[], max: number): Html[] {
  const rows: Html[] = [];
  const codes = codesOfNamesakes();
  for (const hit of hits) {
    const chat = findChat(hit.peerId);
    if (chat && rows.push(hitRow(chat, hit, codes, !rows.length)) === max) break;
  }
  return rows;
}

const hitRow = (chat: ChatRecord, hit: StoredMessage, codes: Map<string, string>, takesTab: boolean) => html`
  <button class="row chat-item" tabindex="${takesTab ? 0 : -1}" data-key="${hit.id}" data-chat="${chat.id}" data-hit="${hit.id}" ${hit.kind === 'note-update' && html`data-notebook`}>
    ${avatar(chat)}
    <span class="row-text">
      <span class="chat-line"><span class="chat-name ellipsis">${chat.name}</span>${codeMark(chat.id, codes)}<time class="meta" title="${stampOf(placeTs(hit))}">${fmtShort(placeTs(hit))}</time></span>
      <span class="chat-line"><span class="chat-preview ellipsis">${foundLine(chat, hit)}</span><span class="hit-waiting"></span></span>
    </span>
  </button>`;
