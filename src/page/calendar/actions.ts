/** What can be done in the calendar, by click, key or menu. */

import { openEventModal } from '../chat/dialogs/event.ts';
import { openChatAtMessage } from '../chat/open.ts';
import { setRail } from '../shell/modes.ts';
import { API, findChat } from '../state.ts';
import { askModal, confirmModal } from '../ui/dialogs.ts';
import { openMenu, type Place } from '../ui/menu.ts';
import { t } from '../ui/texts.ts';
import { type Day, dayAfter, dayOf, isSameDay, startOf } from './days.ts';
import { showDetails } from './details.ts';
import { allEventsCache } from './events.ts';
import { addPlan, CAL_PLAN_TYPES, MAX_PLAN_TITLE, type PlanType, planItem, renamePlan } from './plan.ts';
import { changeView, endSearch, listStart, view } from './view.ts';

/** Selects a day that was pointed at. The rows of a list stay where they are, unless it begins only after that day. */
function choose(calSelected: Day) {
  const from = listStart();
  const isBefore = !view.calQuery && startOf(calSelected) < startOf(from);
  changeView({ calSelected, calListFrom: isBefore ? calSelected : from });
}

export function showDay(day: Day) {
  choose(day);
  showDetails();
}

/** Switches the window to the calendar and to the day of a time, with all that is on it. */
export async function openDay(at: number) {
  if (!(await setRail('calendar'))) return;
  endSearch();
  changeView({ calSelected: dayOf(at) });
  showDetails();
}

/** A week, a day or a month back or on; of another month its first day, or the given one as far as it has that many. */
export function calShift(direction: -1 | 1, dayOfMonth = 1) {
  const { calMode, calSelected: day } = view;
  const days = { week: 7, day: 1, month: 0, list: 0 }[calMode];
  const m = day.m + direction;
  const last = dayOf(startOf({ ...day, m: m + 1, d: 0 }));
  changeView({
    calSelected: days ? dayAfter(day, direction * days) : { ...last, d: Math.min(dayOfMonth, last.d) },
  });
}

const MORNING = 9;
/** In the morning of that day; today, once that is over, the dialog proposes an hour to come. */
export function calOpenCreate(day = view.calSelected) {
  const at = startOf(day).setHours(MORNING);
  const isMissed = at < Date.now() && isSameDay(day, dayOf(Date.now()));
  openEventModal({
    pickChat: true,
    at: isMissed ? undefined : at,
    created(at, chatId) {
      endSearch();
      view.calHidden.delete(chatId);
      choose(dayOf(at));
    },
  });
}

/** An event that only the user has; those of a conversation are taken back there. */
export async function removeEvent(msgId: string) {
  const text = t('cal.eventDelete');
  const event = allEventsCache.find(event => event.msgId === msgId);
  if (event && (await confirmModal({ title: text, desc: event.title, act: text, destroys: true })))
    await API.recall(msgId);
}

export async function editPlan(id: string) {
  const title = await askModal({
    title: t('cal.planEdit'),
    placeholder: t('cal.planPlaceholder'),
    value: planItem(id)?.title,
    maxLength: MAX_PLAN_TITLE,
    act: t('modal.save'),
  });
  if (title) renamePlan(id, title);
}

async function calAddQuickPlan(day: Day, type: PlanType) {
  const what = t('cal.planPlaceholder');
  const title = await askModal({
    title: t(`cal.type.${type}`),
    desc: what,
    placeholder: what,
    maxLength: MAX_PLAN_TITLE,
    act: t('cal.planAdd'),
  });
  if (!title) return;
  addPlan(day, { type, title, chatId: null });
  showDay(day);
}

/** The menu of a day, or of an event on it, which then names its message. */
export function calOpenContextMenu(day: Day, { chat, msg }: DOMStringMap, at: Place) {
  choose(day);
  openMenu(
    [
      { icon: 'calendar-plus', text: t('event.createLabel'), run: () => calOpenCreate(day) },
      'line',
      ...CAL_PLAN_TYPES.map(type => ({
        icon: PLAN_ICONS[type],
        text: t(`cal.type.${type}`),
        run: () => calAddQuickPlan(day, type),
      })),
      'line',
      {
        icon: 'calendar',
        text: t('cal.mode.day'),
        run() {
          changeView({ calSelected: day, calMode: 'day' });
          showDetails();
        },
      },
      findChat(chat) && {
        icon: 'message-square',
        text: t('cal.context.openChat'),
        run: () => openChatAtMessage(chat!, msg!),
      },
    ],
    at,
  );
}

const PLAN_ICONS = { note: 'sticky-note', talk: 'users', call: 'phone', remember: 'bookmark' } as const;
