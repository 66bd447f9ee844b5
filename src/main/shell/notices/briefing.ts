import { DAY_MS } from '../../../shared/units.ts';
import type { JiraRefresh } from '../../jira/refresh.ts';
import type { Store } from '../../store/store.ts';
import { createAlarm } from './alarm.ts';
import { openWork } from './due.ts';
import type { Announcer } from './notices.ts';

const FROM_MINUTE = 8 * 60 + 30;
const UNTIL_MINUTE = 12 * 60;
const SHOWN = 'notify.briefingDay';

/** One notice each working morning: what today holds. */
export function createBriefing(
  deps: Announcer & {
    store: Pick<Store, 'getEvents' | 'getTasks'>;
    jira: Pick<JiraRefresh, 'issues'>;
  },
) {
  const alarm = createAlarm(deps.now);

  /** Waits for the next 08:30. */
  function arm() {
    const now = deps.now();
    const next = new Date(now);
    next.setHours(0, FROM_MINUTE, 0, 0);
    if (next.getTime() <= now) next.setDate(next.getDate() + 1);
    alarm.set(next.getTime(), () => {
      fire();
      arm();
    });
  }

  /** Shows the briefing unless it isn't the time for it, was shown today, or has nothing to tell. */
  function fire() {
    const now = new Date(deps.now());
    const minute = now.getHours() * 60 + now.getMinutes();
    const weekend = now.getDay() === 0 || now.getDay() === 6;
    if (weekend || minute < FROM_MINUTE || minute >= UNTIL_MINUTE) return;
    if (deps.flags.getFlag(SHOWN) === dayKey(now)) return;
    if (!deps.notices.settings().briefing || !deps.notices.welcome()) return;

    const { events, tasks } = count(now);
    if (!events && !tasks) return;
    deps.flags.setFlag(SHOWN, dayKey(now));
    deps.notices.raise({
      title: deps.t('notify.briefingTitle'),
      body: deps.t('notify.briefingBody', { events, tasks }),
      open: () => deps.toPage.onOpenToday(),
      isOutdated: () => dayKey(new Date(deps.now())) !== dayKey(now),
    });
  }

  function count(now: Date) {
    const start = new Date(now).setHours(0, 0, 0, 0);
    const end = start + DAY_MS;
    const { store, jira, getSelf } = deps;
    const events = store.getEvents().filter(({ at }) => at >= start && at < end);
    const work = openWork(store.getTasks(), jira.issues(), getSelf().deviceId);
    return { events: events.length, tasks: work.filter(({ deadline }) => deadline < end).length };
  }

  return { arm, fire, stop: alarm.stop };
}

/** The local date, as "2026-1-5". */
const dayKey = (date: Date) => `${date.getFullYear()}-${date.getMonth() + 1}-${date.getDate()}`;
