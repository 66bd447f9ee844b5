/** The events of every chat, with what else belongs to a day. */
import { listen } from '../shell/events.ts';
import { addScreen } from '../shell/modes.ts';
import { API, messageChanged, state, stateChanged } from '../state.ts';
import { jiraChanged } from '../tasks/jira/jira.ts';
import { type Html, html } from '../ui/html.ts';
import { everyFrame } from '../ui/on.ts';
import { render } from '../ui/render.ts';
import { passFocusOn, watchAim } from '../ui/rows.ts';
import { typed } from '../ui/typed.ts';
import { openDay } from './actions.ts';
import { calRefreshActivity } from './activity.ts';
import { calDateKey, type Day, dayOf, isSameDay } from './days.ts';
import { areDetailsOpen, leaveDetails } from './details.ts';
import { calDayBodyHtml, calListBodyHtml } from './event-rows.ts';
import { followEvents, refreshEvents } from './events.ts';
import { calMonthBodyHtml, calWeekBodyHtml } from './grids.ts';
import { bindCalMain, goOn, turnPlan } from './input.ts';
import { calSideHtml } from './side.ts';
import { calTitle, toolbarHtml } from './toolbar.ts';
import { type CalMode, calendarChanged, changeView, endSearch, listStart, view } from './view.ts';
import './calendar.css';
import './side.css';

export function setUpCalendar() {
  const region = document.getElementById('calendarView')!;
  render(
    region,
    html`
      <div class="bar" id="calBar"></div>
      <div id="calMain"><div id="calBody"></div><aside id="calSide"></aside></div>`,
  );
  bindCalMain(region);
  followEvents(watchAim(region, refreshEvents));
  listen(API.onOpenDay, openDay);
  const redraw = everyFrame(renderCalendarView);
  stateChanged.on(redraw);
  calendarChanged.on(redraw);
  jiraChanged.on(redraw);
  addEventListener('resize', redraw); // the panel may have less room
  addEventListener('focus', redraw); // it may be tomorrow
  messageChanged.on(() => state.railMode === 'calendar' && calRefreshActivity());
  addScreen('calendar', {
    show() {
      void refreshEvents(); // for the answers that have come meanwhile
      counted = null;
      renderCalendarView();
    },
    hide() {
      leaveDetails();
      endSearch();
    },
    goOn,
  });
}

const BODIES: Record<CalMode, () => Html> = {
  month: calMonthBodyHtml,
  week: calWeekBodyHtml,
  day: calDayBodyHtml,
  list: calListBodyHtml,
};

/** The day whose activity was asked for. */
let counted: Day | null = null;

function renderCalendarView() {
  if (state.railMode !== 'calendar') return;
  followToday();
  const { calMode, calQuery, calSelected } = view;
  const body = document.getElementById('calBody')!;
  const side = document.getElementById('calSide')!;
  render(document.getElementById('calBar')!, toolbarHtml());
  // The user's text may stand there in another spelling of the same letters.
  const search = document.getElementById('calSearch') as HTMLInputElement;
  if (typed(search) !== calQuery) search.value = calQuery;
  render(body, BODIES[calMode]());
  const shown = calMode === 'list' ? calDateKey(listStart()) : calTitle();
  beginAtTop(body, [calMode, shown, calQuery].join());
  side.hidden = !areDetailsOpen();
  if (side.hidden) return;
  passFocusOn(
    '#calSide *',
    () => render(side, calSideHtml()),
    () => side.querySelector('#calPlanForm [name="title"]'),
  );
  turnPlan(side.dataset.about, calDateKey(calSelected));
  beginAtTop(side, calDateKey(calSelected));
  if (counted && isSameDay(counted, calSelected)) return;
  counted = calSelected;
  void calRefreshActivity();
}

/** What is about something else than before is read from its beginning; what was found, from what is still to come. */
function beginAtTop(element: HTMLElement, about: string) {
  if (element.dataset.about === about) return;
  element.dataset.about = about;
  element.scrollTop = 0;
  element.querySelector('.cal-row[tabindex="0"]')?.scrollIntoView({ block: 'center' });
}

/** Each day begins with itself: by then, nobody remembers what was looked up on the last one. */
function followToday() {
  const before = view.calChosenOn;
  const today = dayOf(Date.now());
  if (isSameDay(before, today)) return;
  const { dataset } = document.getElementById('calSide')!;
  if (dataset.about === calDateKey(before)) dataset.about = calDateKey(today); // with what is being written there
  changeView({ calSelected: today });
}
