import assert from 'node:assert/strict';
import { test } from 'node:test';
import '../../../../test/kit/page-texts.ts';
import type { JiraResult } from '../../../shared/jira.ts';

const { jiraLeft } = await import('./jira.ts');
const { createReading } = await import('./reading.ts');

test('an answer is shown only while nothing else was asked for', async () => {
  const reading = createReading<{ name: string }>();
  const answers: ((result: JiraResult<{ name: string }>) => void)[] = [];
  const ask = () => reading.read(() => new Promise(answer => answers.push(answer)));
  const first = ask();
  const second = ask();
  answers[1]!({ ok: true, name: 'Đợt 13' });
  assert.equal((await second)?.name, 'Đợt 13');
  answers[0]!({ ok: true, name: 'Đợt 12' });
  assert.equal(await first, null);
  assert.equal(reading.answer?.name, 'Đợt 13');

  const failing = ask();
  answers[2]!({ ok: false, error: 'timeout' });
  await failing;
  assert.deepEqual([reading.answer?.name, reading.error, reading.busy], ['Đợt 13', 'timeout', false]);

  const left = ask();
  jiraLeft();
  answers[3]!({ ok: true, name: 'of the Jira before' });
  await left;
  assert.deepEqual([reading.answer, reading.error, reading.busy], [null, null, false]);
});
