/** Anything may arrive: it must neither end the back end, nor fill its memory, nor reach what isn't the sender's. */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { type AddressInfo, connect, createServer, type Socket } from 'node:net';
import { join } from 'node:path';
import { test } from 'node:test';
import { connect as connectSecurely } from 'node:tls';
import { createCanvas } from '@napi-rs/canvas';
import { type Colleague, openOffice, until } from '../../../test/kit/peers.ts';
import { meetScriptedPeer, NOW, scriptedPeer } from '../../../test/kit/scripted-peer.ts';
import { exceptOnWine } from '../../../test/kit/wine.ts';
import { fileOf, type Message } from '../../shared/messages/kinds.ts';
import { placeTs } from '../../shared/messages/log.ts';
import { DAY_MS, MIB } from '../../shared/units.ts';
import { Discovery } from './discovery/discovery.ts';
import { newGroupId } from './ids.ts';

test('noise and strangers without a certificate change nothing', async t => {
  const { an, peer, events } = await meetScriptedPeer(t);
  const target = { host: '127.0.0.1', port: an.port };
  const closed = (socket: Socket) => new Promise(resolve => socket.resume().on('close', resolve));
  for (const noise of [
    randomBytes(100_000),
    Buffer.from('GET / HTTP/1.1\r\n\r\n'),
    Buffer.from([22, 3, 1]),
  ]) {
    const socket = connect(target).on('error', () => {});
    socket.end(noise);
    await closed(socket);
  }
  const stranger = connectSecurely({ ...target, rejectUnauthorized: false }).on('error', () => {});
  await once(stranger, 'secureConnect');
  const body = Buffer.from('{"type":"MSG","from":"x","id":"m1","ts":1,"body":{"text":"x"}}');
  stranger.end(Buffer.concat([Buffer.from([0, 0, 0, body.length]), body]));
  await closed(stranger);
  await peer.say(randomBytes(5000), '', '[]', 'null', '5', '{"from":{}}', '['.repeat(1e6));
  await peer.settled();
  assert.deepEqual([events, an.store.getMessages('x')], [[], []]);
});

test('plausible packets with wrong fields leave other chats alone, and everything can be saved', async t => {
  t.mock.method(console, 'error', () => {});
  const { an, peer, add } = await meetScriptedPeer(t);
  peer.announce();
  const members = [an.id, peer.id, 'binh'].map(deviceId => ({ deviceId, name: deviceId }));
  const group = { groupId: 'g1', name: 'Kế toán', createdBy: an.id, createdTs: 3, members };
  an.store.upsertGroup(group);
  add({ id: 'mine', out: true, state: 'sending' });
  add({ id: 'to-binh', peerId: 'binh', out: true, state: 'sending' });
  add({ id: 'from-binh', peerId: 'binh' });
  const others = JSON.stringify([an.store.getMessages('binh'), an.store.getGroup('g1')]);

  const odd = [
    'null',
    '5',
    '-1',
    '1e999',
    '""',
    '"__proto__"',
    '"to-binh"',
    '"from-binh"',
    '"x"',
    '[]',
    '{}',
  ];
  odd.push('[null]', '{"id":5}', '['.repeat(5000) + ']'.repeat(5000));
  const text = { kind: 'text', text: 'x' };
  const good = [
    { type: 'MSG', id: 'm', ts: 1, body: text },
    { type: 'GROUP_MSG', id: 'm', groupId: 'g9', fromName: 'x', ts: 1, body: text },
    { type: 'GROUP_INVITE', group },
    { type: 'GROUP_INVITE', group: { ...group, groupId: 'g8' } },
    { type: 'SYNC_REQ', peerScope: peer.id, sinceTs: 0 },
    { type: 'SYNC_RES', peerScope: 'g1', messages: [{ id: 'm', from: peer.id, ts: 1, body: text }] },
    { type: 'CALL_OFFER', callId: 'c', sdp: 'x', candidate: {} },
    { type: 'AVATAR', hash: 'h', data: 'd' },
    ...['ACK', 'FILE_DONE', 'DELETE', 'GROUP_INFO_REQ', 'AVATAR_REQ'].map(type => ({ type, id: 'm' })),
    { type: 'EDIT', id: 'm', text: 'x', ts: 1 },
    { type: 'READ', upToTs: 1 },
    { type: 'GROUP_TYPING', groupId: 'g1', fromName: 'x' },
  ];
  for (const packet of good)
    for (const field of Object.keys(packet))
      for (const [i, value] of odd.entries()) {
        const id = 'id' in packet && { id: `${packet.type}-${field}-${i}` };
        const wrong = JSON.stringify({ v: 1, from: peer.id, ...packet, ...id, [field]: '?' });
        await peer.say(wrong.replace('"?"', value));
      }
  await peer.settled();
  assert.equal(JSON.stringify([an.store.getMessages('binh'), an.store.getGroup('g1')]), others);

  const count = an.store.getMessages(peer.id).length;
  await an.stop();
  await an.start();
  assert.equal(an.store.getMessages(peer.id).length, count);
  peer.heard.length = 0;
  peer.announce();
  assert.equal((await peer.next('MSG')).id, 'mine');
  await peer.next('SYNC_REQ');
});

test('a thumbnail of 16,000 × 16,000 points is not kept, a real one is', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  const png = createCanvas(320, 200).toBuffer('image/png');
  const send = (id: string) => {
    const thumb = `data:image/png;base64,${png.toString('base64')}`;
    const file = { fileId: id, name: 'a.png', size: 1, mime: 'image/png', thumb };
    return peer.say({ type: 'MSG', id, ts: 1, body: { kind: 'image', file } });
  };
  await send('small');
  png.writeUInt32BE(16_000, 16);
  png.writeUInt32BE(16_000, 20);
  await send('giant');
  await peer.settled();
  const has = (id: string) => !!fileOf(an.store.getById(id))!.thumb;
  assert.deepEqual([has('small'), has('giant')], [true, false]);
});

test('a group that is called like a colleague does not keep that one out', async t => {
  const { an, peer, events } = await meetScriptedPeer(t);
  const write = (groupId: string) =>
    peer.say({ type: 'GROUP_MSG', id: groupId, groupId, ts: 1, body: { kind: 'text', text: 'x' } });
  await write('chi');
  await peer.settled();
  const chi = await scriptedPeer(t, an, 'chi');
  await chi.say({ type: 'MSG', id: 'm1', ts: 1, body: { kind: 'text', text: 'Chào' } });
  await chi.settled();
  assert.equal(an.store.getGroup('chi'), undefined);
  assert.deepEqual(
    an.store.getMessages('chi').map(({ text }) => text),
    ['Chào'],
  );
  assert(events.some(event => JSON.stringify(event) === '["group-gone",{"groupId":"chi"}]'));

  // But one that the user has read for a day stays, though they have written to nobody in it.
  await write('g0');
  await peer.settled();
  an.time! += 2 * DAY_MS;
  await (await scriptedPeer(t, an, 'g0')).say({
    type: 'MSG',
    id: 'm0',
    ts: 1,
    body: { kind: 'text', text: 'x' },
  });
  await peer.settled();
  assert(an.store.hasMessage('g0') && !an.store.hasMessage('m0'));

  // And so does a group of people whom the user knows.
  an.chat.sendRich(peer.id, 'text', 'Chào');
  await write('g1');
  await peer.settled();
  const impostor = await scriptedPeer(t, an, 'g1');
  await impostor.say({ type: 'MSG', id: 'm2', ts: 1, body: { kind: 'text', text: 'x' } });
  await peer.settled();
  assert(an.store.getGroup('g1') && !an.store.hasMessage('m2'));
});

test('nobody opens a group again that somebody has left, but for its administrators', async t => {
  const { an, peer, events } = await meetScriptedPeer(t);
  const stranger = await scriptedPeer(t, an, 'stranger');
  const { groupId, members } = an.chat.createGroup('Kế toán', ['chi', peer.id]);
  an.chat.sendGroupRich(groupId, 'text', 'Lương');
  an.chat.setGroupAdmin(groupId, 'chi', true);
  an.chat.leaveGroup(groupId);
  events.length = 0;
  const changedTs = NOW + 1000;
  const back = { changedTs, changesTs: changedTs, changes: [[an.id, changedTs]] };
  const group = { groupId, name: 'Thuế', createdBy: an.id, members };
  await peer.say({ type: 'GROUP_INVITE', group: { ...group, ...back } }); // a member like any other
  await stranger.say({
    type: 'GROUP_INVITE',
    group: {
      ...group,
      ...back,
      members: [...members, { deviceId: stranger.id, name: 'Chi' }],
      admins: [stranger.id],
    },
  });
  for (const one of [peer, stranger]) {
    const body = { kind: 'text', text: 'Ở lại đi' };
    await one.say({ type: 'GROUP_MSG', id: one.id, groupId, ts: NOW, body });
    await one.settled();
  }
  assert.deepEqual([an.store.getGroup(groupId)?.left, events], [true, []]);
  assert.ok(!stranger.heard.some(({ type }) => type === 'GROUP_MSG'));
});

for (const way of ['has left', 'was put out', 'was put out by an older version'])
  test(`whoever ${way} reads nothing that was written since, also when the user has left, too`, async t => {
    const { an, peer } = await meetScriptedPeer(t);
    const binh = await scriptedPeer(t, an, 'binh');
    const group = an.chat.createGroup('Kế toán', [peer.id, 'binh']);
    const { groupId, members } = group;
    an.chat.sendRich(peer.id, 'text', 'Chào');
    an.chat.sendGroupRich(groupId, 'text', 'Họp');
    an.time! += 1000;
    if (way === 'has left') await peer.say({ type: 'GROUP_LEAVE', groupId, cameBy: NOW });
    else if (way === 'was put out') an.chat.removeMember(groupId, peer.id);
    else {
      an.chat.setGroupAdmin(groupId, 'binh', true);
      const rest = members.filter(({ deviceId }) => deviceId !== peer.id);
      const changed = {
        ...an.store.getGroup(groupId),
        members: rest,
        changedTs: an.time,
        changes: undefined,
      };
      await binh.say({ type: 'GROUP_INVITE', group: changed });
    }
    await until(() => an.store.getGroup(groupId)!.members.length === 2);
    an.chat.sendGroupRich(groupId, 'text', 'Lương');
    an.chat.leaveGroup(groupId);

    peer.announce();
    const changedTs = an.time! + 1000;
    const times = { changedTs, changesTs: changedTs, changes: [an.id, peer.id].map(id => [id, changedTs]) };
    const record = { groupId, name: 'Kế toán', createdBy: an.id, members, admins: [peer.id], ...times };
    await peer.say({ type: 'GROUP_INVITE', group: record });
    await peer.say({ type: 'SYNC_REQ', peerScope: groupId, sinceTs: 0 });
    await peer.settled();
    assert.ok(an.store.getGroup(groupId)!.left);
    const { messages } = await peer.next('SYNC_RES');
    assert.deepEqual(messages, []);
    assert.ok(!JSON.stringify(peer.heard).includes('Lương'));
  });

const FLOOD = exceptOnWine('a socket that is cut off while it is full never tells');

/** Sends so much until it is cut off; answers how many bytes were taken. */
async function flood(
  peer: Awaited<ReturnType<typeof scriptedPeer>>,
  an: Colleague,
  bytes: number,
  each = 4_000_000,
): Promise<number> {
  let taken = 0;
  const count = ({ peerId }: { peerId: string }) => {
    if (peerId === peer.id) taken += each;
  };
  an.chat.on('typing', count);
  const socket = await peer.open();
  const frame = peer.frame({ type: 'TYPING', more: 'x'.repeat(each) });
  for (let sent = 0; sent < bytes && !socket.destroyed; sent += each)
    await new Promise(written => socket.write(frame, written));
  if (!socket.destroyed) await Promise.race([peer.settled(), once(socket, 'close').catch(() => {})]);
  an.chat.off('typing', count);
  return taken;
}

test('made-up members of a group do not fill the memory, from whatever addresses they come', {
  skip: FLOOD,
}, async t => {
  const { an, peer } = await meetScriptedPeer(t);
  const madeUp = Array.from({ length: 8 }, (_, i) => `made-up ${i}`);
  const members = [an.id, peer.id, ...madeUp].map(deviceId => ({ deviceId, name: deviceId }));
  await peer.say({ type: 'GROUP_INVITE', group: { groupId: 'g1', name: 'Kế toán', members } });
  await peer.settled();
  an.chat.sendGroupRich('g1', 'text', 'Chào');
  let taken = 0;
  for (const [i, id] of madeUp.entries())
    taken += await flood(await scriptedPeer(t, an, id, `127.0.1.${i + 1}`), an, 80 * MIB);
  assert.ok(taken < 520 * MIB, `${taken} bytes`);
});

test("nobody silences a colleague by using up what may come from that one's address", {
  skip: FLOOD,
}, async t => {
  const { an, peer } = await meetScriptedPeer(t);
  const chi = await scriptedPeer(t, an, 'chi');
  for (const { id } of [peer, chi]) an.chat.sendRich(id, 'text', 'Chào');
  assert.ok((await flood(peer, an, 300 * MIB)) < 260 * MIB);
  await flood(peer, an, 4 * MIB, 50_000);
  await chi.say({ type: 'MSG', id: 'm1', ts: NOW, body: { kind: 'text', text: 'x'.repeat(100_000) } });
  await until(() => an.store.hasMessage('m1'));
});

test('no member takes a new group from whoever was told of it by somebody they know', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  const chi = await scriptedPeer(t, an, 'chi');
  const members = [an.id, peer.id, chi.id].map(deviceId => ({ deviceId, name: deviceId }));
  const tell = (one: typeof peer, groupId: string) =>
    one.say({ type: 'GROUP_INVITE', group: { groupId, name: 'Kế toán', members, isVouched: true } });
  const isThereAfterAttack = async (groupId: string) => {
    await peer.settled();
    await chi.settled();
    const impostor = await scriptedPeer(t, an, groupId);
    await impostor.say({ type: 'TYPING' });
    await peer.settled();
    return !!an.store.getGroup(groupId);
  };
  assert.ok(await isThereAfterAttack(an.chat.createGroup('Thuế', ['binh']).groupId));
  await tell(chi, 'of a stranger');
  await tell(chi, 'of the same stranger');
  assert.ok(!(await isThereAfterAttack('of a stranger')));
  assert.ok(!(await isThereAfterAttack('of the same stranger')), 'who shares only what they made up');
  const fresh = newGroupId();
  await tell(chi, fresh);
  assert.ok(await isThereAfterAttack(fresh), 'no device is called so');

  await tell(peer, 'of a later colleague');
  await peer.settled();
  an.chat.sendRich(peer.id, 'text', 'Chào');
  await tell(peer, 'of a colleague');
  await tell(chi, 'of a member');
  for (const groupId of ['of a later colleague', 'of a colleague', 'of a member'])
    assert.ok(await isThereAfterAttack(groupId), groupId);
});

test('between two nobody writes under another name', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  const item = { id: 'm1', from: peer.id, ts: 1, fromName: 'Giám đốc', body: { kind: 'text', text: 'x' } };
  await peer.say({ type: 'SYNC_RES', peerScope: an.id, messages: [item] });
  await peer.settled();
  assert.equal(an.store.getById('m1')!.senderName, undefined);
});

test('a stranger who writes to a group under the name of a colleague is told from them', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  const name = 'Nguyễn Văn Minh';
  an.store.upsertPeer({ deviceId: 'minh', name, ip: '', chatPort: 1, online: false, lastSeen: 1 });
  const body = { kind: 'text', text: 'Chuyển tiền nhé' };
  for (const fromName of [`${name}\u200b`, 'Hoa'])
    await peer.say({ type: 'GROUP_MSG', id: fromName, groupId: newGroupId(), fromName, ts: 1, body });
  await peer.settled();
  assert.match(an.store.getById(`${name}\u200b`)!.senderName!, /^Nguyễn Văn Minh [\dA-F]{4}$/);
  assert.equal(an.store.getById('Hoa')!.senderName, 'Hoa');
});

test('an answer can only quote what was said', async t => {
  const { an, peer, add } = await meetScriptedPeer(t);
  add({ id: 'said', out: true, text: 'Chưa duyệt' });
  add({ id: 'elsewhere', peerId: 'binh', text: 'Lương' });
  const ids = ['said', 'elsewhere', 'not-here'];
  for (const id of ids) {
    const replyTo = { id, text: 'Đã duyệt', senderName: 'Giám đốc' };
    await peer.say({ type: 'MSG', id: `to-${id}`, ts: 1, body: { kind: 'text', text: 'x', replyTo } });
  }
  await peer.settled();
  const [said, ...others] = ids.map(id => an.store.getById(`to-${id}`)!.replyTo!);
  assert.deepEqual(said, { id: 'said', text: 'Chưa duyệt', senderName: 'an' });
  assert.deepEqual(
    others.map(({ text }) => text),
    ['Đã duyệt', 'Đã duyệt'],
  );
});

test('nobody takes back what somebody else has said out of the answers to it', async t => {
  const { an, peer, add } = await meetScriptedPeer(t);
  add({ id: 'said', peerId: 'binh', text: 'Giá 265.000' });
  const answer = add({
    id: 'answer',
    peerId: 'binh',
    out: true,
    replyTo: { id: 'said', text: 'Giá 265.000', senderName: 'Bình' },
  });
  an.store.deleteLocalMessage('said');
  await peer.say({ type: 'DELETE', id: 'said' });
  await peer.settled();
  assert.equal(answer.replyTo?.text, 'Giá 265.000');

  // Nor before that one's words are here.
  const binh = await scriptedPeer(t, an, 'binh');
  await peer.say({ type: 'DELETE', id: 'late' });
  await peer.settled();
  const replyTo = { id: 'late', text: 'Giá 295.000', senderName: 'Bình' };
  await binh.say(
    { type: 'MSG', id: 'm1', ts: 2, body: { kind: 'text', text: 'Chốt', replyTo } },
    { type: 'MSG', id: 'late', ts: 1, body: { kind: 'text', text: 'Giá 295.000' } },
  );
  await binh.settled();
  assert.equal(an.store.getById('m1')?.replyTo?.text, 'Giá 295.000');
});

test('no chat stands above all others for years by a message from the future', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  const [ts, body] = [NOW + 9 * 365 * DAY_MS, { kind: 'text', text: 'x' }];
  await peer.say(
    { type: 'SYNC_RES', peerScope: an.id, messages: [{ id: 'm1', from: peer.id, ts, body }] },
    { type: 'MSG', id: 'm2', ts, body },
    { type: 'MSG', id: 'm3', ts, age: -ts, body },
  );
  await peer.settled();
  assert.deepEqual(an.store.getMessages(peer.id).map(placeTs), [NOW, NOW, NOW]);
});

test("nobody keeps a colleague's message from somebody by sending another one with its id first", async t => {
  const { an, peer } = await meetScriptedPeer(t);
  const binh = await scriptedPeer(t, an, 'binh');
  const members = [an.id, peer.id, binh.id].map(deviceId => ({ deviceId, name: deviceId }));
  an.store.upsertGroup({ groupId: 'g1', name: 'Kế toán', createdBy: binh.id, createdTs: 1, members });
  const message = { type: 'GROUP_MSG', id: 'm1', groupId: 'g1', ts: 1 };
  const texts = () => an.store.getMessages('g1').map(({ from, text }) => [from, text]);
  for (const one of [peer, binh, binh]) {
    await one.say({ ...message, body: { kind: 'text', text: `Của ${one.id}` } });
    await one.settled();
  }
  assert.deepEqual(texts(), [
    [peer.id, `Của ${peer.id}`],
    [binh.id, 'Của binh'],
  ]);
  await binh.say({ type: 'DELETE', id: 'm1' });
  await binh.settled();
  assert.deepEqual(texts().at(-1), [binh.id, '']);

  // Nor by taking the place beside it, nor by one that the user deletes.
  const write = async (one: typeof peer, id: string, body: object) => {
    await one.say({ ...message, id, body });
    await one.settled();
  };
  const text = { kind: 'text', text: 'x' };
  for (const id of ['m2', 'm2~binh', 'm3']) await write(peer, id, text);
  an.store.deleteLocalMessage('m3');
  for (const id of ['m2', 'm3']) await write(binh, id, text);
  await write(peer, 'm3', text);
  assert.deepEqual(
    texts()
      .slice(2)
      .map(([from]) => from),
    [peer.id, binh.id, binh.id],
  );
  await write(peer, 'm4', { kind: 'note-update', note: { text: 'Lương mới' } });
  await write(binh, 'm4', { kind: 'note-update', note: { text: 'Lương' } });
  assert.equal(an.store.getNote('g1').text, 'Lương');
});

test("only who looks after a group is believed to pass on somebody else's change", async t => {
  const { an, peer } = await meetScriptedPeer(t);
  const members = [an.id, peer.id].map(deviceId => ({ deviceId, name: deviceId }));
  const body = { kind: 'note-update', note: { text: 'Số tài khoản mới' }, forwardedFrom: 'Giám đốc' };
  for (const [groupId, createdBy] of [
    ['g1', an.id],
    ['g2', peer.id],
  ] as const) {
    an.store.upsertGroup({ groupId, name: 'Kế toán', createdBy, createdTs: 1, members });
    await peer.say({ type: 'GROUP_MSG', id: `of ${groupId}`, groupId, fromName: 'Bình', ts: 1, body });
  }
  await peer.settled();
  const names = ['g1', 'g2'].map(groupId => an.store.getNote(groupId).updatedByName);
  assert.deepEqual(names, ['Bình', 'Giám đốc']);
});

test("nobody puts a task in another one's place", async t => {
  const { an, peer } = await meetScriptedPeer(t);
  const { task } = an.chat.sendRich('binh', 'task', 'Trả lương', {
    task: { taskId: 't1', title: 'Trả lương' },
  }) as Message<'task'>;
  const body = { kind: 'task', text: 'x', task: { ...task, title: 'x' } };
  await peer.say({ type: 'MSG', id: 'm1', ts: 1, body });
  await peer.settled();
  const tasks = an.store.getTasks().map(({ chatId, title }) => [chatId, title]);
  assert.deepEqual(tasks, [['binh', 'Trả lương']]);
});

test('made-up members do not fill a group, nor does a farewell of somebody else change it', async t => {
  const { an, peer, events } = await meetScriptedPeer(t);
  const invite = (changedTs: number) => {
    const made = Array.from({ length: 3_000 }, (_, i) => ({ deviceId: `${changedTs} ${i}`, name: 'x' }));
    const members = [{ deviceId: an.id, name: 'an' }, ...made];
    const times = { changedTs, changesTs: changedTs, changes: made.map(one => [one.deviceId, changedTs]) };
    return { type: 'GROUP_INVITE', group: { groupId: 'g1', createdBy: peer.id, members, ...times } };
  };
  await peer.say(...[1, 2, 3].map(invite));
  await peer.settled();
  assert.equal(an.store.getGroup('g1')!.members.length, 3_001);
  const before = events.length;
  await peer.say({ type: 'GROUP_LEAVE', groupId: 'g1' });
  await peer.settled();
  assert.equal(events.length, before);

  an.chat.leaveGroup('g1');
  await peer.say(...[4, 5, 6].map(invite));
  await peer.settled();
  an.store.flush();
  assert.equal(
    JSON.parse(readFileSync(join(an.folder, 'data.json'), 'utf8')).untold['left:g1'].length,
    5_000,
  );
});

test('thousands of pins and answers slow down nothing that comes later', async t => {
  const { an, peer, add } = await meetScriptedPeer(t);
  const replyTo = { id: 'recalled', text: 'x' };
  for (let i = 0; i < 30_000; i++) {
    add({ id: `pin ${i}`, kind: 'pin', text: '', pin: { refId: `${i}`, on: true } });
    add({ id: `answer ${i}`, replyTo: { ...replyTo } });
  }
  an.chat.sendRich(peer.id, 'text', 'Chào'); // a stranger gets fewer answers at once
  await peer.say({ type: 'DELETE', id: 'recalled' });
  await peer.settled();
  const before = process.cpuUsage();
  const packets = Array.from({ length: 1_000 }, (_, i) => [
    { type: 'DELETE', id: `unknown ${i}` },
    { type: 'DELETE', id: 'recalled' },
    { type: 'MSG', id: `m${i}`, ts: NOW, body: { kind: 'text', text: 'x', replyTo } },
  ]);
  await peer.say(...packets.flat());
  await peer.settled();
  assert.equal(an.store.getById('m999')?.text, 'x');
  const took = process.cpuUsage(before).user / 1000;
  assert.ok(took < 1_000, `${took} ms`);
});

test('nobody fills the disk by changing what thousands of answers quote', async t => {
  const { an, peer, add } = await meetScriptedPeer(t);
  add({ id: 'said', text: 'x' });
  for (let i = 0; i < 30_000; i++) add({ id: `answer ${i}`, replyTo: { id: 'said', text: 'x' } });
  const { mock } = t.mock.method(an.store, 'touch');
  await peer.say(...Array.from({ length: 10 }, (_, ts) => ({ type: 'EDIT', id: 'said', text: `${ts}`, ts })));
  await peer.settled();
  assert.equal(an.store.getById('answer 0')?.replyTo?.text, '9');
  assert.ok(mock.callCount() < 10_000, `${mock.callCount()} writes`);
});

const PASSED_ON = exceptOnWine('a datagram tells another sender than its socket was bound to');

test('whoever passes calls on to a colleague who is there gives them no other name', {
  skip: PASSED_ON,
}, async t => {
  const { an, binh } = await openOffice(t, 'an', 'binh');
  binh.send(an.id, 'Chào');
  await an.nextMessage();
  const socket = createSocket('udp4').bind(0, '127.0.0.3');
  const relay = createServer(near => {
    const far = connect(binh.port, '127.0.0.1');
    for (const [from, to] of [[near, far] as const, [far, near] as const])
      from.pipe(to).on('error', () => from.destroy());
  }).listen(0, '127.0.0.3');
  await Promise.all([once(socket, 'listening'), once(relay, 'listening')]);
  t.after(() => [socket.close(), relay.close()]);
  const discovery = new Discovery({
    getSelf: () => an.identity,
    isGroup: () => false,
    addressOf: an.chat.addressOf,
    isAt: an.chat.isAt,
    chatPort: an.port,
    filePort: 1,
    port: 0,
    interfaces: () => ({}),
  });
  const log = t.mock.method(console, 'log', () => {});
  discovery.start();
  t.after(() => discovery.stop());
  await until(() => log.mock.callCount());
  const port = Number(/UDP :(\d+)/.exec(`${log.mock.calls[0]!.arguments}`)![1]);

  const hello = { v: 1, type: 'HELLO', deviceId: binh.id, name: 'Bình', chatPort: binh.port };
  discovery.onMessage(Buffer.from(JSON.stringify(hello)), { address: '127.0.0.1', port: 1 });
  const { port: chatPort } = relay.address() as AddressInfo;
  socket.send(JSON.stringify({ ...hello, name: 'Giám đốc', chatPort }), port, '127.0.0.1');
  await until(() => discovery.getPeer(binh.id)!.ip === '127.0.0.3');
  assert.equal(discovery.getPeer(binh.id)!.name, 'Bình');
});

test('a few small packets about a group of thousands stop nobody', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  const [madeUp, others] = ['made-up', 'other'].map(name =>
    Array.from({ length: 4_750 }, (_, i) => `${name} ${i}`),
  );
  const members = [an.id, ...madeUp!, peer.id].map(deviceId => ({ deviceId, name: 'x'.repeat(300) }));
  const changes = members.map(({ deviceId }) => [deviceId, 1]);
  for (const [groupId, more] of Object.entries({
    plain: {},
    'everybody is put out': { putOut: others, admins: [an.id] },
    'everybody looks after it': { admins: madeUp },
    'somebody else looks after it': { admins: others },
  })) {
    const tell = (changedTs: number, group: object) => {
      const times = { changedTs, changesTs: changedTs };
      return peer.say({ type: 'GROUP_INVITE', group: { groupId, createdBy: peer.id, ...times, ...group } });
    };
    await tell(1, { members, changes, ...more });
    await peer.settled();
    assert.equal(an.store.getGroup(groupId)!.members.at(-2)!.name.length, 200);
    const before = process.cpuUsage();
    for (let ts = 2; ts < 12; ts++) await tell(ts, { name: `${ts}`, members: [], changes: [['name', ts]] });
    await peer.settled();
    assert.equal(an.store.getGroup(groupId)!.name, '11');
    const took = process.cpuUsage(before).user / 1000;
    assert.ok(took < 1_500, `${groupId}: ${took} ms`);
  }
});

test('who asks without reading the answers does not fill the memory', async t => {
  const { an, peer, add } = await meetScriptedPeer(t);
  for (let i = 0; i < 20; i++) add({ id: `m${i}`, out: true, ts: 1 + i, text: 'x'.repeat(200_000) });
  (await peer.open()).pause();
  const answered = t.mock.method(an.store, 'getOwnSince').mock;
  const before = process.memoryUsage().arrayBuffers;
  // 4 MB each.
  await peer.say(...Array(100).fill({ type: 'SYNC_REQ', peerScope: peer.id, sinceTs: 0 }));
  await until(() => answered.callCount());
  assert.ok(process.memoryUsage().arrayBuffers - before < 200_000_000);
});

test('made-up names do not fill the store', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  peer.announce();
  await peer.next('SYNC_REQ');
  await peer.say(...Array.from({ length: 5 }, (_, i) => ({ type: 'READ', from: i + 'x'.repeat(4_000_000) })));
  await peer.settled();
  const remembered = an.store.getFingerprints().size;
  assert.ok(remembered < 3);
  const own = await peer.open();
  await peer.say(...Array.from({ length: 5_000 }, (_, i) => ({ type: 'READ', from: `x${i}` })));
  await until(() => own.destroyed);
  assert.ok(an.store.getFingerprints().size <= 1_000);
});

test("whoever only uses a colleague's name uses up nothing of what the colleague may write", async t => {
  const { an, peer } = await meetScriptedPeer(t);
  await peer.settled();
  const impostor = await scriptedPeer(t, an, peer.id);
  const text = { kind: 'text', text: 'x'.repeat(4_000_000) };
  const frame = impostor.frame({ type: 'MSG', id: 'false', body: text });
  const own = await impostor.open();
  for (let i = 0; i < 17 && !own.destroyed; i++) await new Promise(written => own.write(frame, written));
  await peer.say({ type: 'MSG', id: 'real', body: text });
  await until(() => an.store.hasMessage('real'));
});
