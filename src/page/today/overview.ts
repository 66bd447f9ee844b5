/** What today holds, counted from what the page knows already. */
import { isOverdue } from '../../shared/messages/tasks.ts';
import { dayAfter, dayOf } from '../calendar/days.ts';
import { eventsOnDay } from '../calendar/events.ts';
import { sortedChats } from '../chat/list/order.ts';
import { isPerson, lastActivity } from '../people.ts';
import { type ChatRecord, state } from '../state.ts';
import { allTasksCache } from '../tasks/all-tasks.ts';
import { isWaitingForMe, jiraAsTask } from '../tasks/hub-task.ts';
import { jiraIssues, unreadIssues } from '../tasks/jira/issues.ts';

const DAYS_AHEAD = 7;

/** The screens that hold what is counted here. */
export type Counted = 'calendar' | 'tasks' | 'jira' | 'chat';

export type Overview = ReturnType<typeof overviewAt>;

export function overviewAt(now: number) {
  const today = dayOf(now);
  const tasks = allTasksCache.filter(isWaitingForMe);
  const inbox = unreadChats();
  return {
    now,
    today,
    events: eventsOnDay(today),
    upcoming: Array.from({ length: DAYS_AHEAD }, (_, i) => eventsOnDay(dayAfter(today, i + 1))).flat(),
    tasks,
    overdue: tasks.filter(task => isOverdue(task, now)).length,
    jira: jiraIssues().map(jiraAsTask).filter(isWaitingForMe),
    unreadJira: unreadIssues(),
    inbox,
    unread: inbox.reduce((sum, chat) => sum + chat.unread, 0),
    online: sortedChats().filter(chat => isPerson(chat) && chat.online),
  };
}

/** Those in which the user was mentioned first, then the latest. */
function unreadChats(): ChatRecord[] {
  return state.chats
    .filter(chat => chat.unread > 0 && chat.kind !== 'note')
    .sort((a, b) => Number(!!b.mention) - Number(!!a.mention) || lastActivity(b) - lastActivity(a));
}
