/** The conversation list in the second column. */

import { fold, isCalled, isPlain, namedFirst } from '../../../shared/fold.ts';
import { keysOf } from '../../../shared/keys.ts';
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import {
  avatar,
  briefName,
  codeMark,
  codesOfNamesakes,
  nameWithCake,
  nameWithCode,
  newsTs,
  senderOf,
} from '../../people.ts';
import { setRail } from '../../shell/modes.ts';
import { clearSearch } from '../../shell/sidebar.ts';
import { type ChatRecord, findChat, state, stateChanged } from '../../state.ts';
import { fmtShort, stampOf } from '../../ui/format.ts';
import { type Html, html } from '../../ui/html.ts';
import { icon } from '../../ui/icons.ts';
import { menuPlace } from '../../ui/menu.ts';
import { everyFrame, on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { keepFocus, renderRows, watchAim } from '../../ui/rows.ts';
import { asTab } from '../../ui/tabs.ts';
import { t } from '../../ui/texts.ts';
import { arrivedText, tickLook } from '../cards/parts.ts';
import { openChatItemMenu } from '../menus/chat.ts';
import { openChat } from '../open.ts';
import { previewText } from '../preview.ts';
import { sortedChats } from './order.ts';
import './list.css';

/** The tabs, in their order. */
const FILTERS = {
  all: () => true,
  group: chat => chat.kind === 'group',
  unread: chat => chat.unread > 0,
} satisfies Record<string, (chat: ChatRecord) => boolean>;
type Filter = keyof typeof FILTERS;

/** What the list shows in a tab for a search text; the assistant's chats have no tabs. */
export function shownChats(filter: Filter, text: string): ChatRecord[] {
  const wanted = fold(text);
  const isAssistant = state.railMode === 'assistant';
  const shown = sortedChats().filter(
    chat =>
      chat.kind !== 'note' &&
      (chat.kind === 'assistant') === isAssistant &&
      (!wanted || isCalled(chat.name, wanted)) &&
      (isAssistant || FILTERS[filter](chat)),
  );
  return wanted ? namedFirst(shown, text) : shown;
}

/** For screen readers, beside what says the same or enough to the eye. */
const spoken = (text: string) => html`<span class="unseen">${text}</span>`;

/** What was said, and by whom unless the chat's name tells. */
export function saidLine(chat: ChatRecord, message: StoredMessage): Html {
  const sender = chat.kind !== 'assistant' && senderOf(message);
  const who = message.out ? `${t('preview.you')} ` : sender && html`${briefName(sender)}: `;
  return html`${who}<bdi>${previewText(message)}</bdi>`;
}

/** What waits isn't covered by a vote that came after it, nor by what was read, nor a reminder by what followed it. */
const namedOf = (chat: ChatRecord) => chat.newest ?? chat.late ?? chat.again ?? chat.preview;

export function lastLine(chat: ChatRecord): Html {
  const last = namedOf(chat);
  return last ? saidLine(chat, last) : html`<i>${t('preview.noMessages')}</i>`;
}

/** What waits there, else whether the chat is pinned. */
export function chatMark(chat: ChatRecord): Html | false {
  if (chat.unread > 0)
    return chat.mention
      ? html`<span class="badge seal">@ ${chat.unread}</span>${spoken(t('chat.unreadMention'))}`
      : html`<span class="badge">${chat.unread}</span>${spoken(t('chat.unread'))}`;
  return !!chat.pinned && html`<span class="chat-pin">${icon('pin', 14)}${spoken(t('chat.pinned'))}</span>`;
}

export function chatRow(chat: ChatRecord, codes?: Map<string, string>, takesTab = false): Html {
  const last = namedOf(chat);
  // A call is stored as read, though nobody may have answered it.
  const isSent = last?.out && !last.deleted && last.kind !== 'call-log' && chat.kind !== 'assistant';
  const isRead = isSent && last.state === 'read';
  return html`<button class="row chat-item ${chat.unread > 0 && 'unread'}" data-key="${chat.id}" data-chat="${chat.id}" aria-current="${String(
    chat.id === state.activeId,
  )}" tabindex="${takesTab ? 0 : -1}">${avatar(chat)}<span class="row-text"><span class="chat-line"><span class="chat-name ellipsis" title="${nameWithCode(chat, codes)}">${nameWithCake(
    chat,
  )}</span>${codeMark(chat.id, codes)}${chat.online && spoken(t('header.online'))}${
    last &&
    html`<time class="meta" title="${stampOf(newsTs(last))}">${isRead && html`<span class="${tickLook(last)}">${icon('check-check', 14)}</span>${spoken(arrivedText(last))}`}${fmtShort(newsTs(last))}</time>`
  }</span><span class="chat-line"><span class="chat-preview ellipsis">${lastLine(chat)}</span>${chatMark(chat)}</span></span></button>`;
}

/** The chosen tab, and the text that names are searched for. */
let chosen: Filter = 'all';
let searched = '';

const SKELETON_ROWS = 8;
/** The shapes of a row, while the conversations are being read. */
const skeletonRow = (key: string): Html =>
  html`<div class="chat-skeleton" data-key="${key}" aria-hidden="true"><i></i><span><i></i><i></i></span></div>`;

function drawSkeleton(list: Element) {
  const keys = Array.from({ length: SKELETON_ROWS }, (_, i) => `skeleton${i}`);
  renderRows(list, new Map(keys.map(key => [key, skeletonRow(key)])));
}

let isAimedAt = () => false;
/** What the drawn rows were chosen by. */
let chosenBy = '';

/** The same chats, none at another place than its row has. One that was just read leaves the unread later, too. */
function keepPlaces(chats: ChatRecord[], list: Element): ChatRecord[] {
  const places = new Map([...list.children].map((row, i) => [row.getAttribute('data-key'), i]));
  const shown = new Set(chats);
  const leaving = state.chats.filter(chat => places.has(chat.id) && !shown.has(chat));
  const placeOf = ({ id }: ChatRecord) => places.get(id) ?? places.size;
  return [...chats, ...leaving].sort((a, b) => placeOf(a) - placeOf(b));
}

function draw() {
  const list = document.getElementById('chatList')!;
  if (!state.isListed) return drawSkeleton(list);
  const choice = [chosen, state.railMode === 'assistant', searched].join();
  const wanted = shownChats(chosen, searched);
  // Enter opens the first one of those found, whoever writes meanwhile.
  const isHeld = choice === chosenBy && (isAimedAt() || !!searched);
  const chats = isHeld ? keepPlaces(wanted, list) : wanted;
  chosenBy = choice;
  const codes = codesOfNamesakes();
  // One row takes the Tab key; the arrow keys go on from there.
  const reached = chats.find(({ id }) => id === state.activeId) ?? chats[0];
  renderRows(list, new Map(chats.map(chat => [chat.id, chatRow(chat, codes, chat === reached)])));
  const empty = document.getElementById('chatListEmpty')!;
  empty.hidden = chats.length > 0;
  // Names are found without their accents, so that whoever looks for a message would think that there is none.
  const nothing = isPlain(searched) ? 'search.nothingPlain' : 'search.nothing';
  empty.textContent = t(searched.trim() ? nothing : 'chat.listEmpty');
}

/** Behind other screens it isn't drawn: whoever comes back to it changes the state. */
export const isListShown = (): boolean => ['today', 'chat', 'assistant'].includes(state.railMode);

/** Shows only chats whose name holds the text. */
export function searchChats(text: string) {
  searched = text;
  stateChanged();
}

/** Whoever has found a colleague needs the others again: new messages would stand nowhere. */
function openFound(chatId: string) {
  void openChat(chatId);
  if (searched) clearSearch();
}

/** Answers whether a name was searched for and found. */
export function openFirstChat(): boolean {
  if (!searched.trim()) return false;
  draw();
  const first = document.querySelector<HTMLElement>('#chatList > [data-chat]');
  if (first) openFound(first.dataset.chat!);
  return !!first;
}

export function setUpChatList() {
  const list = document.getElementById('chatList')!;
  on(list, 'click', { '[data-chat]': row => openFound(row.dataset.chat!) });
  on(list, 'contextmenu', {
    '[data-chat]': (row, event) => {
      const chat = findChat(row.dataset.chat);
      if (!chat) return;
      event.preventDefault();
      openChatItemMenu(chat, menuPlace(event, row));
    },
  });
  const tabs = document.getElementById('chatFilterTabs')!;
  on(tabs, 'click', {
    '[data-filter]': tab => {
      const filter = tab.dataset.filter as Filter;
      // A tab narrows the names that were found. Where it has none, old messages would stand in place of its chats, and
      // nobody looks for what is unread among them.
      const narrows = filter !== chosen && filter !== 'unread' && shownChats(filter, searched).length > 0;
      if (searched && !narrows) clearSearch();
      chosen = filter;
      drawTabs();
      stateChanged();
    },
  });
  drawTabs();
  draw();
  const redraw = everyFrame(() => isListShown() && keepFocus(list, draw));
  stateChanged.on(redraw);
  isAimedAt = watchAim(list, redraw);
}

/** Switches to the chats, with all of them in the list. */
export async function openAllChats() {
  chosen = 'all';
  drawTabs();
  clearSearch();
  await setRail('chat');
}

const drawTabs = () =>
  render(
    document.getElementById('chatFilterTabs')!,
    html`${keysOf(FILTERS).map(filter => {
      const text = t(`filter.${filter}`);
      return html`<button ${asTab(filter === chosen)} data-filter="${filter}" data-text="${text}">${text}</button>`;
    })}`,
  );
