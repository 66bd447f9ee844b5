import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { shellParts } from '../../../../test/kit/shell-parts.ts';
import { message } from '../../../../test/kit/store.ts';
import type { Reminder } from '../../../shared/bridge/shell.ts';
import type { EventView } from '../../../shared/messages/views.ts';
import { createReminders } from './reminders.ts';

const NOW = new Date(2026, 2, 5, 9).getTime();
const DAY_MS = 86_400_000;

const event = (msgId: string, at = NOW, myStatus: 'no' | null = null) => ({
  msgId,
  at,
  answers: { counts: { going: 0, maybe: 0, no: 0 }, myStatus },
});
const EVENTS = [event('meeting'), event('declined', NOW, 'no'), event('slept through', NOW - 31 * 60_000)];
const CHANGED = [true, false].map(out =>
  message({ id: `out ${out}`, peerId: 'binh', out, edited: true, text: 'Trả khoá lúc 16h' }),
);
const task = (id: string) =>
  message({ id, peerId: 'binh', kind: 'task', task: { taskId: id, title: 'Bơm 5 kW' } });
CHANGED.push(task('renamed'), task('as it was'));

function reminders(t: TestContext, stored: Reminder[] = []) {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: NOW });
  const parts = shellParts({ flags: { 'notify.enabled': '0', 'notify.dnd': '00:00-23:59' } });
  let list = stored;
  const component = createReminders({
    ...parts,
    now: Date.now,
    store: {
      getReminders: () => list.toSorted((a, b) => a.at - b.at),
      addReminder: reminder => void list.push(reminder),
      removeReminder: id => {
        list = list.filter(reminder => reminder.id !== id);
      },
      getById: id =>
        CHANGED.find(changed => changed.id === id) ??
        (id === 'called off' || EVENTS.some(({ msgId }) => msgId === id)
          ? message({ id, kind: 'event', event: { eventId: id, title: id, at: NOW } })
          : undefined),
      getEvents: () => EVENTS as EventView[],
      getTitle: ({ id, task }) => (id === 'renamed' ? 'Bơm 7 kW' : task.title),
    },
    names: { chatName: id => id },
    arrivals: { bringUp: (id, isFirst = false) => void parts.events.push(['brought up', id, isFirst]) },
  });
  return { ...parts, ...component, bodies: () => parts.shown.map(({ body }) => body) };
}
const reminder = (text: string, at: number): Reminder => ({ id: text, text, at });

test('reminders missed while the program was closed fire at once, earliest first, whatever the settings', t => {
  const missed = [reminder('b', NOW - 1), reminder('c', NOW), reminder('a', NOW - DAY_MS)];
  const { arm, add, bodies } = reminders(t, missed);
  arm();
  for (const _ of missed) t.mock.timers.tick(1);
  assert.deepEqual(bodies(), ['a', 'b', 'c']);
  assert.deepEqual(add(null), []);
});

test('a far reminder fires at its time, and an earlier one added later comes first', t => {
  const { add, remove, bodies } = reminders(t);
  add({ at: NOW + 40 * DAY_MS, text: 'far' });
  add({ at: NOW + DAY_MS, text: 'near' });
  const [mistake] = add({ at: NOW + 1, text: 'mistake' });
  remove(mistake!.id);
  t.mock.timers.tick(DAY_MS);
  assert.deepEqual(bodies(), ['near']);
  for (let day = 1; day < 39; day++) t.mock.timers.tick(DAY_MS);
  assert.deepEqual(bodies(), ['near']);
  t.mock.timers.tick(DAY_MS);
  assert.deepEqual(bodies(), ['near', 'far']);
});

test('nobody is reminded of an event that was called off, or declined, or is over', t => {
  const stored = ['meeting', 'called off', 'declined', 'talk'].map(msgId => ({
    ...reminder(msgId, NOW),
    msgId,
  }));
  stored.push(
    { ...reminder('Coming up', NOW - 46 * 60_000), msgId: 'slept through' },
    { ...reminder('How was it?', NOW + 1), msgId: 'slept through' },
  );
  const { arm, bodies, shown } = reminders(t, stored);
  arm();
  for (const _ of stored) t.mock.timers.tick(1);
  assert.deepEqual(bodies(), ['meeting', 'talk', 'How was it?']);
  t.mock.timers.tick(DAY_MS);
  const outdated = shown.map(notice => notice.isOutdated!());
  assert.deepEqual(outdated, [true, false, false], 'where they can be shown only then');
});

test('a reminder opens its chat, and one without a real time or text is refused', async t => {
  const { add, shown, events } = reminders(t);
  for (const draft of [
    { at: Number.NaN, text: 'x' },
    { at: '9', text: 'x' },
    { at: 1, text: 5 },
  ])
    assert.deepEqual(add(draft), []);
  const [kept] = add({ at: NOW + 1, text: 'Họp', chatId: 'binh', msgId: 'meeting', extra: true });
  assert.deepEqual(kept, { id: kept!.id, at: NOW + 1, text: 'Họp', chatId: 'binh', msgId: 'meeting' });
  t.mock.timers.tick(1);
  await shown[0]?.click?.();
  assert.deepEqual(events, [
    ['onReminderFired', kept],
    ['brought up', 'meeting', false],
    ['raised'],
    ['brought up', 'meeting', true],
    ['onOpenChat', 'binh'],
  ]);

  add({ at: NOW + 2, text: 'Khám răng', chatId: 'self', msgId: 'meeting' });
  t.mock.timers.tick(1);
  await shown[1]?.click?.();
  assert.deepEqual(events.at(-1), ['onOpenDay', NOW], 'the personal calendar has no conversation');

  add({ at: NOW + 3, text: 'Trả lời', chatId: 'binh', msgId: 'question' });
  t.mock.timers.tick(1);
  assert.deepEqual(events.at(-1), ['brought up', 'question', false], 'for whoever is away');
  await shown[2]?.click?.();
  assert.deepEqual(events.slice(-2), [
    ['brought up', 'question', true],
    ['onOpenChat', 'binh'],
  ]);
});

test('a changed message says what it says now, and whose word it is', t => {
  const { add, bodies } = reminders(t);
  for (const msgId of CHANGED.map(({ id }) => id)) add({ at: NOW + 1, text: 'Trả khoá lúc 15h', msgId });
  for (const _ of CHANGED) t.mock.timers.tick(1);
  const said = ['You → binh: Trả khoá lúc 16h', 'binh: Trả khoá lúc 16h', 'binh: ✅ Bơm 7 kW'];
  assert.deepEqual(bodies(), [...said, 'Trả khoá lúc 15h']);
});
