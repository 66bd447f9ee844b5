import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openOffice, twoPeers, until } from '../../../test/kit/peers.ts';

test('a message waits for a peer that is away', async t => {
  const { an, binh } = await twoPeers(t);
  await binh.stop();
  const message = await an.send(binh.id, 'Xin chào');
  assert.equal(message.state, 'queued');
  await binh.start();
  assert.equal((await binh.nextMessage()).text, 'Xin chào');
  await until(() => message.state === 'delivered');
});
