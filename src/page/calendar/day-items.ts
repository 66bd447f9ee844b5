/** What else belongs to a day: birthdays, tasks that are due, and in Vietnam its lunar date. */
import { bdayToday } from '../../shared/birthday.ts';
import { type DayNote, getDayNotes } from '../../shared/calendar/day-notes.ts';
import { type LunarDate, solarToLunar } from '../../shared/calendar/lunar.ts';
import type { JiraIssue } from '../../shared/jira.ts';
import type { TaskView } from '../../shared/messages/views.ts';
import { colorOf, isPerson } from '../people.ts';
import { type ChatRecord, state } from '../state.ts';
import { allTasksCache } from '../tasks/all-tasks.ts';
import { jiraIssues } from '../tasks/jira/issues.ts';
import { currentLocale } from '../ui/texts.ts';
import { type Day, sortedIntoDays, startOf } from './days.ts';

export type BirthdayPerson = Pick<ChatRecord, 'id' | 'name' | 'color'> & Partial<ChatRecord>;

/** Whose birthday it is, the user first; nobody is asked for the year. */
export function calBirthdayPeople(day: Day): BirthdayPerson[] {
  const date = startOf(day);
  const isBorn = ({ bday }: { bday?: string }) => bdayToday(bday, date);
  const { me } = state;
  const self = me && { ...me, id: me.deviceId, color: colorOf(me.deviceId) };
  return [
    ...(self && isBorn(self) ? [self] : []),
    ...state.chats.filter(chat => isPerson(chat) && isBorn(chat)),
  ];
}

const dueOn = sortedIntoDays<TaskView>(({ deadline }) => deadline);
/** What is due on a day, also when it is done. */
export const calTasksOn = (day: Day): TaskView[] =>
  dueOn(allTasksCache, day).filter(({ status }) => status !== 'cancelled');

const issuesOn = sortedIntoDays<JiraIssue>(({ due }) => due);
/** How many issues of Jira the user still has to do by the end of a day. */
export const calIssuesDue = (day: Day): number =>
  issuesOn(jiraIssues(), day).filter(({ statusCat }) => statusCat !== 'done').length;
export const calDueCount = (day: Day): number => calTasksOn(day).length + calIssuesDue(day);

/** Only where people live by the lunar calendar, too. */
export function lunarFacts({ d, m, y }: Day): { lunar: LunarDate; notes: DayNote[] } | null {
  if (currentLocale !== 'vi') return null;
  const lunar = solarToLunar(d, m, y);
  return { lunar, notes: getDayNotes(d, m, lunar) };
}
