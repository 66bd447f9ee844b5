/*
 * Holds the arithmetic of the Jira pages to fixed tables: durations read from text and written
 * back, a sprint's health and percentages, and the sorting of issues into columns. The sprint's
 * figures get the current time as an argument, so no clock is mocked. `issue` and `done` build the
 * input from the kit's issue.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { jiraIssue } from '../../../../test/kit/jira-server.ts';
import type { SprintIssue } from '../../../shared/jira.ts';
import { durationText, parseDuration } from './durations.ts';
import { columnize, type SprintHealth, sprintFigures } from './sprint-figures.ts';

test('time spent is read as people write it', () => {
  // A day counts 8 hours and a week 5 days, so 1d 4h is 12 h or 43,200 s. 40 hours still pass, but
  // 40:01 gives null. 0.5m rounds up to a minute; 0.4m would round to none and gives null.
  for (const [seconds, texts] of [
    [5_400, ['1h 30m', '1H30M', '1h and 30m', '1h; 30m', '1h, 30m', '1:30', '1.5h', '1,5h']],
    [3_900, ['1:5']],
    [43_200, ['1d 4h']],
    [60, ['0.5m', '1m']],
    [144_000, ['5d', '1w', '40h', '40:00']],
    [null, ['30', '1h abc', '1hour', '90s', '1h,30m', '1:60', '0:00', '40:01', '0.4m', '1w 1m']],
    [null, ['', ' ', ';', 'h', '1.5.2h', '.5h']],
  ] as const)
    for (const text of texts) assert.equal(parseDuration(text), seconds, `"${text}"`);
  // Seconds are rounded to whole minutes: 7,170 s are 119.5 minutes, so 2h. Hours aren't gathered
  // into days.
  for (const [seconds, text] of [
    [5_400, '1h 30m'],
    [90_000, '25h'],
    [89, '1m'],
    [7_170, '2h'],
    [29, '0m'],
    [-5, '0m'],
    [undefined, '0m'],
  ] as const)
    assert.equal(durationText(seconds), text);
});

const DAY = 86_400_000;
const issue = (fields: Partial<SprintIssue> = {}): SprintIssue => ({
  ...jiraIssue(),
  statusId: '1',
  ...fields,
});
const done = (points?: number) => issue({ statusCat: 'done', points, assignee: 'An' });

test('a sprint is judged by what is done of it in how much of its time', () => {
  const sprint = { start: 0.5 * DAY, end: 14.5 * DAY };
  // 13 of 39 points are done, which is 33 %; 8 of 14 days are 57 %.
  const third = [done(13), issue({ points: 26 })];
  for (const [why, issues, days, health, daysLeft] of [
    ['a third done in more than half', third, 8, 'atRisk', 6],
    ['nothing done', [issue()], 8, 'behind', 6],
    ['all done', [done()], 8, 'ahead', 6],
    ['before it begins', [issue()], -1, 'notStarted', 15],
    ['after its end', third, 15, 'overdue', 0],
    ['after its end, all done', [done()], 15, 'onTrack', 0],
  ] as [string, SprintIssue[], number, SprintHealth, number][]) {
    // The sprint starts at half a day, so `days` counts from its start.
    const figures = sprintFigures(issues, sprint, (days + 0.5) * DAY);
    assert.deepEqual([figures.health, figures.daysLeft], [health, daysLeft], why);
  }
  const { pctDone, timePct, byAssignee } = sprintFigures(third, sprint, 8.5 * DAY);
  assert.deepEqual([pctDone, timePct, byAssignee.map(({ name }) => name)], [33, 57, ['', 'An']]);
  assert.equal(sprintFigures([], { start: DAY }, 0).health, 'unknown');
});

test('each issue stands in one column', () => {
  const columns = [
    { name: 'Cần làm', statusIds: ['1', '2'] },
    { name: 'Xong', statusIds: ['2'] },
  ];
  // Status 2 belongs to both columns, and the first of them takes the issue.
  const sorted = columnize(columns, [issue({ statusId: '2' }), issue({ statusId: '' }), issue()]);
  assert.deepEqual([sorted.columns.map(({ issues }) => issues.length), sorted.other.length], [[2, 0], 1]);
});
