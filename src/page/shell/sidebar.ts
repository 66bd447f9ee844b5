/** The head of the second column: one search field for chats and notes, and the button for something new. */
import { openGroupModal } from '../chat/groups/members.ts';
import { renderChatList } from '../chat/list.ts';
import { updateGlobalSearch } from '../chat/search.ts';
import { API, state } from '../state.ts';
import { askModal } from '../ui/dialogs.ts';
import { html } from '../ui/html.ts';
import { icon } from '../ui/icons.ts';
import { openMenu } from '../ui/menu.ts';
import { on } from '../ui/on.ts';
import { render } from '../ui/render.ts';
import { t } from '../ui/texts.ts';
import { typed } from '../ui/typed.ts';
import { screenOf, shownNow } from './modes.ts';

/** Chats and notes keep their own search text. */
const searched = { chat: '', notes: '' };
const side = () => (state.railMode === 'notes' ? 'notes' : 'chat');
export const searchText = (): string => searched[side()];

export function setUpSidebar() {
  const head = document.getElementById('sidebarHead')!;
  drawSidebarHead();
  on(head, 'input', { '#searchInput': field => search(typed(field as HTMLInputElement)) });
  on(head, 'click', { '#newChatBtn': createNew });
}

export function drawSidebarHead() {
  const search = t(side() === 'notes' ? 'notes.searchPlaceholder' : 'sidebar.searchPlaceholder');
  const create = t(side() === 'notes' ? 'notes.create' : 'sidebar.newTitle');
  const head = document.getElementById('sidebarHead')!;
  render(
    head,
    html`
      <label class="search-well">
        ${icon('search', 16)}
        <input id="searchInput" type="search" placeholder="${search}" aria-label="${search}" spellcheck="false" autocomplete="off">
      </label>
      <button class="icon-button" id="newChatBtn" title="${create}" aria-label="${create}">${icon('plus')}</button>
    `,
  );
  head.querySelector('input')!.value = searchText();
}

function search(text: string) {
  searched[side()] = text;
  const own = screenOf(shownNow())?.search;
  if (own) return own(text);
  renderChatList(text);
  updateGlobalSearch(text);
}

/** Empties the search field, so that the whole list is there again. */
export function clearSearch() {
  search('');
  drawSidebarHead();
}

function createNew(button: HTMLElement) {
  const own = screenOf(shownNow())?.create;
  if (own) return own();
  openMenu(
    [
      { icon: 'users', text: t('menu.newGroup'), run: () => openGroupModal() },
      { icon: 'network', text: t('scan.title'), run: promptScanIp },
    ],
    button,
  );
}

/** For networks that block the broadcasts by which devices find each other. */
export async function promptScanIp() {
  const ip = await askModal({
    title: t('scan.title'),
    desc: t('scan.desc'),
    placeholder: t('scan.placeholder'),
  });
  if (ip) await API.addManualIp(ip);
}
