import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { openOffice, until } from '../../../test/kit/peers.ts';
import { scriptedPeer } from '../../../test/kit/scripted-peer.ts';
import type { ChatEvents } from './chat.ts';

/** An, and a device whose packets are written out here. */
async function meet(t: TestContext) {
  const { an } = await openOffice(t, 'an');
  const peer = await scriptedPeer(t, an);
  const events: [name: string, payload: unknown][] = [];
  for (const name of ['message', 'state', 'typing', 'group', 'file-update', 'deleted', 'edited'] as const)
    an.chat.on(name, (payload: ChatEvents[typeof name][0]) => void events.push([name, payload]));
  for (const name of ['pinned', 'avatar', 'key-changed', 'kicked', 'call-signal'] as const)
    an.chat.on(name, (payload: ChatEvents[typeof name][0]) => void events.push([name, payload]));
  const texts = (chatId: string) => an.store.getMessages(chatId).map(message => message.text);
  return { an, peer, events, texts };
}

test('a returning peer is caught up in these packets', async t => {
  const { an, peer } = await meet(t);
  const message = await an.send(peer.id, 'Chào 👋');
  assert.equal(message.state, 'queued');
  peer.announce({ avatarHash: '0123456789abcdef' });
  assert.deepEqual(await peer.next('MSG'), {
    v: 1,
    type: 'MSG',
    from: an.id,
    id: message.id,
    to: peer.id,
    ts: message.ts,
    body: { kind: 'text', text: 'Chào 👋' },
  });
  assert.deepEqual(await peer.next('SYNC_REQ'), {
    v: 1,
    type: 'SYNC_REQ',
    from: an.id,
    peerScope: an.id,
    sinceTs: 0,
  });
  assert.deepEqual(await peer.next('AVATAR_REQ'), { v: 1, type: 'AVATAR_REQ', from: an.id });
  assert.equal(peer.sockets.size, 1, 'all on one connection');
  await peer.say({ type: 'ACK', id: message.id });
  await until(() => message.state === 'delivered');
});

test('a message is stored once and every copy is acknowledged', async t => {
  const { an, peer, events } = await meet(t);
  await peer.say(
    `{"v":1,"type":"MSG","id":"m1","from":"scripted","to":"${an.id}","ts":7,"body":{"kind":"text","text":"Chào 👋"}}`,
    { type: 'MSG', id: 'm1', ts: 7, body: { text: 'again' } },
    { type: 'MSG', id: 'm2', ts: 8, body: { kind: 'poll', poll: { question: 'Lunch?' } } },
  );
  for (const id of ['m1', 'm1', 'm2'])
    assert.deepEqual(await peer.next('ACK'), { v: 1, type: 'ACK', from: an.id, id });
  const stored = { id: 'm1', peerId: 'scripted', out: false, ts: 7, kind: 'text', text: 'Chào 👋' };
  assert.deepEqual(an.store.getMessages('scripted'), [{ ...stored, state: 'delivered' }]);
  assert.deepEqual(events, [['message', { ...stored, state: 'delivered' }]]);
});
