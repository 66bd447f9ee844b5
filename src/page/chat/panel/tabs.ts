/** The tabs over what has gathered in a conversation. */
import { API, activeChat, type ChatRecord } from '../../state.ts';
import { html } from '../../ui/html.ts';
import { on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { passFocusOn } from '../../ui/rows.ts';
import { asTab } from '../../ui/tabs.ts';
import { t } from '../../ui/texts.ts';
import { runFileAction } from '../files/files.ts';
import { tryOpenFileSheet } from '../files/sheet.ts';
import { openMediaGalleryLightbox } from '../files/viewer.ts';
import { fetchOlder } from '../timeline/history.ts';
import { eventsOf, filesOf, linksOf, photosOf, tasksOf } from './collections.ts';
import { eventsTab, filesTab, linksTab, photosTab, tasksTab, type View } from './lists.ts';

const TABS = {
  media: { title: 'rp.tabMedia', count: 'mediaCount', draw: photosTab, of: photosOf },
  files: { title: 'rp.tabFiles', count: 'fileCount', draw: filesTab, of: filesOf },
  tasks: { title: 'rp.tabTasks', count: 'taskCount', draw: tasksTab, of: tasksOf },
  events: { title: 'rp.tabEvents', count: 'eventCount', draw: eventsTab, of: eventsOf },
  links: { title: 'rp.tabLinks', count: 'linkCount', draw: linksTab, of: linksOf },
} as const;
type Tab = keyof typeof TABS;

const PAGE = 30;

let open: Tab = 'media';
/** Another chat begins anew; another tab of the same chat only with the page. */
let view: View & { chatId: string } = { chatId: '', shown: PAGE, category: 'all' };

export function setUpTabs() {
  const tabs = document.getElementById('rpTabs')!;
  const change = (next: Partial<View>) => {
    view = { ...view, ...next };
    const chat = activeChat();
    // The button that shows more goes with the last of it.
    if (chat)
      passFocusOn(
        '#rpTab',
        () => drawTabs(chat),
        () => tabs.querySelector('[aria-selected="true"]'),
      );
  };
  on(tabs, 'click', {
    '[data-tab]': ({ dataset }) => {
      open = dataset.tab as Tab;
      change({ shown: PAGE });
    },
  });
  on(document.getElementById('rpTab')!, 'click', {
    '.panel-more': () => change({ shown: view.shown + PAGE }),
    '.panel-older': async () => {
      const chat = activeChat()!;
      await loadOlder(chat);
      if (chat === activeChat()) change({ shown: view.shown + PAGE });
    },
    '[data-category]': ({ dataset }) =>
      change({ category: dataset.category as View['category'], shown: PAGE }),
    '[data-photo]': ({ dataset }) => openMediaGalleryLightbox(activeChat()!, dataset.photo!),
    '[data-folder]': ({ dataset }) => runFileAction('folder', dataset.folder!),
    '[data-sheet]': ({ dataset }) => tryOpenFileSheet(dataset.sheet!),
    '[data-url]': ({ dataset }) => API.openExternal(dataset.url!),
  });
}

/** Loads older messages until the open tab holds more of them. */
async function loadOlder(chat: ChatRecord) {
  const { of } = TABS[open];
  const known = of(chat).length;
  while ((await fetchOlder(chat)) && of(chat).length === known);
}

/** Draws the tabs and the content of the open one. Notes say how much each holds, also beyond what is loaded. */
export function drawTabs(chat: ChatRecord) {
  if (chat.id !== view.chatId) view = { chatId: chat.id, shown: PAGE, category: 'all' };
  render(
    document.getElementById('rpTabs')!,
    html`${Object.entries(TABS).map(
      ([tab, { title, count }]) =>
        html`<button ${asTab(tab === open)} data-tab="${tab}" data-text="${t(title)}">${t(title)}${
          chat.kind === 'note' && html` <span>${chat.note![count]}</span>`
        }</button>`,
    )}`,
  );
  const older = html`<button class="button text small panel-older">${t('rp.showOlder')}</button>`;
  render(
    document.getElementById('rpTab')!,
    html`${TABS[open].draw(chat, view)}${chat.hasMoreOlder && older}`,
  );
}
