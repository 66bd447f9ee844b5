import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bridgeObject } from './object.ts';

test('what stands in a group is asked and heard by its full name, and only `fm` is left again', async () => {
  const told: unknown[] = [];
  const talvero = bridgeObject({
    call: async (name, args) => void told.push([name, ...args]),
    listen(stream) {
      told.push(stream);
      return () => void told.push(`no longer ${stream}`);
    },
    listening() {},
    localeData: () => ({ locale: 'vi', dicts: {} }),
    pathForFile: () => '',
  });
  await talvero.setMute('an', true);
  await talvero.fm.share.setEnabled(true);
  assert.equal(
    talvero.ai.onChatToken(() => {}),
    undefined,
  );
  talvero.fm.convert.onProgress(() => {})();
  assert.deepEqual(told, [
    ['setMute', 'an', true],
    ['fm.share.setEnabled', true],
    'ai.onChatToken',
    'fm.convert.onProgress',
    'no longer fm.convert.onProgress',
  ]);
});
