import assert from 'node:assert/strict';
import { test } from 'node:test';
import { lookUp } from './texts.ts';

test('a text is found and filled', () => {
  const dicts = {
    vi: { hello: 'Chào {{name}}', empty: '' },
    en: {
      hello: 'Hello {{name}}',
      empty: 'x',
      only: '{{n}} of {{n}} {{m}}',
      days: '{{n:day|days}} ago',
      left: '{{n?Day|Days}} left',
    },
  };
  for (const [locale, key, values, wanted] of [
    ['vi', 'hello', { name: 'Bình' }, 'Chào Bình'],
    ['vi', 'empty', {}, ''], // an empty text is a text
    ['vi', 'only', { n: 3 }, '3 of 3 {{m}}'], // only in English; what has no value stays as written
    ['vi', 'no.such', {}, 'no.such'],
    ['en', 'days', { n: 1 }, '1 day ago'],
    ['en', 'days', { n: 21 }, '21 days ago'],
    ['en', 'left', { n: 1 }, 'Day left'],
    ['en', 'left', { n: 0 }, 'Days left'],
    ['en', 'hello', { name: '{{n}}', n: 1 }, 'Hello {{n}}'],
    ['de', 'hello', { name: null }, 'Hello null'],
    ['en', 'hello', { name: "$& $1 $'" }, "Hello $& $1 $'"], // a name is no pattern
  ] as const)
    assert.equal(lookUp(dicts, locale, key, values), wanted);
});
