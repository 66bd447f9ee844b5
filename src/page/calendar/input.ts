/** Clicks and keys in the calendar. */

import { list } from '../../shared/fields.ts';
import { answerEvent } from '../chat/event-answers.ts';
import { openChat, openChatAtMessage } from '../chat/open.ts';
import { openOwnTasks } from '../tasks/visit.ts';
import { on } from '../ui/on.ts';
import { walkRows } from '../ui/rows.ts';
import { keepWritten, recallValue } from '../ui/storage.ts';
import { typed } from '../ui/typed.ts';
import { calOpenContextMenu, calOpenCreate, calShift, editPlan, removeEvent, showDay } from './actions.ts';
import { calDateKey, type Day, dayAfter, dayOf, dayOfKey, weekdayOf } from './days.ts';
import { areDetailsOpen, showDetails, uncoverDays } from './details.ts';
import { eventsOnDay } from './events.ts';
import { addPlan, type PlanType, removePlan, tickPlan } from './plan.ts';
import { openSources } from './sources.ts';
import { type CalMode, changeView, endSearch, search, view } from './view.ts';

const planAt = (control: HTMLElement) => control.closest<HTMLElement>('[data-plan]')!.dataset.plan!;

const DEEDS: Record<string, (button: HTMLElement) => unknown> = {
  today: () => changeView({ calSelected: dayOf(Date.now()) }),
  previous: () => calShift(-1),
  next: () => calShift(1),
  sources: openSources,
  details: () => showDetails(!areDetailsOpen()),
  uncover: uncoverDays,
  create: () => calOpenCreate(),
  jira: () => openOwnTasks('jira'),
  'remove-event': button => removeEvent(button.closest<HTMLElement>('[data-event]')!.dataset.event!),
  'edit-plan': button => editPlan(planAt(button)),
  'remove-plan': button => removePlan(planAt(button)),
};

/** Listens once on the calendar's region, which outlives its redraws. */
export function bindCalMain(region: HTMLElement) {
  keepBegun();
  followDoubleClicks(region);
  on(region, 'click', {
    '[data-do]': button => DEEDS[button.dataset.do!]!(button),
    '[data-mode]': ({ dataset }) => changeView({ calMode: dataset.mode as CalMode, calModeBefore: null }),
    '[data-person]': ({ dataset }) => openChat(dataset.person!),
    '.event-rsvp-act': ({ dataset }) => {
      const event = eventsOnDay(view.calSelected).find(({ eventId }) => eventId === dataset.event);
      if (event) void answerEvent(event, dataset.status!);
    },
    '[data-at]': ({ dataset }) => showDay(dayOf(Number(dataset.at))),
    '[data-msg]': ({ dataset }) => openChatAtMessage(dataset.chat!, dataset.msg!),
    '[data-day]': ({ dataset }) => showDay(dayOfKey(dataset.day!)),
  });
  on(region, 'change', { '[data-plan] > .check': box => tickPlan(planAt(box)) });
  on(region, 'input', {
    '#calSearch': field => {
      const calQuery = typed(field as HTMLInputElement);
      if (calQuery) search(calQuery);
      else endSearch();
    },
  });
  on(region, 'submit', {
    '#calPlanForm': (form, event) => {
      event.preventDefault();
      takePlan(form as HTMLFormElement);
    },
  });
  region.addEventListener('keydown', event => event.key === 'Escape' && !event.isComposing && uncoverDays());
  walkRows(region, '.cal-row');
  on(region, 'keydown', {
    '[data-day]': (cell, event) => event.target === cell && walkDays(event),
  });

  const menuOf = (dayIn: (data: DOMStringMap) => Day) => (element: HTMLElement, event: MouseEvent) => {
    event.preventDefault();
    // The menu key has no place of its own.
    calOpenContextMenu(dayIn(element.dataset), element.dataset, event.button === 2 ? event : element);
  };
  on(region, 'contextmenu', {
    '[data-at]': menuOf(({ at }) => dayOf(Number(at))),
    '.cal-title': menuOf(() => view.calSelected),
    '[data-day]': menuOf(({ day }) => dayOfKey(day!)),
  });
}

/** A double click makes an event on the day that its first one chose; by the second, the side panel may lie there. */
function followDoubleClicks(region: HTMLElement) {
  let day: string | undefined;
  region.addEventListener(
    'click',
    ({ target }) => {
      day = (target as HTMLElement).closest<HTMLElement>('[data-day]')?.dataset.day;
    },
    true,
  );
  region.addEventListener('dblclick', () => day && calOpenCreate(dayOfKey(day)));
}

const BEGUN = 'talvero-calendar-begun';
/** What was begun on each day: somebody only looks something up on another one, or turns the computer off. */
const begun = new Map<string, string[]>();

const planFields = () => [
  ...document.querySelectorAll<HTMLInputElement | HTMLSelectElement>('#calPlanForm [name]'),
];

/** What is being written for today goes on with it, as it does at midnight: no day stands beside it. */
function keepBegun() {
  const today = calDateKey(dayOf(Date.now()));
  for (const [day, written] of list(recallValue(BEGUN)) as [string, string[]][])
    begun.set(day || today, written);
  keepWritten(BEGUN, () => {
    const day = document.getElementById('calSide')!.dataset.about;
    const written = planFields().map(({ value }) => value);
    return written[0]?.trim()
      ? [...begun, [day === calDateKey(view.calChosenOn) ? '' : day, written]]
      : [...begun];
  });
}

/** Leaves the note being written with its day, and shows the one that waits on the next. */
export function turnPlan(from: string | undefined, to: string) {
  if (from === to) return;
  const fields = planFields();
  const written = fields.map(({ value }) => value);
  if (from && written[0]!.trim()) begun.set(from, written);
  fields[0]!.closest('form')!.reset();
  for (const [i, value] of (begun.get(to) ?? []).entries()) fields[i]!.value = value;
  begun.delete(to);
}

function takePlan(form: HTMLFormElement) {
  const field = (name: string) => form.elements.namedItem(name) as HTMLInputElement;
  const title = typed(field('title')).trim();
  if (!title) return field('title').focus();
  const type = field('type').value as PlanType;
  addPlan(view.calSelected, { type, title, chatId: field('chat').value || null });
  form.reset();
  field('title').focus();
}

const STEPS: Record<string, (day: Day) => number> = {
  ArrowLeft: () => -1,
  ArrowRight: () => 1,
  ArrowUp: () => -7,
  ArrowDown: () => 7,
  Home: day => -weekdayOf(day),
  End: day => 6 - weekdayOf(day),
};

/** The arrow keys go from day to day, also into the next month; Enter shows what is on one. */
function walkDays(event: KeyboardEvent) {
  const day = view.calSelected;
  const step = STEPS[event.key];
  if (step) changeView({ calSelected: dayAfter(day, step(day)) });
  else if (event.key === 'PageUp') calShift(-1, day.d);
  else if (event.key === 'PageDown') calShift(1, day.d);
  else if (event.key === 'Enter' || event.key === ' ') showDay(day);
  else return;
  event.preventDefault();
  // The next frame draws it first.
  requestAnimationFrame(focusDay);
}

const focusDay = () => document.querySelector<HTMLElement>('#calBody [data-day][tabindex="0"]')?.focus();

/**
 * Whoever comes by keys goes on at the chosen day. Not at what is listed of one: the second Enter of somebody who presses it
 * twice would open that.
 */
export const goOn = () => document.activeElement!.matches(':focus-visible') && focusDay();
