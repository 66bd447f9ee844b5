import assert from 'node:assert/strict';
import { test } from 'node:test';
import { withoutBrowser } from '../../../test/kit/browser.ts';
import { chatRecord as chat } from '../../../test/kit/chat-record.ts';
import { openDemo } from '../../../test/kit/demo.ts';
import '../../../test/kit/page-texts.ts';
import type { ChatRecord } from '../state.ts';

const { refreshEvents } = await import('../calendar/events.ts');
const { state } = await import('../state.ts');
const { tasksRead } = await import('../tasks/all-tasks.ts');
const { cardsHtml } = await import('./cards.ts');
const { headHtml } = await import('./head.ts');
const { overviewAt } = await import('./overview.ts');

/** On a Tuesday, or so many days later. */
const at = (days: number, hours = 0, minutes = 0, seconds = 0) =>
  new Date(2026, 9, 20 + days, hours, minutes, seconds).getTime();

const last = (ts: number) => ({ preview: { kind: 'text', text: 'x', ts } as ChatRecord['preview'] });

state.me = { deviceId: 'me', name: 'Châu' } as typeof state.me;
state.chats = [
  chat('an', { unread: 1, online: true, ...last(at(0, 8)) }),
  chat('binh', { unread: 2, ...last(at(0, 9)) }),
  chat('group', { kind: 'group', unread: 8, mention: true, online: true, ...last(at(-1)) }),
  chat('note:1', { kind: 'note', unread: 4 }),
  chat('read', { online: true }),
];
const event = (title: string, time: number, chatId = 'an') => ({
  title,
  msgId: title,
  chatId,
  at: time,
  answers: {},
});
const task = (taskId: string, deadline?: number, more = {}) => ({
  taskId,
  title: taskId,
  msgId: taskId,
  chatId: 'an',
  assignee: 'me',
  status: 'open',
  deadline,
  ...more,
});
Object.assign((globalThis as any).talvero, {
  getEvents: async () => [
    event('yesterday', at(0) - 1),
    event('midnight', at(0)),
    event('nine', at(0, 9), 'self'),
    event('tomorrow', at(1)),
    event('last', at(8) - 1),
    event('too late', at(8)),
  ],
  getTasks: async () => [
    task('some day'),
    task('next', at(1)),
    task('late', at(0, 8), { status: 'doing', priority: 'urgent' }),
    task('done', at(0, 8), { status: 'done' }),
    task("Bình's", at(0, 8), { assignee: 'binh' }),
    ...[2, 3, 4, 5, 6].map(day => task(`day ${day}`, at(day))),
  ],
});
await Promise.all([refreshEvents(), tasksRead()]);

test('today holds what begins, is due, and waits', () => {
  const { events, upcoming, tasks, overdue, inbox, unread, online } = overviewAt(at(0, 9));
  const titles = (list: readonly { title: string }[]) => list.map(({ title }) => title).join();
  assert.equal(titles(events), 'midnight,nine');
  assert.equal(titles(upcoming), 'tomorrow,last');
  assert.equal(titles(tasks), 'late,next,day 2,day 3,day 4,day 5,day 6,some day');
  assert.deepEqual([overdue, unread], [1, 11]);
  assert.equal(inbox.map(({ id }) => id).join(), 'group,binh,an');
  assert.deepEqual(online.map(({ id }) => id).sort(), ['an', 'read']);
  assert.equal(overviewAt(at(1)).events[0]!.title, 'tomorrow');
});

test('a figure has the word that fits it', () => {
  const figures = (time: number) => headHtml(overviewAt(time)).text.match(/(?<=<b>)\d+<\/b><span>[^<]*/g);
  assert.deepEqual(
    [at(0, 9), at(1)].map(time => figures(time)![0]),
    ['2</b><span>Events today', '1</b><span>Event today'],
  );
});

test('the page greets by the hour', () => {
  for (const [time, greeting] of [
    [at(0, 10, 59), 'Good morning'],
    [at(0, 11), 'Good afternoon'],
    [at(0, 17, 59), 'Good afternoon'],
    [at(0, 18), 'Good evening'],
  ] as const)
    assert.match(headHtml(overviewAt(time)).text, new RegExp(`${greeting}, Châu`));
});

test('an event is over half an hour after its beginning; the first tasks lead to the others', () => {
  const shown = (time: number) => cardsHtml(overviewAt(time)).text;
  const row = (time: number) => /<button class="row ([^"]*)" data-key="nine"[^>]*/.exec(shown(time))!;
  assert.equal(row(at(0, 9, 30))[1], '');
  assert.equal(row(at(0, 9, 30, 1))[1], 'over');
  assert.equal(shown(at(0, 9)).match(/data-key="(late|next|day|some)/g)!.length, 6);
  assert.match(shown(at(0, 9)), /View all \(8\)/);
  assert.equal(/data-key="late".*?<\/button>/s.exec(shown(at(0, 9)))![0].match(/Urgent/g)?.length, 1);
});

test('who has nothing to do here but in Jira hears so', async () => {
  const { applyIssues, ownIssues } = await import('../tasks/jira/issues.ts');
  const issue = (key: string, due?: number, statusCat = 'new') => ({ key, summary: key, due, statusCat });
  const words = () => cardsHtml(overviewAt(at(0, 9))).text.replace(/<[^>]*>/g, '');
  applyIssues({
    issues: [issue('K-1', at(-1)), issue('K-2'), issue('K-3', at(-1), 'done')],
    total: 3,
  } as never);
  assert.match(words(), /View all \(8\)\s*2 tasks are waiting in Jira 1/);
  const { me } = state;
  state.me = { deviceId: 'new', name: 'Lan' } as typeof state.me;
  assert.match(words(), /2 tasks are waiting in Jira/);
  assert.doesNotMatch(words(), /No pending tasks/);
  applyIssues({ issues: [], total: 0 } as never);
  assert.match(words(), /No pending tasks/);
  ownIssues.forget();
  const asked = ownIssues.read(async () => ({ ok: false, error: 'unauthorized' }));
  assert.match(words(), /Loading issues from Jira/);
  assert.doesNotMatch(words(), /No pending tasks/);
  await asked;
  assert.match(words(), /Jira · Wrong credentials/);
  assert.doesNotMatch(words(), /No pending tasks/);
  ownIssues.forget();
  state.me = me;
});

test('an event of the personal calendar, which has no conversation, opens its day', {
  skip: withoutBrowser,
}, async t => {
  const page = await openDemo(t);
  await page.click('#railToday');
  const event = page.locator('#todayView [data-chat="self"]').last();
  const title = await event.locator('.ellipsis').first().textContent();
  await event.click();
  await page.locator('#calSide .cal-event').getByText(title!).waitFor();
});

test('an event that was declined in its chat is struck out', { skip: withoutBrowser }, async t => {
  const page = await openDemo(t);
  await page.click('#railToday');
  await page.locator('#todayView [data-at]:not([data-chat="self"])').first().click();
  await page.locator('#messages [data-status="no"]').last().click();
  await page.click('#railToday');
  await page.locator('#todayView .declined').waitFor();
});
