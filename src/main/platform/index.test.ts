import assert from 'node:assert/strict';
import { test } from 'node:test';
import { profileOf } from './index.ts';

test('a profile is one folder’s name, or none', () => {
  for (const [arg, name] of [
    ['--profile=an', 'an'],
    ['--profile=Bình An', 'Bình An'],
    ['--profile=an=x', 'an'],
    ['--profile=', ''],
    ['--profile=..', ''],
    ['--profile=../an', ''],
    ['--profile=a\\b', ''],
    ['--profile=C:', ''],
    ['--hidden', ''],
  ] as const)
    assert.equal(profileOf(['node', 'index.js', arg]), name, arg);
});
