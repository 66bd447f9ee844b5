import assert from 'node:assert/strict';
import { test } from 'node:test';
import { shellParts } from '../../../../test/kit/shell-parts.ts';
import type { JiraIssue } from '../../../shared/jira.ts';
import type { EventView, TaskView } from '../../../shared/messages/views.ts';
import { createBriefing } from './briefing.ts';

const MONDAY = new Date(2026, 2, 2, 8, 30);
const at = (hour: number, day = 2) => new Date(2026, 2, day, hour).getTime();
const task = (fields: Partial<TaskView>) =>
  ({ assignee: 'me', status: 'open', deadline: at(17), ...fields }) as TaskView;

const busy = {
  events: [{ at: at(0) }, { at: at(0, 3) }, { at: at(23, 1) }] as EventView[],
  tasks: [
    task({}),
    task({ status: 'doing', deadline: at(9, 1) }),
    task({ status: 'done' }),
    task({ assignee: 'binh' }),
    task({ deadline: undefined }),
    task({ deadline: at(0, 3) }),
  ],
  issues: [
    { key: 'A-1', summary: '', statusCat: 'new', due: at(18) },
    { key: 'A-2', summary: '', statusCat: 'done', due: at(18) },
    { key: 'A-3', summary: '', statusCat: 'new' },
  ] as JiraIssue[],
};

function briefing(now = MONDAY, flags: Record<string, string> = {}, day = busy) {
  const parts = shellParts({ now: now.getTime(), flags });
  const component = createBriefing({
    ...parts,
    store: { getEvents: () => day.events, getTasks: () => day.tasks },
    jira: { issues: () => day.issues },
  });
  return { ...parts, ...component };
}

test('the briefing counts what today holds, once a day', async () => {
  const { fire, shown, flags, events, clock } = briefing();
  fire();
  fire();
  assert.deepEqual(
    shown.map(({ body }) => body),
    ['1 event · 3 tasks due'],
  );
  assert.equal(flags.getFlag('notify.briefingDay'), '2026-3-2');
  await shown[0]?.click?.();
  assert.deepEqual(events.at(-1), ['onOpenToday']);
  assert.equal(shown[0]?.isOutdated?.(), false);
  clock.now = at(0, 3);
  assert.equal(shown[0]?.isOutdated?.(), true);
});

test('without a briefing the day stays unmarked, so that it can still come', () => {
  const free = { events: [], tasks: [], issues: [] };
  for (const [why, now, settings, day] of [
    ['too early', new Date(2026, 2, 2, 8, 29)],
    ['from noon on', new Date(2026, 2, 2, 12)],
    ['on a Saturday', new Date(2026, 2, 7, 9)],
    ['quiet hours', MONDAY, { 'notify.dnd': '08:00-09:00' }],
    ['notices off', MONDAY, { 'notify.enabled': '0' }],
    ['briefing off', MONDAY, { 'notify.briefing': '0' }],
    ['nothing to tell', MONDAY, {}, free],
  ] as [string, Date, Record<string, string>?, typeof busy?][]) {
    const { fire, shown, flags } = briefing(now, settings, day);
    fire();
    assert.equal(shown.length, 0, why);
    assert.equal(flags.getFlag('notify.briefingDay'), undefined, why);
  }
});

test('it comes at half past eight, also the next morning', t => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { arm, clock, shown } = briefing(new Date(2026, 2, 2, 8));
  const pass = (ms: number) => {
    clock.now += ms;
    t.mock.timers.tick(ms);
  };
  arm();
  pass(29 * 60_000);
  assert.equal(shown.length, 0);
  pass(60_000);
  assert.equal(shown.length, 1);
  pass(86_400_000);
  assert.equal(shown.length, 2);
});
