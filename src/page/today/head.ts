/** The top of the page: the date, the greeting, and the day in three figures. */
import type { DayNote } from '../../shared/calendar/day-notes.ts';
import { calBirthdayPeople, lunarFacts } from '../calendar/day-items.ts';
import type { Day } from '../calendar/days.ts';
import { dateLabel, lunarLabel, monthLabel, weekdayName } from '../calendar/labels.ts';
import { state } from '../state.ts';
import { fmtCount } from '../ui/format.ts';
import { type Html, html } from '../ui/html.ts';
import { type IconName, icon } from '../ui/icons.ts';
import { t } from '../ui/texts.ts';
import type { Counted, Overview } from './overview.ts';

const AFTERNOON = 11;
const EVENING = 18;
function greetingAt(now: number): string {
  const hour = new Date(now).getHours();
  const name = state.me?.name ?? '';
  if (hour < AFTERNOON) return t('today.greetMorning', { name });
  return t(hour < EVENING ? 'today.greetAfternoon' : 'today.greetEvening', { name });
}

export function headHtml({ now, today, events, tasks, overdue, unread }: Overview): Html {
  const lunar = lunarFacts(today);
  const counts = {
    events: fmtCount(events.length),
    tasks: fmtCount(tasks.length),
    unread: fmtCount(unread),
  };
  return html`
    <header class="today-head">
      ${leaf(today, lunar && lunarLabel(lunar.lunar))}
      <div class="today-words">
        <h1>${greetingAt(now)}</h1>
        <p>${t('today.summary', counts)}</p>
        ${chips(today, lunar?.notes ?? [])}
      </div>
      ${overdue > 0 && html`<button class="today-stamp" data-shows="tasks">${icon('clock-alert')}${t('today.overdueAlert', { n: fmtCount(overdue) })}</button>`}
    </header>
    <div class="card today-figures" role="group" aria-label="${t('today.summaryLabel')}">
      ${figure('calendar', counts.events, t('today.statEvents', counts))}
      ${figure('tasks', counts.tasks, t('today.statTasks', counts), overdue)}
      ${figure('chat', counts.unread, t('today.statUnread', counts))}
    </div>`;
}

/** The date, as on a calendar of which one leaf is torn off each day. */
function leaf(day: Day, lunar: string | null): Html {
  const label = [dateLabel(day), lunar].filter(Boolean).join(' · ');
  return html`
    <div class="today-leaf" role="img" aria-label="${label}" title="${label}">
      <span>${monthLabel(day)}</span><b>${day.d}</b><strong>${weekdayName(day)}</strong>${lunar && html`<small>${lunar}</small>`}
    </div>`;
}

const NOTE_LOOKS: Record<DayNote['type'], string> = {
  official: 'rest',
  folk: 'warn',
  social: 'ink',
  monthly: '',
};

function chips(day: Day, notes: DayNote[]): Html | false {
  const chip = (sign: IconName, look: string, text: string) =>
    html`<li class="chip ${look}">${icon(sign, 16)}<span class="ellipsis" title="${text}">${text}</span></li>`;
  const all = [
    ...calBirthdayPeople(day).map(({ name }) => chip('cake', 'warn', t('today.birthday', { name }))),
    ...notes.map(({ name, type }) => chip('calendar-heart', NOTE_LOOKS[type], name)),
  ];
  return all.length > 0 && html`<ul class="today-chips">${all}</ul>`;
}

const figure = (shows: Counted, count: string, text: string, late = 0): Html => html`
  <button data-shows="${shows}"><b>${count}</b><span>${text}</span>${late > 0 && html`<span class="badge seal">${fmtCount(late)}</span>`}</button>`;
