import assert from 'node:assert/strict';
import { test } from 'node:test';
import { shellParts } from '../../../../test/kit/shell-parts.ts';
import { changeNotifySettings, inDnd } from './notify-settings.ts';

test('quiet hours', () => {
  for (const [range, time, quiet] of [
    ['22:00-07:00', '21:59', false],
    ['22:00-07:00', '22:00', true],
    ['22:00-07:00', '06:59', true],
    ['22:00-07:00', '07:00', false],
    ['09:00-17:00', '09:00', true],
    ['09:00-17:00', '17:00', false],
    ['08:00-08:00', '08:00', false],
    ['', '12:00', false],
    ['9:00-17:00', '12:00', false],
    ['09:00 - 17:00', '12:00', false],
  ] as const)
    assert.equal(inDnd(range, new Date(`2026-03-05T${time}`)), quiet, `${time} in "${range}"`);
});

test('only values of the right type change the settings', () => {
  const { flags } = shellParts();
  const settings = changeNotifySettings(flags, {
    enabled: '0',
    sound: false,
    dnd: '22:00-07:00',
    other: true,
  });
  assert.deepEqual(settings, {
    enabled: true,
    sound: false,
    hideContent: false,
    dnd: '22:00-07:00',
    briefing: true,
  });
  assert.equal(changeNotifySettings(flags, { dnd: '' }).dnd, '');
  assert.equal(changeNotifySettings(flags, null).sound, false);
});
