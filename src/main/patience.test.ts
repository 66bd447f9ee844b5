import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { eventually } from '../../test/kit/eventually.ts';
import { within } from './patience.ts';

test('the time is over also when memory was freed meanwhile', async () => {
  setFlagsFromString('--expose-gc');
  let isOver = false;
  within(100, new AbortController().signal).addEventListener('abort', () => {
    isOver = true;
  });
  await pause(10);
  runInNewContext('gc')();
  await eventually(() => assert.ok(isOver));
});
