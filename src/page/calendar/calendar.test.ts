import assert from 'node:assert/strict';
import { test } from 'node:test';
import '../../../test/kit/page-texts.ts';
import { remember } from '../ui/storage.ts';

remember(
  'talvero-calendar-view-state-v1',
  JSON.stringify({ mode: 'year', query: 'họp', selected: { y: 2026, m: 13, d: 1 }, hidden: ['g1'] }),
);
const kept = { id: 'p1', date: '2026-10-20', type: 'note', title: 'Gọi An', chatId: null, done: false };
remember('talvero-calendar-day-plan-v1', JSON.stringify([kept, { ...kept, title: '' }, null, 'x']));

const { dayOf, weekOf, weeksOfMonth } = await import('./days.ts');
const { view } = await import('./view.ts');
const { addPlan, planOn } = await import('./plan.ts');
const { calBirthdayPeople } = await import('./day-items.ts');
const { state } = await import('../state.ts');

test('a month has the weeks that it needs, and five at least', () => {
  const shown = (y: number, m: number) => {
    const days = weeksOfMonth({ y, m }).flat();
    return [days.length, days[0]!.d, days.at(-1)!.d];
  };
  assert.deepEqual(shown(2021, 2), [35, 1, 7]); // four weeks from Monday on
  assert.deepEqual(shown(2026, 10), [35, 28, 1]);
  assert.deepEqual(shown(2026, 8), [42, 27, 6]); // 31 days from Saturday on
  assert.deepEqual(weekOf({ y: 2026, m: 1, d: 4 })[0], { y: 2025, m: 12, d: 29 });
});

test('what was stored and makes no sense is left out', () => {
  assert.deepEqual([view.calMode, view.calQuery, view.calDetailsOpen], ['month', 'họp', true]);
  assert.deepEqual(view.calSelected, dayOf(Date.now()));
  assert.deepEqual([...view.calHidden], ['g1']);
  const day = { y: 2026, m: 10, d: 20 };
  assert.deepEqual(planOn(day), [kept]);
  addPlan(day, { type: 'call', title: ` ${'x'.repeat(300)}`, chatId: null });
  assert.equal(planOn(day)[1]!.title.length, 240);
});

test('birthdays come back every year, the own one first', () => {
  const person = {
    kind: 'person',
    color: 0,
    online: false,
    unread: 0,
    messages: null,
    preview: null,
  } as const;
  state.me = { deviceId: 'me', name: 'An', bday: '01-03' } as NonNullable<typeof state.me>;
  state.chats = [
    { ...person, id: 'b', name: 'Bình', bday: '1-3-1990' },
    { ...person, id: 'c', name: 'Chi', bday: '29-2' },
    { ...person, id: 'g', name: 'Kế toán', kind: 'group', bday: '1-3' },
  ];
  const born = (y: number, m: number, d: number) => calBirthdayPeople({ y, m, d }).map(({ id }) => id);
  assert.deepEqual(born(2027, 3, 1), ['me', 'b']);
  assert.deepEqual([born(2027, 2, 28), born(2028, 2, 29)], [[], ['c']]);
});
