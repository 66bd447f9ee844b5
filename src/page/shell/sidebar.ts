/** The head of the second column: the search field of the list below it, and the button for something new. */
import { state, type WindowMode } from '../state.ts';
import { searchWell } from '../ui/controls.ts';
import { html } from '../ui/html.ts';
import { iconButton } from '../ui/icons.ts';
import { on } from '../ui/on.ts';
import { render } from '../ui/render.ts';
import { walkRows } from '../ui/rows.ts';
import { isWritten, typed } from '../ui/typed.ts';
import { modeChanged, type SidebarList, screenOf } from './modes.ts';

/** Each list keeps its own search text. */
const searched = new Map<WindowMode, string>();
const side = (): WindowMode => (screenOf(state.railMode)?.list ? state.railMode : 'chat');
const list = (): SidebarList => screenOf(side())!.list!;
const searchText = () => searched.get(side()) ?? '';

/** What the list shows: conversations, notes, and messages that were found. */
const ROW = ':is(#chatColumn, #notesColumn) [data-chat]';
const rows = () => [...document.querySelectorAll<HTMLElement>(ROW)].filter(row => row.checkVisibility());

export function setUpSidebar() {
  const head = document.getElementById('sidebarHead')!;
  draw();
  modeChanged.on(() => {
    draw();
    list().search(searchText());
  });
  on(head, 'input', { '#searchInput': field => search(typed(field as HTMLInputElement)) });
  on(head, 'keydown', {
    '#searchInput': (_, event) => {
      if (event.isComposing || !['Enter', 'ArrowDown'].includes(event.key)) return;
      event.preventDefault(); // else Enter goes on in the text of what it opens
      if (event.key === 'Enter') return list().openFirst();
      const [first, second] = rows();
      ((searchText() && second) || first)?.focus(); // the first hit is marked already
    },
  });
  const sidebar = document.getElementById('sidebar')!;
  on(sidebar, 'keydown', {
    [ROW]: (row, event) => {
      const field = head.querySelector('input')!;
      const isWrittenOn = field.value && isWritten(event) && event.key !== ' ';
      if (isWrittenOn || (event.key === 'ArrowUp' && row === rows()[0])) field.focus(); // in time for the letter
    },
  });
  walkRows(sidebar, ROW, rows);
  on(head, 'click', {
    '#newChatBtn': button => list().create(button),
    '#listSettings': () => list().settings!.open(),
  });
}

function draw() {
  const { searchHint, createHint, settings } = list();
  const head = document.getElementById('sidebarHead')!;
  render(
    head,
    html`
      ${searchWell('searchInput', searchHint)}
      ${settings && iconButton('settings', settings.hint, html`id="listSettings"`)}
      ${iconButton('plus', createHint, html`id="newChatBtn"`)}
    `,
  );
  head.querySelector('input')!.value = searchText();
}

function search(text: string) {
  searched.set(side(), text);
  list().search(text);
}

/** Empties the search field, so that the whole list is there again. */
export function clearSearch() {
  search('');
  draw();
}
