import assert from 'node:assert/strict';
import { test } from 'node:test';
import '../../../test/kit/page-texts.ts';
import { DAY_MS } from '../../shared/units.ts';

const { ageOf } = await import('./facts.ts');

test('a document of another year, also of one to come, has its date', () => {
  for (const [days, age] of [
    [3, '3 days ago'],
    [-0.5, 'just now'], // the clock of a server
    [400, undefined],
    [-400, undefined],
  ] as const) {
    const ts = Date.now() - days * DAY_MS;
    assert.equal(ageOf(ts), age ?? new Date(ts).toLocaleDateString('en-GB'));
  }
});
