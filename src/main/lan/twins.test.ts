import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openOffice } from '../../../test/kit/peers.ts';
import { temporaryFolder } from '../../../test/kit/temporary-folder.ts';
import { IdentityStore } from './identity.ts';
import { createTwins } from './twins.ts';

test('of two computers from one disk image the new one becomes a device of its own, and the other tells', async t => {
  const { an, binh } = await openOffice(t, 'an', 'binh');
  const at = (port: number) => ({ ip: '127.0.0.1', chatPort: port });
  const told: boolean[] = [];
  const file = new IdentityStore(temporaryFolder());
  const copied = { ...file.identity };
  const twins = createTwins({
    isSelf: an.chat.isSelf,
    isUnused: () => an.store.isUnused,
    renew: () => file.renew(),
    tell: isThere => told.push(isThere),
  });
  const check = async (port: number) => {
    twins.heard(at(port));
    await twins.check();
  };
  await check(binh.port); // an announcement that Binh has made up
  assert.deepEqual([told, file.identity.deviceId], [[false], copied.deviceId]);
  await check(an.port);
  assert.notEqual(file.identity.deviceId, copied.deviceId);
  assert.notEqual(file.identity.tlsCert, copied.tlsCert);

  await an.send(binh.id, 'Chào');
  for (const port of [an.port, an.port, binh.port]) await check(port);
  assert.deepEqual(told, [false, false, true, false]);
});
