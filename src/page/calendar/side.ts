/** The side panel: everything about the selected day. */
import type { DayNote } from '../../shared/calendar/day-notes.ts';
import { SELF_CHAT_ID } from '../../shared/messages/chats.ts';
import type { EventView, TaskView } from '../../shared/messages/views.ts';
import { answerButtons } from '../chat/cards/event.ts';
import { statusLabel } from '../chat/cards/task.ts';
import { avatar, codesOfNamesakes, hasColleagues, nameApart, nameWithCode } from '../people.ts';
import { findChat, state } from '../state.ts';
import { unreadIssues } from '../tasks/jira/issues.ts';
import { namesHtml } from '../tasks/rows.ts';
import { figure } from '../ui/controls.ts';
import { fmtTime } from '../ui/format.ts';
import { type Html, html } from '../ui/html.ts';
import { icon, iconButton } from '../ui/icons.ts';
import { t, textOf } from '../ui/texts.ts';
import { calActivityForDay } from './activity.ts';
import { type BirthdayPerson, calBirthdayPeople, calIssuesDue, calTasksOn, lunarFacts } from './day-items.ts';
import { eventPlace, leftOutText } from './event-rows.ts';
import { calColorOf, dateLabel, lunarLabel } from './labels.ts';
import { CAL_PLAN_TYPES, MAX_PLAN_TITLE, type PlanItem, planOn } from './plan.ts';
import { calEventsOn, view } from './view.ts';

export function calSideHtml(): Html {
  const day = view.calSelected;
  const events = calEventsOn(day);
  const leftOut = [leftOutText()].filter(Boolean).map(text => html`<p class="meta">${text}</p>`);
  const people = calBirthdayPeople(day);
  const tasks = calTasksOn(day);
  const plan = planOn(day);
  return html`
    <div>
      ${iconButton('x', t('cal.details.hide'), html`data-do="uncover"`)}
      <h2 class="cal-date">${dateLabel(day)}</h2>
      ${lunarLine(lunarFacts(day))}
    </div>
    ${activity()}
    ${section(t('cal.birthdayTitle'), people.map(birthdayRow), t('cal.noBirthdays'))}
    ${section(t('calendar.eventsHeading'), [...events.map(eventItem), ...leftOut], t('calendar.noEvents'))}
    ${section(t('cal.tasksTitle'), tasks.map(taskRow), t('cal.noTasks'), {
      done: tasks.filter(({ status }) => status === 'done').length,
      title: t('cal.tasksRatio'),
      elsewhere: issuesLink(calIssuesDue(day)),
    })}
    ${section(t('cal.planTitle'), plan.map(planRow), t('cal.planEmpty'), {
      done: plan.filter(({ done }) => done).length,
      above: planForm(),
    })}
    <button class="button" data-do="create">${icon('calendar-plus', 16)}${t('cal.addOnDay')}</button>
  `;
}

/** Rows below a heading, with how many of them are done and what there is elsewhere, or the words for none. */
function section(
  heading: string,
  rows: Html[],
  none: string,
  about: { done?: number; title?: string; above?: Html; elsewhere?: Html | null } = {},
): Html {
  const { done, title, above, elsewhere } = about;
  return html`
    <section>
      <h3 class="section-label">${heading}${done !== undefined && html`<span title="${title}">${done}/${rows.length}</span>`}</h3>
      ${above}
      ${rows.length || elsewhere ? rows : html`<p class="meta">${none}</p>`}${elsewhere}
    </section>`;
}

const noteHtml = ({ name, type }: DayNote) => html`<span class="cal-note ${type}">${name}</span>`;
const lunarLine = (facts: ReturnType<typeof lunarFacts>): Html | null =>
  facts && html`<p class="cal-lunar"><span>${lunarLabel(facts.lunar)}</span>${facts.notes.map(noteHtml)}</p>`;

function activity(): Html {
  const { chats, messages, calls } = calActivityForDay(view.calSelected);
  return html`
    <dl class="figures cal-activity" aria-label="${t('cal.activityTitle')}" title="${t('cal.activityTitle')}. ${t('cal.activityHint')}">
      ${figure(chats, t('cal.activityChats', { chats }))}${figure(messages, t('cal.activityMessages', { messages }))}${figure(calls, t('cal.activityCalls', { calls }))}
    </dl>`;
}

const birthdayRow = (person: BirthdayPerson): Html => html`
  <button class="row cal-person" data-key="${person.id}" data-person="${person.id}" ${person.id === state.me?.deviceId && 'disabled'}>
    ${avatar(person)}<span class="ellipsis" title="${nameApart(person)}">${nameApart(person)}${person.id === state.me?.deviceId && ` · ${t('cal.birthdayMe')}`}</span>
  </button>`;

function eventItem(event: EventView): Html {
  const { chatId, msgId, title, at } = event;
  const chat = findChat(chatId);
  const isOwn = chatId === SELF_CHAT_ID; // nobody else is asked to come
  return html`
    <article class="cal-event" data-key="${msgId}" data-event="${msgId}" style="--source: ${calColorOf(chatId)}">
      <span class="cal-dot"></span>
      <h4><time>${fmtTime(at)}</time>${
        // The personal calendar has no conversation to open.
        chat
          ? html`<button class="cal-title" data-chat="${chatId}" data-msg="${msgId}" title="${t('cal.context.openChat')}">${title}</button>`
          : html`<span class="cal-title">${title}</span>`
      }${
        isOwn &&
        iconButton('trash-2', t('cal.eventDelete'), html`data-do="remove-event"`, { look: 'small', size: 14 })
      }</h4>
      <p class="meta">${eventPlace(event)}</p>
      ${!isOwn && html`<div class="cal-answers">${answerButtons(event.eventId, event.answers, chat?.left)}</div>`}
    </article>`;
}

function taskRow(task: TaskView): Html {
  const { taskId, chatId, msgId, title, status, deadline } = task;
  return html`
  <button class="row cal-task" data-key="${taskId}" data-task data-chat="${chatId}" data-msg="${msgId}" title="${t('cal.context.openChat')}" ${!findChat(chatId) && 'disabled'}>
    ${icon(status === 'done' ? 'check' : 'list-todo', 18)}
    <span class="row-text">
      <span class="ellipsis" title="${title}">${title}</span>
      <span class="task-facts meta">${fmtTime(deadline!)}<span class="unseen">${statusLabel(status)}</span>${namesHtml(task)}</span>
    </span>
  </button>`;
}

/** Issues of Jira are listed among the tasks only, but nobody should believe that there are none. */
function issuesLink(n: number): Html | null {
  const text = n > 0 ? t('cal.jiraDue', { n }) : unreadIssues();
  return text ? html`<button class="cal-link" data-do="jira">${text}</button>` : null;
}

/** A line to write in; what else can be said about it comes with the first letter. */
function planForm(): Html {
  const what = t('cal.planPlaceholder');
  const chats = state.chats.filter(hasColleagues);
  const codes = codesOfNamesakes();
  return html`
    <form id="calPlanForm">
      <input class="input" name="title" maxlength="${MAX_PLAN_TITLE}" placeholder="${what}" aria-label="${what}" autocomplete="off">
      <div class="cal-plan-more">
        <select class="input" name="type" aria-label="${t('cal.planType')}">${CAL_PLAN_TYPES.map(
          type => html`<option value="${type}">${t(`cal.type.${type}`)}</option>`,
        )}</select>
        <select class="input" name="chat" aria-label="${t('cal.linkChat')}"><option value="">${t('cal.noLink')}</option>${chats
          .toSorted((a, b) => a.name.localeCompare(b.name, 'vi'))
          .map(
            chat =>
              html`<option data-key="${chat.id}" value="${chat.id}">${nameWithCode(chat, codes)}</option>`,
          )}</select>
        <button class="button soft">${t('cal.planAdd')}</button>
      </div>
    </form>`;
}

function planRow({ id, type, title, chatId, done }: PlanItem): Html {
  const chat = findChat(chatId);
  const tick = t(done ? 'cal.planUndo' : 'cal.planDone');
  return html`
    <div class="cal-plan ${done && 'done'}" data-key="${id}" data-plan="${id}">
      <input class="check" type="checkbox" ${done && 'checked'} title="${tick}" aria-label="${tick}: ${title}">
      <span class="row-text">
        <span class="cal-plan-title selectable">${title}</span>
        <span class="cal-plan-about meta">${textOf(`cal.type.${type}`)}${
          chat &&
          html` · <button class="cal-link ellipsis" data-person="${chat.id}" title="${nameApart(chat)}">${nameApart(chat)}</button>`
        }</span>
      </span>
      ${iconButton('pencil', t('cal.planEdit'), html`data-do="edit-plan"`, { look: 'small', size: 14 })}
      ${iconButton('trash-2', t('cal.planDelete'), html`data-do="remove-plan"`, { look: 'small', size: 14 })}
    </div>`;
}
