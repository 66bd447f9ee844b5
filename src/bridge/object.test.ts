import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bridgeObject } from './object.ts';

/** Operations and streams of each group. */
const GROUPS: Record<string, [number, number]> = {
  talvero: [123, 28],
  'talvero.ai': [16, 2],
  'talvero.ocr': [2, 0],
  'talvero.fm': [37, 2],
  'talvero.fm.convert': [6, 1],
  'talvero.fm.recv': [6, 0],
  'talvero.fm.ai': [2, 1],
  'talvero.fm.index': [6, 1],
  'talvero.fm.share': [14, 2],
  'talvero.fm.remote': [12, 1],
};
const AT_ONCE = ['getLocaleData', 'getPathForFile'];

test('the page finds every entry, each in its group', () => {
  const found: Record<string, [number, number]> = {};
  function count(members: object, group: string) {
    const counts: [number, number] = [0, 0];
    for (const [name, member] of Object.entries(members)) {
      if (typeof member === 'object') count(member, `${group}.${name}`);
      else if (!AT_ONCE.includes(name)) counts[name.startsWith('on') ? 1 : 0]++;
    }
    found[group] = counts;
  }
  const talvero = bridgeObject({
    call: async () => {},
    listen: () => () => {},
    listening() {},
    localeData: () => ({ locale: 'vi', dicts: {} }),
    pathForFile: () => '',
  });
  count(talvero, 'talvero');
  assert.deepEqual(found, GROUPS);
  for (const name of AT_ONCE) assert.ok(name in talvero, name);
});
