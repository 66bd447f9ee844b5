/** The four cards: what the day brings, who waits for an answer, what is to be done, and who is there. */
import { isOverdue } from '../../shared/messages/tasks.ts';
import { type EventView, isOver, type TaskView } from '../../shared/messages/views.ts';
import { eventPlace } from '../calendar/event-rows.ts';
import { prioChip, statusLabel } from '../chat/cards/task.ts';
import { inviteButton } from '../chat/list/invite.ts';
import { chatMark, lastLine } from '../chat/list/list.ts';
import {
  avatar,
  chatNameOf,
  codeMark,
  codesOfNamesakes,
  isPerson,
  nameApart,
  nameWithCake,
} from '../people.ts';
import { type ChatRecord, findChat, state } from '../state.ts';
import type { HubTask } from '../tasks/hub-task.ts';
import { fmtCount, fmtDateTime } from '../ui/format.ts';
import { type Html, html } from '../ui/html.ts';
import { type IconName, icon } from '../ui/icons.ts';
import { t } from '../ui/texts.ts';
import type { Counted, Overview } from './overview.ts';

const MOST_UPCOMING = 4;
const MOST_ROWS = 6;
const MOST_PEOPLE = 24;

export const cardsHtml = (overview: Overview): Html => html`
  <div class="today-cards">
    ${agenda(overview)}${inbox(overview)}${tasks(overview)}${online(overview)}
  </div>`;

interface Link {
  shows: Counted;
  text: string;
}

const todaySection = (sign: IconName, title: string, body: Html, count: number, action?: Link): Html => html`
  <section class="card today-card">
    <header>
      ${icon(sign)}<h2>${title}</h2>${count > 0 && html`<span class="badge neutral">${fmtCount(count)}</span>`}
      ${action && html`<button class="today-link" data-shows="${action.shows}">${action.text}</button>`}
    </header>
    ${body}
  </section>`;

/** The rows, or the words for none. */
const rowsOr = (none: string, rows: Html[]): Html =>
  rows.length ? html`${rows}` : html`<p class="today-none">${none}</p>`;

function agenda({ events, upcoming, now }: Overview): Html {
  const row = (event: EventView) => eventRow(event, now);
  const body = html`
    ${rowsOr(t('today.agendaEmpty'), events.map(row))}
    ${upcoming.length > 0 && html`<h3 class="section-label">${t('today.upcoming')}</h3>${upcoming.slice(0, MOST_UPCOMING).map(row)}`}`;
  return todaySection('calendar-days', t('today.agenda'), body, events.length, {
    shows: 'calendar',
    text: t('today.openCalendar'),
  });
}

function eventRow(event: EventView, now: number): Html {
  const isPast = isOver(event, now);
  const sign = isPast ? 'calendar-check' : 'calendar';
  const { at, answers } = event;
  const isDeclined = answers.myStatus === 'no';
  const look = [isPast && 'over', isDeclined && 'declined'].filter(Boolean).join(' ');
  const about = [isDeclined && t('event.rsvpNo'), eventPlace(event)].filter(Boolean).join(' · ');
  return itemRow(event, { sign, look, time: at, about, day: at });
}

function taskItemHtml(task: TaskView, now: number): Html {
  const about = [chatNameOf(task.chatId), statusLabel(task.status)].join(' · ');
  const look = isOverdue(task, now) && 'overdue';
  return itemRow(task, { sign: 'square-check', look, time: task.deadline, about, mark: prioChip(task) });
}

/** A press leads to its message; the personal calendar has no conversation to open, but days. */
const itemRow = (
  { chatId, msgId, title }: EventView | TaskView,
  {
    sign,
    look,
    time,
    about,
    day,
    mark,
  }: {
    sign: IconName;
    look: string | false;
    time?: number;
    about: string;
    day?: number;
    mark?: Html | false;
  },
): Html => html`
  <button class="row ${look}" data-key="${msgId}" data-chat="${chatId}" data-message="${msgId}" data-at="${day}" ${!findChat(chatId) && !day && 'disabled'}>
    ${icon(sign)}
    <span class="row-text">
      <span class="ellipsis" title="${title}">${title}</span>
      <span class="meta ellipsis" title="${about}">${time && html`<b>${fmtDateTime(time)}</b> · `}${about}</span>
    </span>
    ${mark}
  </button>`;

const inbox = ({ inbox }: Overview): Html =>
  todaySection(
    'inbox',
    t('today.inbox'),
    rowsOr(t('today.inboxEmpty'), inbox.slice(0, MOST_ROWS).map(inboxRow)),
    inbox.length,
    { shows: 'chat', text: t('today.openChat') },
  );

function inboxRow(chat: ChatRecord): Html {
  const { id, bday } = chat;
  const name = nameApart(chat);
  return html`
    <button class="row" data-key="${id}" data-chat="${id}">
      ${avatar(chat)}
      <span class="row-text">
        <span class="ellipsis" title="${name}">${nameWithCake({ name, bday })}</span>
        <span class="meta ellipsis">${lastLine(chat)}</span>
      </span>
      ${chatMark(chat)}
    </button>`;
}

function tasks({ tasks, jira, unreadJira, now }: Overview): Html {
  const n = tasks.length;
  const rows = tasks.slice(0, MOST_ROWS).map(task => taskItemHtml(task, now));
  const body = html`
    ${(jira.length || unreadJira) && !n ? '' : rowsOr(t('today.tasksEmpty'), rows)}
    ${n > MOST_ROWS && html`<button class="today-link" data-shows="tasks">${t('today.viewAll', { n: fmtCount(n) })}</button>`}
    ${jira.length > 0 && jiraLink(jira, now)}
    ${unreadJira && html`<button class="today-link" data-shows="jira">${unreadJira}</button>`}`;
  return todaySection('list-todo', t('today.tasks'), body, n, { shows: 'tasks', text: t('today.openTasks') });
}

/** Issues of Jira are listed among the tasks only, but nobody should believe that there are none. */
function jiraLink(issues: HubTask[], now: number): Html {
  const late = issues.filter(issue => isOverdue(issue, now)).length;
  return html`<button class="today-link" data-shows="jira">${t('today.jiraTasks', { n: fmtCount(issues.length) })}${
    late > 0 &&
    html` <span class="badge seal" title="${t('today.overdueAlert', { n: fmtCount(late) })}">${fmtCount(late)}</span>`
  }</button>`;
}

function online({ online }: Overview): Html {
  const isAlone = !state.chats.some(isPerson);
  const codes = codesOfNamesakes();
  const people = online.slice(0, MOST_PEOPLE).map(
    chat => html`
      <button class="row" data-key="${chat.id}" data-chat="${chat.id}">
        ${avatar(chat)}<span class="ellipsis" title="${chat.name}">${nameWithCake(chat)} ${codeMark(chat.id, codes)}</span>
      </button>`,
  );
  const body = html`
    <div class="today-people">${rowsOr(t(isAlone ? 'today.onlineEmpty' : 'today.onlineNone'), people)}</div>
    ${inviteButton()}`;
  return todaySection('users', t('today.online'), body, online.length);
}
