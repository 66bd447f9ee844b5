/** The window's first column: one button for each mode, with what waits there. */
import type { TaskView } from '../../shared/messages/views.ts';
import { avatar, colorOf } from '../people.ts';
import { openDrawer } from '../settings/drawer.ts';
import { API, state, type WindowMode } from '../state.ts';
import { type Html, html } from '../ui/html.ts';
import { type IconName, icon } from '../ui/icons.ts';
import { everyFrame, on } from '../ui/on.ts';
import { render } from '../ui/render.ts';
import { t } from '../ui/texts.ts';
import { type Shown, setRail, shownNow } from './modes.ts';
import { toggleNight } from './theme.ts';
import './rail.css';

/** The rail's buttons from top to bottom. */
export const MODES = [
  { id: 'railToday', shows: 'today', icon: 'sun', title: 'rail.todayTitle' },
  { id: 'railChat', shows: 'chat', icon: 'message-square-text', title: 'rail.chatTitle' },
  { id: 'railTasks', shows: 'tasks', icon: 'list-todo', title: 'rail.tasksTitle' },
  { id: 'railCalendar', shows: 'calendar', icon: 'calendar-days', title: 'rail.calendarTitle' },
  { id: 'railSaved', shows: 'notes', icon: 'notebook-pen', title: 'rail.notesTitle' },
  { id: 'railAssistant', shows: 'assistant', icon: 'sparkles', title: 'rail.assistantTitle' },
  { id: 'railFiles', shows: 'files', icon: 'folder-open', title: 'rail.filesTitle' },
] as const satisfies { id: string; shows: Shown; icon: IconName; title: string }[];

let tasks: TaskView[] = [];

export function setUpRail() {
  const rail = document.getElementById('rail')!;
  drawRail();
  on(rail, 'click', {
    '[data-shows]': ({ dataset }) =>
      dataset.shows === 'assistant' ? setRail('chat', true) : setRail(dataset.shows as WindowMode),
    '#railNight': toggleNight,
    '#railAvatar': openDrawer,
  });
}

/** Redraws the rail in the next frame; called after unread counts, tasks or the own picture changed. */
export const updateRailBadges = everyFrame(drawRail);
/** Marks the button of what the window shows, at once. */
export const updateAssistantRailState = drawRail;

/** Loads the chat tasks anew, for the count of those that wait for this user. */
export async function refreshTasks() {
  tasks = await API.getTasks();
  updateRailBadges();
}

function drawRail() {
  const menu = t('rail.menuTitle');
  const night = t('rail.nightTitle');
  render(
    document.getElementById('rail')!,
    html`
      ${MODES.map(modeButton)}
      <div class="rail-gap"></div>
      <button class="rail-button" id="railNight" title="${night}" aria-label="${night}">${icon('moon')}</button>
      <button class="rail-button" id="railAvatar" title="${menu}" aria-label="${menu}">${
        state.me && avatar({ ...state.me, color: colorOf(state.me.deviceId) })
      }</button>
    `,
  );
}

function modeButton({ id, shows, title, icon: name }: (typeof MODES)[number]): Html {
  const waiting = shows === 'chat' ? unread() : shows === 'tasks' ? openTasks() : null;
  const label = waiting?.count ? `${t(title)} (${waiting.count})` : t(title);
  return html`
    <button class="rail-button" id="${id}" data-shows="${shows}" title="${t(title)}" aria-label="${label}"
      aria-current="${shows === shownNow() ? 'true' : 'false'}">
      ${icon(name)}${waiting?.count && html`<span class="badge ${waiting.isLate && 'seal'}">${waiting.count}</span>`}
    </button>`;
}

interface Waiting {
  /** Empty for none. */
  count: string;
  isLate?: boolean;
}

function unread(): Waiting {
  const count = state.chats.reduce((sum, chat) => sum + chat.unread, 0);
  return { count: count > 99 ? '99+' : String(count || '') };
}

/** The user's own open tasks; late as soon as one of them is overdue. */
function openTasks(): Waiting {
  const mine = tasks.filter(
    task => task.assignee === state.me?.deviceId && (task.status === 'open' || task.status === 'doing'),
  );
  return {
    count: String(mine.length || ''),
    isLate: mine.some(task => !!task.deadline && task.deadline < Date.now()),
  };
}
