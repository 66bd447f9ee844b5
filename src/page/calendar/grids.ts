/** The month and the week: one cell for each day. */
import { isFeast } from '../../shared/calendar/day-notes.ts';
import { type Html, html } from '../ui/html.ts';
import { type IconName, icon } from '../ui/icons.ts';
import { t } from '../ui/texts.ts';
import { calBirthdayPeople, calDueCount, lunarFacts } from './day-items.ts';
import { calDateKey, type Day, dayOf, isSameDay, weekdayOf, weekOf, weeksOfMonth } from './days.ts';
import { calChipHtml } from './event-rows.ts';
import { dayLabel, WEEKDAYS, weekdayName } from './labels.ts';
import { planOn } from './plan.ts';
import { calTitle } from './toolbar.ts';
import { calEventsOn, view } from './view.ts';

const isWeekend = (weekday: number) => weekday > 4;

/** The selected day takes the Tab key, and from there the arrow keys go to the others. */
function cell(day: Day, content: Html, look = ''): Html {
  const isSelected = isSameDay(day, view.calSelected);
  const isToday = isSameDay(day, dayOf(Date.now()));
  const classes = [look, isToday && 'today', isWeekend(weekdayOf(day)) && 'weekend'].filter(Boolean);
  return html`<div class="cal-day ${classes.join(' ')}" role="gridcell" data-day="${calDateKey(day)}" title="${dayLabel(day)}"
    tabindex="${isSelected ? 0 : -1}" aria-selected="${String(isSelected)}" ${isToday && html`aria-current="date"`}>${content}</div>`;
}

const grid = (look: string, rows: Html): Html =>
  html`<div class="cal-grid ${look}" role="grid" aria-label="${calTitle()}">${rows}</div>`;
const week = (cells: Html[]): Html => html`<div class="cal-week" role="row">${cells}</div>`;

export const calMonthBodyHtml = (): Html =>
  grid(
    'month',
    html`
      <div class="cal-weekdays" role="row">${WEEKDAYS.map(
        (name, weekday) =>
          html`<span class="ellipsis ${isWeekend(weekday) && 'weekend'}" role="columnheader">${name}</span>`,
      )}</div>
      ${weeksOfMonth(view.calSelected).map(days => week(days.map(monthCell)))}
    `,
  );

function monthCell(day: Day): Html {
  const feast = feastOf(day);
  const marks = marksOf(day);
  const events = calEventsOn(day);
  const chips = events.slice(0, feast || marks.length ? 1 : 2);
  const rest = events.length - chips.length;
  return cell(
    day,
    html`
      <div class="cal-head"><b>${day.d}</b>${lunarDay(day)}</div>
      ${feast}
      ${marks.length > 0 && html`<div class="cal-marks">${marks}</div>`}
      ${chips.map(calChipHtml)}
      ${rest > 0 && html`<div class="cal-more">${t('cal.more', { n: rest })}</div>`}
    `,
    day.m === view.calSelected.m ? '' : 'other',
  );
}

function feastOf(day: Day): Html | null {
  const feast = lunarFacts(day)?.notes.find(isFeast);
  return feast
    ? html`<div class="cal-feast ${feast.type} ellipsis" title="${feast.name}">${feast.name}</div>`
    : null;
}

function lunarDay(day: Day): Html | null {
  const lunar = lunarFacts(day)?.lunar;
  return lunar ? html`<span>${lunar.day}${lunar.day === 1 && `/${lunar.month}`}</span>` : null;
}

/** Birthdays, tasks and notes of a day in one line: the first in words, the others as numbers. */
function marksOf(day: Day): Html[] {
  const people = calBirthdayPeople(day).map(({ name }) => name);
  const tasks = calDueCount(day);
  const notes = planOn(day).length;
  const marks: [IconName, number, string, string][] = [
    ['cake', people.length, people[0] ?? '', people.join(', ')],
    ['list-todo', tasks, t('cal.dayTasksCount', { n: tasks }), t('cal.tasksTitle')],
    ['sticky-note', notes, t('cal.dayPlanCount', { n: notes }), t('cal.planTitle')],
  ];
  return marks
    .filter(([, count]) => count)
    .map(([name, count, words, title], i) => {
      const more = name === 'cake' && count > 1 && html`<span>+${count - 1}</span>`;
      return html`<span class="cal-mark" title="${title}">${icon(name, 14)}<span class="ellipsis">${i ? count : words}</span>${more}</span>`;
    });
}

export const calWeekBodyHtml = (): Html => grid('week', week(weekOf(view.calSelected).map(weekColumn)));

function weekColumn(day: Day): Html {
  const people = calBirthdayPeople(day).map(({ name }) => name);
  const tasks = calDueCount(day);
  const sign = (name: IconName, title: string, text: unknown = '') =>
    html`<span class="cal-mark" title="${title}">${icon(name, 14)}${text}</span>`;
  return cell(
    day,
    html`
      <div class="cal-head"><span class="cal-weekday">${weekdayName(day)}</span><b>${day.d}</b>${lunarDay(day)}</div>
      ${feastOf(day)}
      <div class="cal-marks">
        ${people.length > 0 && sign('cake', people.join(', '))}
        ${planOn(day).length > 0 && sign('sticky-note', t('cal.planTitle'))}
        ${tasks > 0 && sign('list-todo', t('cal.tasksTitle'), tasks)}
      </div>
      ${calEventsOn(day).map(calChipHtml)}
    `,
  );
}
