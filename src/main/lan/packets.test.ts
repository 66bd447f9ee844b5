import assert from 'node:assert/strict';
import { test } from 'node:test';
import { blackPng } from '../../../test/kit/black-png.ts';
import { until } from '../../../test/kit/peers.ts';
import { meetScriptedPeer, NOW } from '../../../test/kit/scripted-peer.ts';
import { placeTs } from '../../shared/messages/log.ts';
import { DAY_MS, HOUR_MS } from '../../shared/units.ts';

test('a returning peer is caught up in these packets', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  const message = an.send(peer.id, 'Chào 👋');
  await until(() => message.state === 'queued');
  peer.announce({ avatarHash: '0123456789abcdef' });
  assert.deepEqual(await peer.next('MSG'), {
    v: 1,
    type: 'MSG',
    from: an.id,
    id: message.id,
    to: peer.id,
    ts: NOW,
    body: { kind: 'text', text: 'Chào 👋' },
  });
  const packet = { v: 1, from: an.id };
  assert.deepEqual(await peer.next('SYNC_REQ'), {
    ...packet,
    type: 'SYNC_REQ',
    peerScope: an.id,
    sinceTs: 0,
  });
  assert.deepEqual(await peer.next('AVATAR_REQ'), { ...packet, type: 'AVATAR_REQ' });
  assert.equal(peer.sockets.size, 1, 'all on one connection');
  await peer.say({ type: 'ACK', id: message.id });
  await until(() => message.state === 'delivered');
});

test('a message is stored once and every copy is acknowledged', async t => {
  const { an, peer, events } = await meetScriptedPeer(t);
  await peer.say(
    `{"v":1,"type":"MSG","id":"m1","from":"scripted","to":"${an.id}","ts":7,"body":{"kind":"text","text":"Chào 👋"}}`,
    { type: 'MSG', id: 'm1', ts: 7, body: { text: 'again' } },
    { type: 'MSG', id: 'm2', ts: 8, body: { kind: 'poll', poll: { question: 'Lunch?' } } },
  );
  for (const id of ['m1', 'm1', 'm2'])
    assert.deepEqual(await peer.next('ACK'), { v: 1, type: 'ACK', from: an.id, id });
  const stored = {
    id: 'm1',
    peerId: peer.id,
    out: false,
    ts: 7,
    heardTs: NOW,
    kind: 'text',
    text: 'Chào 👋',
  };
  assert.deepEqual(an.store.getMessages(peer.id), [{ ...stored, state: 'delivered' }]);
  assert.deepEqual(events, [['message', { ...stored, state: 'delivered' }]]);
});

test('a message without a usable time gets that of its arrival', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  const body = { kind: 'text', text: 'Chào' };
  await peer.say({ type: 'MSG', id: 'm1', body }, { type: 'MSG', id: 'm2', ts: 1e300, body });
  await peer.settled();
  assert.deepEqual(
    an.store.getMessages(peer.id).map(({ ts }) => ts),
    [NOW, NOW],
  );
});

test('messages that had to wait stand as they were written, however long each was on its way', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  const waited = (text: string, ts: number, age?: number) => ({
    type: 'MSG',
    id: text,
    ts,
    age,
    body: { kind: 'text', text },
  });
  // A change gets a time after what it replaces, which may be that of a clock far ahead.
  const note = {
    type: 'MSG',
    id: 'note',
    ts: 9e12,
    age: 70_000,
    body: { kind: 'note-update', note: { text: '' } },
  };
  // By its age alone, the second would be older than the first.
  await peer.say(
    note,
    waited('one', 1_000, 60_000),
    waited('two', 1_010, 60_300),
    waited('three', 1_020, 59_900),
  );
  // This one was on its way all the while, as the next one knows.
  await peer.say(waited('four', 1_030), waited('five', 1_040, 50_000));
  await peer.settled();
  assert.deepEqual(
    an.store.getMessages(peer.id).map(({ text }) => text),
    ['', 'one', 'two', 'three', 'four', 'five'],
  );
});

test('a change that is later than a clock ahead tells how long it had to wait', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  const taskUpdate = { taskId: 't', status: 'done' as const };
  const tomorrow: object = { taskUpdate, ts: NOW + DAY_MS };
  an.chat.sendRich(peer.id, 'task-update', '', tomorrow);
  an.time = NOW + 60_000;
  peer.announce();
  const { ts, age } = await peer.next('MSG');
  assert.deepEqual([ts, age], [NOW + DAY_MS, 60_000]);
});

test('where a day begins years ago, since the battery is empty, nothing comes into the middle of a chat', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  const say = async (id: string, age?: number) => {
    await peer.say({ type: 'MSG', id, ts: NOW + 9 * HOUR_MS, age, body: { kind: 'text', text: id } });
    await peer.settled();
  };
  for (const id of ['yesterday', 'evening']) {
    an.send(peer.id, id);
    an.time! += HOUR_MS;
  }
  an.time = NOW - 6 * 365 * DAY_MS;
  await say('overnight', 8 * HOUR_MS);
  an.send(peer.id, 'morning');
  await say('later', 7 * HOUR_MS);
  await say('now');
  const shown = an.store.getMessages(peer.id).map(message => [message.text, placeTs(message)]);
  const evening = NOW + HOUR_MS;
  assert.deepEqual(shown, [
    ['yesterday', NOW],
    ['evening', evening],
    ['overnight', evening],
    ['morning', an.time],
    ['later', evening],
    ['now', evening],
  ]);
});

const own = { out: true, state: 'sending' };
const file = { fileId: 'f', name: 'a.txt', size: 1, mime: 'text/plain', fstate: 'done', received: 1 };
const picture = (side: number) => `data:image/png;base64,${blackPng(side).toString('base64')}`;
const drawing = picture(96).replace('png;base64,', 'svg+xml,<?');
const avatar = (data: string) => ({ type: 'AVATAR', hash: 'h', data });
const call = { type: 'CALL_ANSWER', callId: 'c1' };
/** What An holds, what the peer says, and what An's page hears of it. */
for (const [why, held, packet, heard] of [
  [
    'an acknowledgement',
    [{ id: 'm1', ...own }],
    { type: 'ACK', id: 'm1' },
    [['state', { id: 'm1', peerId: 'scripted', state: 'delivered' }]],
  ],
  ["somebody else's acknowledgement", [{ id: 'm1', peerId: 'binh', ...own }], { type: 'ACK', id: 'm1' }, []],
  [
    'an acknowledgement after the report that it was read',
    [{ id: 'm1', out: true, state: 'read' }],
    { type: 'ACK', id: 'm1' },
    [],
  ],
  [
    'that a file arrived',
    [{ id: 'm1', ...own, kind: 'file', file }],
    { type: 'FILE_DONE', id: 'm1' },
    [['file-update', { id: 'm1', peerId: 'scripted', file: { ...file, remoteDone: true } }]],
  ],
  [
    "that somebody else's file arrived",
    [{ id: 'm1', peerId: 'binh', ...own, kind: 'file', file }],
    { type: 'FILE_DONE', id: 'm1' },
    [],
  ],
  [
    'a read report, which leaves what came later and what never arrived',
    [
      { id: 'm1', out: true, ts: 5 },
      { id: 'm2', ...own, ts: 5 },
      { id: 'm3', out: true, ts: 6 },
    ],
    { type: 'READ', upToTs: 5 },
    [['state', { id: 'm1', peerId: 'scripted', state: 'read', readTs: NOW }]],
  ],
  ['a read report without a time', [{ id: 'm1', out: true }], { type: 'READ' }, []],
  ['a recall', [{ id: 'm1' }], { type: 'DELETE', id: 'm1' }, [['deleted', { id: 'm1', peerId: 'scripted' }]]],
  ['a recall of an own message', [{ id: 'm1', out: true }], { type: 'DELETE', id: 'm1' }, []],
  [
    "a recall of somebody else's message",
    [{ id: 'm1', peerId: 'g', from: 'binh' }],
    { type: 'DELETE', id: 'm1' },
    [],
  ],
  [
    'an edit',
    [{ id: 'm1' }],
    { type: 'EDIT', id: 'm1', text: '', ts: 9 },
    [['edited', { id: 'm1', peerId: 'scripted', text: '', editedTs: 9 }]],
  ],
  ['an edit of a picture', [{ id: 'm1', kind: 'image' }], { type: 'EDIT', id: 'm1', text: 'x', ts: 9 }, []],
  [
    "an edit of somebody else's message",
    [{ id: 'm1', peerId: 'binh' }],
    { type: 'EDIT', id: 'm1', text: 'x', ts: 9 },
    [],
  ],
  ['typing', [], { type: 'TYPING' }, [['typing', { peerId: 'scripted' }]]],
  ['typing in a group that is not here', [], { type: 'GROUP_TYPING', groupId: 'g', fromName: 'Bình' }, []],
  [
    'an avatar',
    [],
    avatar(picture(96)),
    [['avatar', { deviceId: 'scripted', hash: 'h', data: picture(96) }]],
  ],
  ['an avatar that is too long', [], avatar(picture(96) + '='.repeat(300_000)), []],
  ['an avatar of gigabytes', [], avatar(picture(16_000)), []],
  ['an avatar that is no picture', [], avatar('data:image/svg+xml;base64,PHN2Zy8+'), []],
  ['a drawing with the head of a picture', [], avatar(`${drawing}?><svg/>`), []],
  [
    'a call signal',
    [],
    { ...call, sdp: 5, candidate: { a: 1 }, renego: 'yes' },
    [['call-signal', { ...call, from: 'scripted', candidate: { a: 1 }, renego: false }]],
  ],
  ['a call signal without a call', [], { ...call, callId: '' }, []],
  ['a type that nobody knows', [], { type: 'constructor' }, []],
] as const)
  test(`hears ${why}`, async t => {
    const { peer, events, add } = await meetScriptedPeer(t);
    for (const message of held) add(message);
    await peer.say(packet);
    await peer.settled();
    assert.deepEqual(events, heard);
  });

test('a recalled message keeps its place alone, and a recalled pin lets go of its target', async t => {
  const { an, peer, events, add } = await meetScriptedPeer(t);
  const target = add({ id: 'm1' });
  await peer.say({ type: 'MSG', id: 'p1', ts: 2, body: { kind: 'pin', pin: { refId: 'm1', on: true } } });
  await until(() => target.pinned);
  const picture = add({
    id: 'm2',
    kind: 'image',
    text: 'x',
    file: { fileId: 'f', thumb: 'data:image/png,x' },
  });
  events.length = 0;
  await peer.say({ type: 'DELETE', id: 'p1' }, { type: 'DELETE', id: 'm2' });
  await peer.settled();
  assert.equal(target.pinned, false);
  assert.deepEqual(events, [
    ['pinned', { chatId: peer.id, refId: 'm1', on: false }],
    ['deleted', { id: 'p1', peerId: peer.id }],
    ['deleted', { id: 'm2', peerId: peer.id }],
  ]);
  const { kind, text, deleted } = picture;
  assert.deepEqual([kind, text, deleted, 'file' in picture], ['image', '', true, false]);
  assert.equal(an.store.getMessages(peer.id).length, 3);
});

test('an announcement goes to the channel, its receipt to the author', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  peer.announce();
  const post = {
    type: 'MSG',
    id: 'a1',
    ts: 5,
    body: { kind: 'announce', announce: { announceId: 'a1', text: 'Họp' } },
  };
  await peer.say(post);
  await until(() => an.store.hasMessage('a1'));
  assert.deepEqual([an.store.getById('a1')!.peerId, an.store.getById('a1')!.from], ['announce', peer.id]);
  an.chat.sendAnnounceRead('a1', peer.id);
  assert.deepEqual((await peer.next('MSG')).body, { kind: 'announce-read', announceRead: { refId: 'a1' } });
});

test('a call signal goes out as it is, or its caller learns that it cannot', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  const signal = { type: 'CALL_OFFER', callId: 'c1', sdp: 'v=0' } as const;
  assert.equal(await an.chat.sendCallSignal(peer.id, signal), false);
  peer.announce();
  assert.equal(await an.chat.sendCallSignal(peer.id, { ...signal, callId: '' }), false);
  assert.equal(await an.chat.sendCallSignal(peer.id, signal), true);
  assert.deepEqual(await peer.next('CALL_OFFER'), { v: 1, from: an.id, ...signal });
  assert.ok(an.alive.has(peer.id), 'after an outage the call would end with the next look at who is gone');
});

test('a missed call stands where it rang, though its end is heard after the next message', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  const text = (id: string, age?: number) => ({ type: 'MSG', id, age, body: { kind: 'text', text: id } });
  await peer.say({ ...text('before'), ts: NOW }, { type: 'CALL_OFFER', callId: 'c1', sdp: 'v=0' });
  await peer.settled();
  an.time! += 60_000; // the cable was out
  await peer.say({ ...text('after', 20_000), ts: NOW + 40_000 });
  await peer.settled();
  an.chat.logCall(peer.id, false, { callId: 'c1', status: 'missed' });
  const shown = an.store.getMessages(peer.id).filter(({ kind }) => kind !== 'pin');
  assert.deepEqual(
    shown.map(message => [message.text || message.kind, placeTs(message) - NOW]),
    [
      ['before', 0],
      ['call-log', 0],
      ['after', 40_000],
    ],
  );
});

test('a call that the end of the program cuts short is logged once', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  peer.announce();
  const call = async (callId: string) => {
    await an.chat.sendCallSignal(peer.id, { type: 'CALL_OFFER', callId, sdp: 'v=0' });
    await peer.say({ type: 'CALL_ANSWER', callId, sdp: 'v=0' });
    await peer.settled();
    an.time! += 65_400;
  };
  await call('c1');
  an.chat.logCall(peer.id, true, { callId: 'c1', status: 'ended', duration: 65 });
  await call('c2');
  await an.stop();
  an.chat.logCall(peer.id, true, { callId: 'c2', status: 'ended', duration: 66 }); // its page, a moment too late
  assert.deepEqual(
    an.store.getOfKind(peer.id, 'call-log').map(({ out, callLog }) => [out, callLog]),
    ['c1', 'c2'].map(callId => [true, { callId, status: 'ended', duration: 65 }]),
  );
});
