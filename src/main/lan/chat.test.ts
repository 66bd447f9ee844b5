import assert from 'node:assert/strict';
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { type TestContext, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { hurry, openOffice, twoPeers, until } from '../../../test/kit/peers.ts';
import { breakOff, meetScriptedPeer, scriptedPeer } from '../../../test/kit/scripted-peer.ts';
import { Store } from '../store/store.ts';

test('a message waits for a peer that is away', async t => {
  const { an, binh } = await twoPeers(t);
  await binh.stop();
  const message = an.send(binh.id, 'Xin chào');
  await until(() => message.state === 'queued');
  await binh.start();
  assert.equal((await binh.nextMessage()).text, 'Xin chào');
  await until(() => message.state === 'delivered');
  binh.chat.sendRead(an.id);
  await until(() => message.state === 'read');
});

test('a reaction is read by whoever has nothing else to read', async t => {
  const { an, binh } = await twoPeers(t);
  const text = an.send(binh.id, 'Xin chào');
  binh.store.unread.add(await binh.nextMessage());
  const react = () =>
    an.chat.sendRich(binh.id, 'reaction', '', { reaction: { refId: text.id, emoji: '👍', on: true } });
  const first = await react();
  await until(() => first.state === 'delivered');
  binh.store.unread.seen(an.id);
  const second = await react();
  await until(() => second.state === 'read');
  assert.deepEqual([text.state, first.state], ['read', 'read']);
});

test('two messages at once share one connection and keep their order', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  peer.announce();
  for (const text of ['một', 'hai']) an.send(peer.id, text);
  const texts = [await peer.next('MSG'), await peer.next('MSG')].map(({ body }) => body.text);
  assert.deepEqual([texts, peer.sockets.size], [['một', 'hai'], 1]);
});

test('what a failed attempt left behind goes first', async t => {
  const { an, peer, add } = await meetScriptedPeer(t);
  peer.announce();
  await peer.next('SYNC_REQ');
  add({ id: 'm1', out: true, state: 'queued', text: 'một' });
  an.send(peer.id, 'hai');
  const texts = [await peer.next('MSG'), await peer.next('MSG')].map(({ body }) => body.text);
  assert.deepEqual(texts, ['một', 'hai']);
});

test('nothing overtakes what a lost connection has left open', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  const { groupId } = an.chat.createGroup('Kế toán', [peer.id]);
  peer.announce();
  await peer.next('SYNC_REQ');
  const sendAll = async (text: string) => {
    an.send(peer.id, text);
    an.chat.sendGroupRich(groupId, 'text', text);
    an.chat.sendAnnounce(text);
  };
  for (const text of ['một', 'hai', 'ba']) await sendAll(text);
  while (peer.heard.filter(({ type }) => type === 'MSG').length < 6) await peer.next('SYNC_REQ');
  await breakOff([...peer.sockets][0]!);
  peer.heard.length = 0;
  await sendAll('bốn');
  await until(() => peer.heard.filter(({ body }) => body?.text === 'bốn').length === 3);
  for (const isOfChat of [
    ({ type, body }: any) => type === 'MSG' && body.kind === 'text',
    ({ type }: any) => type === 'GROUP_MSG',
    ({ body }: any) => body?.kind === 'announce',
  ])
    assert.deepEqual(
      peer.heard.filter(isOfChat).map(({ body }) => body.text),
      ['một', 'hai', 'ba', 'bốn'],
    );
});

test('whoever cannot keep a message hangs up, so that it comes again', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  const isSafe = t.mock.getter(Store.prototype, 'isSafe', () => false);
  const message = { type: 'MSG', id: 'm1', ts: 1, body: { kind: 'text', text: 'Chào' } };
  const connection = await peer.open();
  await peer.say(message);
  await until(() => connection.destroyed);
  assert.deepEqual([an.store.hasMessage('m1'), peer.heard], [true, []]);
  isSafe.mock.restore();
  await peer.say(message);
  assert.equal((await peer.next('ACK')).id, 'm1');
});

test('a message that no reader would accept stays here and holds nothing up', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  peer.announce();
  const large = an.send(peer.id, 'x'.repeat(4_194_304));
  await until(() => large.state === 'queued');
  an.send(peer.id, 'nhỏ');
  assert.equal((await peer.next('MSG')).body.text, 'nhỏ');
});

/** Lets time pass in the channel until something has happened on the wire. */
async function wait(t: TestContext, happened: () => boolean): Promise<void> {
  while (!happened()) {
    await new Promise(setImmediate);
    t.mock.timers.tick(1_000);
  }
}

test('a peer seen all the while gets what a broken or silent connection lost', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  peer.announce();
  await peer.next('SYNC_REQ');
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const message = an.send(peer.id, 'Xin chào');
  await peer.next('MSG');
  an.chat.createGroup('Kế toán', [peer.id]);
  await peer.next('GROUP_INVITE');
  for (const socket of peer.sockets) socket.destroy();
  const hasCopy = () => peer.heard.some(({ id }) => id === message.id);
  await wait(t, hasCopy);
  await peer.next('MSG');
  await peer.next('GROUP_INVITE');
  const [silent] = peer.sockets;
  await wait(t, hasCopy);
  assert.ok(silent!.destroyed);
});

test('what is under way is not sent again on the same connection', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  const { groupId } = an.chat.createGroup('Kế toán', [peer.id]);
  peer.announce();
  await peer.next('SYNC_REQ');
  an.send(peer.id, 'Xin chào');
  an.chat.sendGroupRich(groupId, 'text', 'Chào cả nhóm');
  an.chat.sendAnnounce('Nghỉ lễ');
  peer.announce({ avatarHash: '0123456789abcdef' });
  await peer.next('AVATAR_REQ');
  an.send(peer.id, 'Còn đó không?');
  while ((await peer.next('MSG')).body.text !== 'Còn đó không?');
  assert.deepEqual(
    peer.heard.filter(({ type }) => type === 'MSG' || type === 'GROUP_MSG').map(({ body }) => body.text),
    ['Chào cả nhóm'],
  );
});

test('a peer that has not been reached is caught up as soon as it can be', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  an.chat.createGroup('Kế toán', [peer.id]);
  t.mock.timers.enable({ apis: ['setTimeout'] });
  peer.server.close();
  peer.announce();
  an.send(peer.id, 'Xin chào');
  await once(peer.server.listen(peer.port, '127.0.0.1'), 'listening');
  t.mock.timers.tick(1_000);
  for (const type of ['MSG', 'GROUP_INVITE', 'SYNC_REQ']) await peer.next(type);
});

test('a peer whose firewall lets nobody in is reached on the connection that it has opened', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  peer.server.close();
  await peer.settled();
  peer.announce();
  const message = an.send(peer.id, 'Xin chào');
  assert.equal((await peer.next('MSG')).id, message.id);
  assert.equal(message.state, 'sending');
});

test('a peer that moved is called at its new address, one in two networks stays connected', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  const elsewhere = { ip: '::ffff:127.0.0.1' };
  peer.announce();
  await peer.next('SYNC_REQ');
  const [old] = peer.sockets;
  peer.announce(elsewhere);
  await peer.next('SYNC_REQ');
  await until(() => old!.destroyed);
  for (const network of [{}, elsewhere, {}]) {
    peer.announce(network);
    an.send(peer.id, 'Xin chào');
    await peer.next('MSG');
  }
  assert.deepEqual([peer.sockets.size, peer.heard.filter(({ type }) => type === 'SYNC_REQ')], [1, []]);
});

test('nobody can say for a colleague that they have moved or left, also where they can only be called', async t => {
  const { an, peer, events } = await meetScriptedPeer(t);
  peer.announce();
  const { id } = an.send(peer.id, 'Chào');
  await peer.next('MSG');
  const [called] = peer.sockets;
  called!.write(peer.frame({ type: 'ACK', id }));
  await until(() => an.store.getFingerprint(peer.id));
  const impostor = await scriptedPeer(t, an, peer.id);
  impostor.announce();
  an.send(peer.id, 'Còn đó không?');
  assert.equal((await peer.next('MSG')).body.text, 'Còn đó không?');
  assert.deepEqual([an.chat.addressOf(peer.id), an.chat.isKeyWarned(peer.id)], ['127.0.0.1', false]);
  assert.deepEqual([impostor.heard, events.filter(([name]: any) => name === 'key-changed')], [[], []]);
});

test('an attempt that fails does not take back what arrived meanwhile', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  await peer.open();
  hurry(t);
  const silent = createServer().listen(0, '127.0.0.1');
  await once(silent, 'listening');
  t.after(() => silent.close());
  peer.announce({ chatPort: (silent.address() as AddressInfo).port });
  const [attempt] = await once(silent, 'connection');
  const message = an.send(peer.id, 'Xin chào');
  await peer.say({ type: 'ACK', id: message.id });
  await once(attempt.resume(), 'close');
  await peer.settled();
  assert.equal(message.state, 'delivered');
});

test('a connection is given up when its peer leaves', async t => {
  const { peer } = await meetScriptedPeer(t);
  peer.announce();
  await peer.next('SYNC_REQ');
  const [first] = peer.sockets;
  peer.announce({ online: false });
  await once(first!, 'close');
});

test('a device is known by its first certificate', async t => {
  const { an, peer, events } = await meetScriptedPeer(t);
  const text = (id: string) => ({ type: 'MSG', id, ts: 1, body: { kind: 'text', text: id } });
  await peer.say(text('first'));
  await peer.next('ACK');
  assert.deepEqual([...an.alive], [peer.id]);
  const impostor = await scriptedPeer(t, an, peer.id);
  events.length = 0;
  an.alive.clear();
  await impostor.say(text('second'));
  impostor.announce();
  an.send(peer.id, 'Chào');
  assert.equal((await peer.next('MSG')).body.text, 'Chào', 'on the connection that it has opened itself');
  // Either of them may be the false one. While the device is here, nobody can have it shut out.
  await until(() => events.length);
  assert.deepEqual([events, an.chat.isShutOut(peer.id)], [[['key-changed', { deviceId: peer.id }]], false]);
  await breakOff(await peer.open());
  await until(() => an.store.getPending(peer.id).length === 1);
  const message = an.send(peer.id, 'Bí mật');
  await until(() => message.state === 'queued');
  assert.deepEqual([impostor.heard, an.chat.isShutOut(peer.id)], [[], true]);
  assert.deepEqual([an.store.hasMessage('second'), an.alive.size], [false, 0]);

  // The user removes the device from the remembered ones.
  an.store.deleteFingerprint(peer.id);
  an.chat.resetKeyWarning(peer.id);
  await impostor.say(text('third'));
  assert.equal((await impostor.next('ACK')).id, 'third');
  an.send(peer.id, 'Chào lại');
  assert.equal((await impostor.next('MSG')).body.text, 'Chào');
  assert.equal(events.filter(([name]: any) => name === 'key-changed').length, 1);
});

test('a device that somebody had blocked while it was away is welcome again', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  await peer.settled();
  await once((await peer.open()).destroy(), 'close');
  const impostor = await scriptedPeer(t, an, peer.id);
  // It takes a moment until An notices that the device is gone.
  for (; !an.chat.isShutOut(peer.id); await pause(10)) await impostor.say({ type: 'READ', upToTs: 1 });
  await peer.settled();
  assert.ok(!an.chat.isShutOut(peer.id));

  // The user has compared the codes, and it is the one who is here that is false.
  an.store.deleteFingerprint(peer.id);
  an.chat.resetKeyWarning(peer.id);
  await once(await peer.open(), 'close');
});

test('an address that has changed hands makes nobody an impostor, and no message reaches the wrong one', async t => {
  const { an, binh, chi } = await openOffice(t, 'an', 'binh', 'chi');
  for (const { id } of [binh, chi]) an.send(id, 'Chào');
  await Promise.all([binh.nextMessage(), chi.nextMessage()]);
  const events: unknown[] = [];
  an.chat.on('key-changed', device => void events.push(device));
  await chi.stop();
  const atBinhs = { ...an.store.getPeer(binh.id)!, lastSeen: 0 };
  for (const deviceId of [chi.id, 'virtual-machine']) {
    an.hear({ ...atBinhs, deviceId });
    const message = an.send(deviceId, 'Riêng');
    await until(() => message.state === 'queued');
  }
  // Somebody who doesn't know yet who has the address.
  const stranger = await scriptedPeer(t, binh, 'stranger');
  await stranger.say({ type: 'MSG', id: 'm1', to: chi.id, ts: 1, body: { kind: 'text', text: 'Riêng' } });
  await once(await stranger.open(), 'close');
  assert.deepEqual([events, an.store.getFingerprint('virtual-machine')], [[], undefined]);
  assert.ok(!binh.store.searchMessages('Riêng').length);
});
