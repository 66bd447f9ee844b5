import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bridgeObject } from './object.ts';

/** Operations and streams of each group: how many there are so far, and how many once every area is built. */
const GROUPS: Record<string, { now: [number, number]; all: [number, number] }> = {
  talvero: { now: [123, 28], all: [123, 28] },
  'talvero.ai': { now: [16, 2], all: [16, 2] },
  'talvero.ocr': { now: [2, 0], all: [2, 0] },
  'talvero.fm': { now: [37, 2], all: [37, 2] },
  'talvero.fm.convert': { now: [6, 1], all: [6, 1] },
  'talvero.fm.recv': { now: [6, 0], all: [6, 0] },
  'talvero.fm.ai': { now: [2, 1], all: [2, 1] },
  'talvero.fm.index': { now: [6, 1], all: [6, 1] },
  'talvero.fm.share': { now: [14, 2], all: [14, 2] },
  'talvero.fm.remote': { now: [12, 1], all: [12, 1] },
};
const AT_ONCE = ['getLocaleData', 'getPathForFile'];

test('the page finds every entry of the areas that are built, each in its group', () => {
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
  for (const group of new Set([...Object.keys(found), ...Object.keys(GROUPS)]))
    assert.deepEqual(found[group] ?? [0, 0], GROUPS[group]?.now, group);
  for (const name of AT_ONCE) assert.ok(name in talvero, name);

  const whole = (i: 0 | 1) => Object.values(GROUPS).reduce((sum, { all }) => sum + all[i], 0);
  assert.deepEqual([whole(0), AT_ONCE.length, whole(1)], [224, 2, 38]);
});
