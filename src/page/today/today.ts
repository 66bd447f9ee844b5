/** The page that the window starts with: what the day brings, and who waits for the user. */
import { openDay } from '../calendar/actions.ts';
import { dayOf, startOf } from '../calendar/days.ts';
import { refreshEvents } from '../calendar/events.ts';
import { invite } from '../chat/list/invite.ts';
import { openAllChats } from '../chat/list/list.ts';
import { openChat, openChatAtMessage } from '../chat/open.ts';
import { addScreen } from '../shell/modes.ts';
import { findChat, state, stateChanged } from '../state.ts';
import { tasksRead } from '../tasks/all-tasks.ts';
import { jiraChanged } from '../tasks/jira/jira.ts';
import { openOwnTasks } from '../tasks/visit.ts';
import { html } from '../ui/html.ts';
import { everyFrame, on } from '../ui/on.ts';
import { render } from '../ui/render.ts';
import { watchAim } from '../ui/rows.ts';
import { cardsHtml } from './cards.ts';
import { headHtml } from './head.ts';
import { type Counted, overviewAt } from './overview.ts';
import './today.css';

/** What was counted is there, whatever the user has looked at, filtered or searched for before. */
const SHOWS: Record<Counted, () => unknown> = {
  calendar: () => openDay(Date.now()),
  tasks: () => openOwnTasks('chat'),
  jira: () => openOwnTasks('jira'),
  chat: openAllChats,
};

/** False until events and tasks were read: nobody knows yet what the day brings. */
let isRead = false;

export function setUpToday() {
  const view = document.getElementById('todayView')!;
  on(view, 'click', {
    '[data-shows]': ({ dataset }) => SHOWS[dataset.shows as Counted](),
    '[data-message]': ({ dataset: { chat, message, at } }) =>
      findChat(chat) ? openChatAtMessage(chat!, message!) : openDay(Number(at)),
    '[data-chat]': ({ dataset }) => openChat(dataset.chat!),
    '.invite': invite,
  });
  addScreen('today', { show: renderToday, hide: () => clearTimeout(midnight) });
  const isAimedAt = watchAim(view, renderToday);
  const redraw = everyFrame(() => isAimedAt() || renderToday());
  stateChanged.on(redraw);
  jiraChanged.on(redraw); // it may not answer
  // Both lists are being asked for already, and this waits for the same answers.
  void Promise.all([tasksRead(), refreshEvents()]).then(() => {
    isRead = true;
    renderToday();
  });
}

function renderToday() {
  if (state.railMode !== 'today' || !state.isListed || !isRead) return;
  const overview = overviewAt(Date.now());
  render(document.getElementById('todayView')!, html`${headHtml(overview)}${cardsHtml(overview)}`);
  scheduleTodayMidnight();
}

let midnight: ReturnType<typeof setTimeout>;

/**
 * Whoever looks at the page at midnight sees the new day. Timers stand still while the computer sleeps; after that, it is
 * redrawn within a minute like everything else.
 */
function scheduleTodayMidnight() {
  clearTimeout(midnight);
  const now = Date.now();
  midnight = setTimeout(renderToday, startOf(dayOf(now), 1).getTime() + 1000 - now);
}
