import assert from 'node:assert/strict';
import { test } from 'node:test';
import { twoPeers, until } from '../../../../test/kit/peers.ts';
import { meetScriptedPeer, NOW, scriptedPeer } from '../../../../test/kit/scripted-peer.ts';

const own = { out: true, state: 'delivered' };

test('a device hands over its own messages, newer ones only', async t => {
  const { an, peer, add } = await meetScriptedPeer(t);
  add({ id: 'old', ...own, ts: 5 });
  add({ id: 'theirs', ts: 6 });
  add({ id: 'recalled', ...own, ts: 6, deleted: true });
  add({ id: 'call', ...own, ts: 6, kind: 'call-log', callLog: { callId: 'c', status: 'ended' } });
  const file = { fileId: 'f', name: 'a.png', size: 1, mime: 'image/png' };
  add({ id: 'late', ...own, ts: 9 });
  const thumb = 'data:image/png;base64,AA==';
  add({
    id: 'new',
    ...own,
    ts: 7,
    kind: 'image',
    text: '',
    file: { ...file, thumb, fstate: 'done', path: '/a' },
  });
  await peer.say({ type: 'SYNC_REQ', peerScope: peer.id, sinceTs: 5 });
  assert.deepEqual(await peer.next('SYNC_RES'), {
    v: 1,
    type: 'SYNC_RES',
    from: an.id,
    peerScope: peer.id,
    messages: [
      { id: 'new', from: an.id, ts: 7, age: NOW - 7, body: { kind: 'image', file } },
      { id: 'late', from: an.id, ts: 9, age: NOW - 9, body: { kind: 'text', text: 'Chào' } },
    ],
  });
});

test('what was never delivered comes as a message and not as history, so that it raises a notice', async t => {
  const { peer, add } = await meetScriptedPeer(t);
  add({ id: 'm1', out: true, state: 'queued' });
  await peer.open();
  peer.announce();
  await peer.say({ type: 'SYNC_REQ', peerScope: peer.id, sinceTs: 0 });
  assert.deepEqual((await peer.next('SYNC_RES')).messages, []);
  assert.equal((await peer.next('MSG')).id, 'm1');
});

test('a group answers its members only, and nobody for other chats', async t => {
  const { an, peer, add } = await meetScriptedPeer(t);
  const members = [an.id, peer.id].map(deviceId => ({ deviceId, name: deviceId }));
  const group = { groupId: 'g1', name: 'Kế toán', createdBy: 'chi', createdTs: 3, members };
  an.store.upsertGroup(group);
  add({ id: 'm1', peerId: 'g1', ...own });
  add({ id: 'secret', peerId: 'self', ...own });
  add({ id: 'for-binh', peerId: 'binh', ...own });
  const ask = async (peerScope: unknown) => {
    await peer.say({ type: 'SYNC_REQ', peerScope, sinceTs: 0 });
    await peer.settled();
    return peer.heard.splice(0).map(({ messages }) => messages);
  };
  const body = { kind: 'text', text: 'Chào' };
  const item = { id: 'm1', from: an.id, ts: 1, age: NOW - 1, body, fromName: 'an' };
  assert.deepEqual(await ask('g1'), [[item]]);
  for (const scope of ['self', 'binh', 'g2', an.id, 5]) assert.deepEqual(await ask(scope), []);
  an.store.upsertGroup({ ...group, members: members.slice(0, 1) });
  assert.deepEqual(await ask('g1'), [[]]);
});

test('no sender passes as this device or as one of its chats', async t => {
  const { an, peer, add } = await meetScriptedPeer(t);
  const members = [{ deviceId: an.id, name: 'An' }];
  an.store.upsertGroup({ groupId: 'g1', name: 'x', createdBy: an.id, createdTs: 1, members });
  for (const from of ['', 'self', 'announce', 'note:1', 'ai:assistant', an.id, 'g1', 5, null]) {
    add({ id: `secret-${from}`, peerId: String(from), ...own });
    await peer.say({ type: 'SYNC_REQ', from, peerScope: from, sinceTs: 0 });
  }
  await peer.settled();
  assert.deepEqual([peer.heard, [...an.store.getFingerprints().keys()]], [[], [peer.id]]);
});

test('an answer fits into a frame, and the next one goes on where it ends', async t => {
  const { peer, add } = await meetScriptedPeer(t);
  add({ id: 'huge', ...own, ts: 1, text: 'x'.repeat(4_200_000) });
  // 150,000 bytes each, so 27 fit; from the 26th on all share one time.
  for (let i = 0; i < 40; i++)
    add({ id: `m${i}`, ...own, ts: 10 + Math.min(i, 25), text: 'ế'.repeat(50_000) });
  const ask = async (sinceTs: number) => {
    await peer.say({ type: 'SYNC_REQ', peerScope: peer.id, sinceTs });
    return (await peer.next('SYNC_RES')).messages.map(({ id }: { id: string }) => id);
  };
  assert.deepEqual(
    await ask(0),
    Array.from({ length: 25 }, (_, i) => `m${i}`),
  );
  assert.equal((await ask(34)).length, 15);
});

test('an answer is taken item by item', async t => {
  const { an, peer, events, add } = await meetScriptedPeer(t);
  add({ id: 'here', peerId: 'binh' });
  const item = { id: 'm1', from: peer.id, ts: 5, age: -3_600_000, body: { kind: 'text', text: 'Cũ' } };
  const messages = [
    null,
    { ...item, id: 5 },
    { ...item, ts: '5' },
    { ...item, id: 'of-binh', from: 'binh' },
    { ...item, body: undefined },
    { ...item, id: 'here' },
    item,
    item,
    ...Array.from({ length: 200 }, (_, i) => ({ ...item, id: `more-${i}` })),
  ];
  await peer.say({ type: 'SYNC_RES', peerScope: 'g1', messages });
  await peer.settled();
  assert.equal(an.store.getMessages(peer.id).length, 1 + 200 - 8);
  assert.equal(events.length, 1 + 200 - 8);
  assert.equal(an.store.getById('here')?.peerId, 'binh');
  assert.equal(
    an.store.getById('m1')?.lateTs,
    NOW,
    'the clock was set back, and nothing comes from the future',
  );
});

test('history that was lost comes back at once and without notices, whatever is written meanwhile', async t => {
  const { an, binh } = await twoPeers(t);
  await binh.stop();
  for (let i = 0; i < 450; i++)
    an.store.addMessage({
      id: `m${i}`,
      peerId: binh.id,
      out: true,
      ts: 1 + i,
      kind: 'text',
      text: `${i}`,
      state: 'delivered',
    });
  await binh.start();
  const news: string[] = [];
  binh.chat.on('message', ({ text }, meta) => void (meta?.synced || news.push(text)));
  await until(() => binh.store.getMessages(an.id).length >= 200);
  an.send(binh.id, 'mới');
  await until(() => binh.store.getMessages(an.id).length === 451);
  assert.deepEqual(news, ['mới']);
});

test('who has got a new identity brings nothing twice, and who only copies a colleague is told apart', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  const again = await scriptedPeer(t, an, 'again');
  const members = [an.id, peer.id, again.id].map(deviceId => ({ deviceId, name: deviceId }));
  an.store.upsertGroup({ groupId: 'g1', name: 'Kế toán', createdBy: an.id, createdTs: 1, members });
  const event = { eventId: 'e1', title: 'Họp', at: NOW + 1 };
  const bodies = [
    { kind: 'event', event },
    { kind: 'text', text: 'Chào' },
  ];
  const written = bodies.map((body, i) => ({ id: `m${i}`, ts: 5 + i, body }));
  const count = async (from: typeof peer, items: object[]) => {
    const messages = items.map(item => ({ ...item, from: from.id }));
    await from.say({ type: 'SYNC_RES', peerScope: 'g1', messages });
    await from.settled();
    return an.store.getMessages('g1').length;
  };
  assert.equal(await count(peer, written), 2);
  assert.equal(await count(again, written), 2);
  assert.equal(await count(again, [{ ...written[1], body: { kind: 'text', text: 'Khác' } }]), 3);
  peer.announce();
  assert.equal(await count(again, [written[0]!]), 4);
});

test('whoever has lost their messages gets those of their groups back, too', async t => {
  const { an, binh } = await twoPeers(t);
  await binh.stop();
  const { groupId: peerId } = an.chat.createGroup('Kế toán', [binh.id]);
  const sent = { peerId, ts: 1, kind: 'text', text: 'Chào', out: true, state: 'read' } as const;
  an.store.addMessage({ ...sent, id: 'm1', delivery: { [binh.id]: true } });
  await binh.start();
  await until(() => binh.store.hasMessage('m1'));
});
