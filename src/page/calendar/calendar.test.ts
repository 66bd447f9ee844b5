import assert from 'node:assert/strict';
import { test } from 'node:test';
import { withoutBrowser } from '../../../test/kit/browser.ts';
import { chatRecord } from '../../../test/kit/chat-record.ts';
import { openDemo } from '../../../test/kit/demo.ts';
import { eventually } from '../../../test/kit/eventually.ts';
import { jiraIssue } from '../../../test/kit/jira-server.ts';
import '../../../test/kit/page-texts.ts';
import { DAY_MS } from '../../shared/units.ts';
import { recallValue, remember } from '../ui/storage.ts';

remember(
  'talvero-calendar-view-state-v1',
  JSON.stringify({ mode: 'year', query: 'họp', selected: { y: 2026, m: 13, d: 1 }, hidden: ['g1'] }),
);
const kept = { id: 'p1', date: '2026-10-20', type: 'note', title: 'Gọi An', chatId: null, done: false };
remember('talvero-calendar-day-plan-v1', JSON.stringify([kept, { ...kept, title: '' }, null, 'x']));

const { dayOf, startOf, weekOf, weeksOfMonth } = await import('./days.ts');
const { changeView, view } = await import('./view.ts');
const { refreshEvents } = await import('./events.ts');
const { calMonthBodyHtml } = await import('./grids.ts');
const { calListBodyHtml } = await import('./event-rows.ts');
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
  assert.deepEqual([view.calMode, view.calQuery, view.calDetailsOpen], ['month', '', true]);
  assert.deepEqual(view.calSelected, dayOf(Date.now()));
  assert.deepEqual([...view.calHidden], ['g1']);
  remember('cut', '[{"id":');
  assert.equal(recallValue('cut'), null);
  const day = { y: 2026, m: 10, d: 20 };
  assert.deepEqual(planOn(day), [kept]);
  addPlan(day, { type: 'call', title: ` ${'x'.repeat(239)}👍`, chatId: null });
  assert.equal(planOn(day)[1]!.title, 'x'.repeat(239));
});

test('birthdays come back every year, the own one first', () => {
  state.me = { deviceId: 'me', name: 'An', bday: '01-03' } as NonNullable<typeof state.me>;
  state.chats = [
    chatRecord('b', { name: 'Bình', bday: '1-3-1990' }),
    chatRecord('c', { name: 'Chi', bday: '29-2' }),
    chatRecord('g', { name: 'Kế toán', kind: 'group', bday: '1-3' }),
  ];
  const born = (y: number, m: number, d: number) => calBirthdayPeople({ y, m, d }).map(({ id }) => id);
  assert.deepEqual(born(2027, 3, 1), ['me', 'b']);
  assert.deepEqual([born(2027, 2, 28), born(2028, 2, 29)], [[], ['c']]);
});

test('a month shows what fits into its days, and how much more there is', async () => {
  const at = (d: number, hour: number) => startOf({ y: 2026, m: 3, d }).setHours(hour);
  const event = (d: number, hour: number, chatId: string, title: string) => ({
    eventId: title,
    msgId: title,
    title,
    chatId,
    at: at(d, hour),
    createdBy: 'b',
    ts: 1,
  });
  const events = [
    ...[8, 9, 10].map(hour => event(1, hour, 'b', `Họp ${hour}`)), // a birthday, see above
    ...[8, 9, 10].map(hour => event(2, hour, 'b', `Họp ${hour}`)),
    event(3, 8, 'g1', 'Họp'), // of a hidden chat
    event(3, 9, 'b', 'Ăn trưa'), // which is not searched for
    event(3, 10, 'b', 'hop <b>'),
    { ...event(4, 8, 'b', 'Họp'), at: 1e300 },
  ];
  Object.assign((globalThis as any).talvero, { getEvents: async () => events });
  await refreshEvents();
  changeView({ calSelected: { y: 2026, m: 3, d: 1 }, calQuery: 'họp' });
  const days = calMonthBodyHtml().text.split('data-day="').slice(1);
  const shown = (day: string) => {
    const cell = days.find(text => text.startsWith(day))!;
    return [...cell.matchAll(/<\/b> ([^<]+)<\/button>|cal-more">([^<]+)/g)].map(
      ([, title, more]) => title ?? more,
    );
  };
  assert.deepEqual(shown('2026-03-01'), ['Họp 8', '+2 more']);
  assert.deepEqual(shown('2026-03-02'), ['Họp 8', 'Họp 9', '+1 more']);
  assert.deepEqual(shown('2026-03-03'), ['hop &lt;b&gt;']);
  for (const m of [3, 12]) {
    changeView({ calSelected: { y: 2026, m, d: 1 } });
    assert.equal(calListBodyHtml().text.match(/cal-row/g)?.length, 7, 'also what is over');
  }
  assert.match(calListBodyHtml().text, /Su, 01\/03\/2026/); // as days are written everywhere
  changeView({ calQuery: '10 hop' });
  assert.equal(calListBodyHtml().text.match(/cal-row/g)?.length, 2, 'words in any order');
  changeView({ calQuery: 'họp' });
  changeView({ calSelected: { y: 2026, m: 3, d: 1 } });

  const daily = (from: number, until: number) =>
    Array.from({ length: until - from }, (_, i) => event(from + i, 8, 'b', `Họp ${from + i}`));
  for (const [from, until, first, last] of [
    [-200, 200, -39, 40], // as many before the chosen day as from it on
    [-200, 11, -69, 10],
    [1, 200, 1, 80],
  ] as const) {
    events.splice(0, events.length, ...daily(from, until));
    await refreshEvents();
    const titles = [...calListBodyHtml().text.matchAll(/title="Họp (.*?)"/g)].map(([, day]) => Number(day));
    assert.deepEqual([titles[0], titles.at(-1), titles.length], [first, last, 80]);
  }

  events.splice(0, events.length, { ...event(1, 8, 'b', 'Họp'), title: 'Họp '.repeat(1_000_000) });
  await refreshEvents();
  assert.ok(calMonthBodyHtml().text.length < 100_000);
});

test('the keyboard comes back to the day that it left, and goes on beside a deleted note', {
  skip: withoutBrowser,
}, async t => {
  const page = await openDemo(t);
  await page.clock.setFixedTime(new Date('2027-01-31T10:00'));
  await page.click('#railCalendar');
  await page.fill('#calPlanForm [name="title"]', 'Call the bank');
  await page.keyboard.press('Enter');
  await page.focus('[data-day="2027-01-31"]');
  for (const [key, date] of [
    ['PageDown', '2027-02-28'],
    ['PageDown', '2027-03-28'],
    ['ArrowRight', '2027-03-29'],
    ['PageUp', '2027-02-28'],
    ['PageUp', '2027-01-28'],
    ['End', '2027-01-31'],
  ] as const) {
    await page.keyboard.press(key);
    await page.locator(`[data-day="${date}"]:focus`).waitFor();
  }
  await page.press('[data-do="remove-plan"]', 'Enter');
  await page.locator('#calPlanForm [name="title"]:focus').waitFor();
});

test('a day on which only Jira waits isn’t said to be free', async () => {
  const { applyIssues, ownIssues } = await import('../tasks/jira/issues.ts');
  const { calSideHtml } = await import('./side.ts');
  changeView({ calSelected: { y: 2026, m: 10, d: 17 } });
  const due = new Date(2026, 9, 17, 18).getTime();
  for (const [issues, told] of [
    [
      [jiraIssue({ due }), jiraIssue({ due, statusCat: 'done' }), jiraIssue()],
      /Tasks0\/0\s+1 task due in Jira/,
    ],
    [[jiraIssue({ due: due + DAY_MS })], /Tasks0\/0\s+No tasks due/],
  ] as const) {
    applyIssues({ issues: [...issues], total: issues.length });
    const [side, month] = [calSideHtml(), calMonthBodyHtml()].map(({ text }) => text.replace(/<[^>]*>/g, ''));
    assert.match(side!, told);
    assert.match(month!, /1 task\s/);
  }
  ownIssues.forget();
  await ownIssues.read(async () => ({ ok: false, error: 'network' }));
  assert.match(calSideHtml().text.replace(/<[^>]*>/g, ''), /Tasks0\/0\s+Jira · Cannot reach Jira/);
  ownIssues.forget();
});

test('in Vietnam, the month and the week name the holidays', { skip: withoutBrowser }, async t => {
  const page = await openDemo(t, [], { locale: 'vi-VN' });
  await page.clock.setFixedTime(new Date('2027-02-01T10:00'));
  await page.click('#railCalendar');
  for (const mode of ['month', 'week']) {
    await page.click(`[data-mode="${mode}"]`);
    const newYear = page.locator(`.${mode} [data-day="2027-02-06"]`);
    await newYear.getByText('Tết Nguyên Đán').waitFor();
    await newYear.getByText('1/1', { exact: true }).waitFor();
  }
});

test('the chosen day shows whether the keys are meant for it', { skip: withoutBrowser }, async t => {
  const page = await openDemo(t);
  await page.click('#railCalendar');
  const day = page.locator('.cal-day[aria-selected="true"]');
  const look = () => day.evaluate(cell => getComputedStyle(cell).backgroundColor);
  const before = await look();
  while (!(await day.evaluate(cell => cell === document.activeElement))) await page.keyboard.press('Tab');
  assert.notEqual(await look(), before);
});

test('with larger letters the weekend is seen beside its details', { skip: withoutBrowser }, async t => {
  const page = await openDemo(t, [], { viewport: { width: 1280, height: 800 } });
  await page.evaluate(() => {
    document.documentElement.style.zoom = '1.2';
  });
  await page.click('#railCalendar');
  const sunday = page.locator('.cal-week').first().locator('.cal-day').last();
  await sunday.click();
  const [day, panel] = [await sunday.boundingBox(), await page.locator('#calSide').boundingBox()];
  assert.ok(day!.x + day!.width <= panel!.x + 1, `${day!.x + day!.width} > ${panel!.x}`);
});

test('where the details of a day lie over others, they are soon put away', {
  skip: withoutBrowser,
}, async t => {
  const page = await openDemo(t, [], { viewport: { width: 1280, height: 800 } });
  await page.evaluate(() => {
    document.documentElement.style.zoom = '1.3';
  });
  await page.click('#railCalendar');
  const details = page.locator('#calSide');
  for (const leave of [
    () => page.keyboard.press('Escape'),
    () => details.getByRole('button', { name: 'Ẩn chi tiết ngày' }).click(),
  ]) {
    await page.locator('.cal-week').first().locator('.cal-day').nth(1).click();
    await details.waitFor();
    await leave();
    await details.waitFor({ state: 'hidden' });
  }
});

test('an event is proposed for an hour to come', { skip: withoutBrowser }, async t => {
  const page = await openDemo(t);
  for (const [now, proposed] of [
    ['2026-12-31T07:30', '31/12/2026 09:00'],
    ['2026-12-31T15:10', '31/12/2026 16:00'],
    ['2026-12-31T23:30', '01/01/2027 00:00'],
  ] as const) {
    await page.clock.setFixedTime(new Date(now));
    await page.click('#railCalendar');
    await page.click('.cal-where [data-do="today"]');
    await page.click('[data-do="create"]');
    assert.equal((await page.inputValue('[name="at"]')).split(', ')[1], proposed);
    await page.keyboard.press('Escape');
  }
});

test('an event is proposed for the chosen day, which is today on each day and after each start', {
  skip: withoutBrowser,
}, async t => {
  const page = await openDemo(t);
  const chosen = async (date: string) => {
    await page.locator(`[data-day="${date}"][aria-selected="true"]`).waitFor();
    for (const button of await page.locator('[data-do="create"]').all()) {
      await button.click();
      const [, day] = (await page.inputValue('[name="at"]')).split(', ');
      assert.equal(day, `${date.split('-').reverse().join('/')} 09:00`);
      await page.keyboard.press('Escape');
    }
  };
  await page.clock.setFixedTime(new Date('2026-12-30T07:30'));
  await page.click('#railCalendar');
  await page.click('[data-day="2026-12-10"]');
  await chosen('2026-12-10');
  await page.clock.setFixedTime(new Date('2026-12-31T07:30'));
  await page.evaluate(() => dispatchEvent(new Event('focus')));
  await chosen('2026-12-31');
  await page.clock.setFixedTime(new Date('2027-01-01T07:30'));
  await page.click('[data-day="2026-12-10"]'); // nothing was drawn since midnight
  await chosen('2026-12-10');
  await page.clock.setFixedTime(new Date('2026-12-31T07:30'));
  await page.reload();
  await page.click('#railCalendar');
  await chosen('2026-12-31');
});

test('a note that was begun waits on its day', { skip: withoutBrowser }, async t => {
  const page = await openDemo(t);
  const note = page.locator('#calPlanForm [name="title"]');
  const type = page.locator('#calPlanForm [name="type"]');
  const holds = (text: string) => eventually(async () => assert.equal(await note.inputValue(), text));
  await page.clock.setFixedTime(new Date('2027-01-05T10:00'));
  await page.click('#railCalendar');
  await note.fill('Đón chị Hoa');
  await type.selectOption('call');
  await page.click('[data-day="2027-01-08"]');
  await holds('');
  await note.fill('Họp');
  await note.press('Enter');
  await page.locator('.cal-plan', { hasText: 'Họp' }).waitFor();
  await page.click('[data-day="2027-01-05"]');
  await holds('Đón chị Hoa');
  assert.equal(await type.inputValue(), 'call');

  // Today goes on at midnight, and nobody has left it.
  await page.clock.setFixedTime(new Date('2027-01-06T00:01'));
  await page.evaluate(() => dispatchEvent(new Event('resize')));
  await page.locator('[data-day="2027-01-06"][aria-selected="true"]').waitFor();
  await holds('Đón chị Hoa');
  await note.press('Enter');
  await page.locator('.cal-plan', { hasText: 'Đón chị Hoa' }).waitFor();
  await page.click('[data-day="2027-01-05"]');
  await page.locator('[data-day="2027-01-05"][aria-selected="true"]').waitFor();
  await holds('');

  // Nor has whoever turns the computer off for the night.
  await note.fill('Gọi thợ điện');
  await page.click('[data-day="2027-01-06"]');
  await holds('');
  await note.fill('Mua bóng đèn');
  await page.clock.setFixedTime(new Date('2027-01-07T07:30'));
  await page.reload();
  await page.click('#railCalendar');
  await holds('Mua bóng đèn');
  await page.click('[data-day="2027-01-05"]');
  await holds('Gọi thợ điện');
});

test('a list says from which day on it is, and begins earlier for a new event', {
  skip: withoutBrowser,
}, async t => {
  const page = await openDemo(t);
  await page.clock.setFixedTime(new Date('2040-01-02T08:00'));
  await page.click('#railCalendar');
  const create = async (at: string, title: string) => {
    await page.click('.bar [data-do="create"]');
    await page.fill('[name="at"]', at);
    await page.fill('[name="name"]', title);
    await page.keyboard.press('Enter');
  };
  const isListed = async (from: string, titles: string[]) => {
    await page.getByRole('heading', { name: from, exact: true }).waitFor();
    const listed = page.locator('.cal-row b');
    await eventually(async () => assert.deepEqual(await listed.allTextContents(), titles));
  };
  await create('28/1 9h', 'Kiểm kho');
  await page.click('[data-day="2040-01-25"]');
  await page.click('[data-mode="list"]');
  await isListed('Sự kiện từ 25/1/2040', ['Kiểm kho']);
  await create('7/1 9h', 'Họp');
  await isListed('Sự kiện từ 7/1/2040', ['Họp', 'Kiểm kho']);
  await page.getByText('Kiểm kho').first().click();
  await page.locator('#calSide').getByText('Thứ Bảy, 28').waitFor();
  await isListed('Sự kiện từ 7/1/2040', ['Họp', 'Kiểm kho']);
  await page.fill('#calSearch', 'kiểm kho');
  await isListed('Tất cả sự kiện', ['Kiểm kho']);
  await page.fill('#calSearch', 'sinh nhật');
  await page.getByText('Sinh nhật, việc và ghi chú nằm ở “Tháng”').waitFor();
});

test('whoever has left a search or hidden a calendar reads that the day isn’t free', {
  skip: withoutBrowser,
}, async t => {
  const page = await openDemo(t);
  await page.clock.setFixedTime(new Date('2026-12-01T08:00'));
  await page.click('#railCalendar');
  const events = page.locator('#calSide section').filter({ hasText: 'Sự kiện' });
  const create = async (title: string) => {
    await page.click('#calSide [data-do="create"]');
    await page.fill('[name="name"]', title);
    await page.keyboard.press('Enter');
    await events.getByText(title).waitFor();
  };
  const hide = async () => {
    await page.click('[data-do="sources"]');
    await page.uncheck('.cal-source [data-chat="self"]');
    await page.keyboard.press('Escape');
  };
  await page.click('.cal-day[data-day$="-20"]');
  await create('Hoa Phat');
  await page.fill('#calSearch', 'minh long');
  await page.click('[data-mode="month"]');
  await events.getByText('1 sự kiện bị ẩn vì đang tìm kiếm', { exact: true }).waitFor();
  await create('Bao An');
  await events.getByText('Hoa Phat').waitFor();
  await hide();
  await events.getByText('2 sự kiện đang ẩn trong “Các lịch”', { exact: true }).waitFor();
  await page.setViewportSize({ width: 1120, height: 740 });
  await eventually(async () => assert.equal(await page.locator('.cal-sources').innerText(), '(1/2)'));
  await page.click('[data-mode="day"]');
  await page.locator('#calBody').getByText('2 sự kiện đang ẩn trong “Các lịch”').waitFor();
  await create('Chi Mai');
  await events.getByText('Bao An').waitFor();
});
