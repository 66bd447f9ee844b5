/** The tabs over what has gathered in a conversation. */
import { API, activeChat, type ChatRecord } from '../../state.ts';
import { html } from '../../ui/html.ts';
import { on } from '../../ui/on.ts';
import { render } from '../../ui/render.ts';
import { asTab } from '../../ui/tabs.ts';
import { t } from '../../ui/texts.ts';
import { runFileAction } from '../files/files.ts';
import { tryOpenFileSheet } from '../files/sheet.ts';
import { openMediaGalleryLightbox } from '../files/viewer.ts';
import { eventsTab, filesTab, linksTab, photosTab, tasksTab, type View } from './lists.ts';

const TABS = {
  media: { title: 'rp.tabMedia', count: 'mediaCount', draw: photosTab },
  files: { title: 'rp.tabFiles', count: 'fileCount', draw: filesTab },
  tasks: { title: 'rp.tabTasks', count: 'taskCount', draw: tasksTab },
  events: { title: 'rp.tabEvents', count: 'eventCount', draw: eventsTab },
  links: { title: 'rp.tabLinks', count: 'linkCount', draw: linksTab },
} as const;
type Tab = keyof typeof TABS;

const PAGE = 30;

let open: Tab = 'media';
/** Another chat begins anew; another tab of the same chat only with the page. */
let view: View & { chatId: string } = { chatId: '', shown: PAGE, category: 'all' };

export function setUpTabs() {
  const change = (next: Partial<View>) => {
    view = { ...view, ...next };
    const chat = activeChat();
    if (chat) drawTabs(chat);
  };
  on(document.getElementById('rpTabs')!, 'click', {
    '[data-tab]': ({ dataset }) => {
      open = dataset.tab as Tab;
      change({ shown: PAGE });
    },
  });
  on(document.getElementById('rpTab')!, 'click', {
    '.panel-more': () => change({ shown: view.shown + PAGE }),
    '[data-category]': ({ dataset }) =>
      change({ category: dataset.category as View['category'], shown: PAGE }),
    '[data-photo]': ({ dataset }) => openMediaGalleryLightbox(activeChat()!, dataset.photo!),
    '[data-folder]': ({ dataset }) => runFileAction('folder', dataset.folder!),
    '[data-sheet]': ({ dataset }) => tryOpenFileSheet(dataset.sheet!),
    '[data-url]': ({ dataset }) => API.openExternal(dataset.url!),
  });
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
  render(document.getElementById('rpTab')!, TABS[open].draw(chat, view));
}
