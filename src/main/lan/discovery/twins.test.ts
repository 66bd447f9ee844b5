import assert from 'node:assert/strict';
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { createServer } from 'node:tls';
import { openOffice } from '../../../../test/kit/peers.ts';
import { temporaryFolder } from '../../../../test/kit/temporary-folder.ts';
import { FileTransfer } from '../file-channel.ts';
import { IdentityStore } from '../identity.ts';
import { createTwins } from './twins.ts';

test('of two computers from one disk image the new one becomes a device of its own, and the other tells', async t => {
  const { an, binh } = await openOffice(t, 'an', 'binh');
  const at = (port: number) => ({ ip: '127.0.0.1', chatPort: port });
  const copy = createServer({ key: an.identity.tlsKey, cert: an.identity.tlsCert }).listen(0, '127.0.0.1');
  t.after(() => copy.close());
  await once(copy, 'listening');
  const { port: copyPort } = copy.address() as AddressInfo;
  const told: boolean[] = [];
  let isBusy = false;
  const file = new IdentityStore(temporaryFolder());
  const copied = { ...file.identity };
  const twins = createTwins({
    isSelf: an.chat.isSelf,
    isUnused: () => an.store.isUnused,
    isBusy: () => isBusy,
    renew: () => file.renew(),
    tell: isThere => told.push(isThere),
  });
  const check = async (port: number) => {
    twins.heard(at(port));
    await twins.check();
  };
  const files = new FileTransfer({ key: an.identity.tlsKey, cert: an.identity.tlsCert });
  t.after(() => files.stop());
  // Announcements that somebody has made up, who shows a certificate of their own or passes An's call back to An.
  for (const port of [binh.port, an.port, await files.start()]) await check(port);
  assert.deepEqual([told.splice(0), file.identity.deviceId], [[false, false, false], copied.deviceId]);
  isBusy = true;
  for (const port of [copyPort, copyPort]) await check(port);
  assert.deepEqual([told.length, file.identity.deviceId], [0, copied.deviceId], 'it waits for the user');
  isBusy = false;
  await check(copyPort);
  assert.notEqual(file.identity.deviceId, copied.deviceId);
  assert.notEqual(file.identity.tlsCert, copied.tlsCert);

  an.send(binh.id, 'Chào');
  for (const port of [copyPort, copyPort, binh.port]) await check(port);
  assert.deepEqual(told, [false, true, false]);
});
