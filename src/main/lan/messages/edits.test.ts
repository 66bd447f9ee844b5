import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openOffice, twoPeers, until } from '../../../../test/kit/peers.ts';
import { meetScriptedPeer } from '../../../../test/kit/scripted-peer.ts';

test('an edit and a recall reach the peer', async t => {
  const { an, binh } = await twoPeers(t);
  const sent = an.send(binh.id, 'Họp lúc 3 gờ');
  const received = await binh.nextMessage();
  const table = '\tThứ ba\nHọp\t3 giờ';
  an.chat.editMessage(sent.id, table);
  await until(() => received.text === table && received.edited);
  assert.equal(received.editedTs, sent.editedTs);
  an.chat.recall(sent.id);
  await until(() => received.deleted && received.text === '');
  assert.deepEqual([sent.deleted, sent.text], [true, '']);
});

test('a recall in a group reaches every member', async t => {
  const { an, binh, chi } = await openOffice(t, 'an', 'binh', 'chi');
  const { groupId } = an.chat.createGroup('Kế toán', [binh.id, chi.id]);
  const { id } = an.chat.sendGroupRich(groupId, 'text', 'Nhầm nhóm');
  await Promise.all([binh.nextMessage(), chi.nextMessage()]);
  an.chat.recall(id);
  await until(() => binh.store.getById(id)?.deleted && chi.store.getById(id)?.deleted);
});

test('what was recalled is gone from the pins that quote it, also where the message is not held', async t => {
  const { an, binh, chi } = await openOffice(t, 'an', 'binh', 'chi');
  const { groupId } = an.chat.createGroup('Kế toán', [binh.id, chi.id]);
  const { id } = an.chat.sendGroupRich(groupId, 'text', 'Mật khẩu là 1234');
  await Promise.all([binh.nextMessage(), chi.nextMessage()]);
  const quotes = () =>
    [an, binh, chi].flatMap(({ store }) => store.getOfKind(groupId, 'pin').map(({ pin }) => pin.refText));
  binh.chat.sendGroupRich(groupId, 'pin', '', { pin: { refId: id, on: true, refText: 'Mật khẩu là 1234' } });
  await until(() => quotes().length === 3);
  chi.store.deleteLocalMessage(id);
  an.chat.recall(id);
  await until(() => `${quotes()}` === ',,');
});

test('whoever was away reads nothing recalled in the answer of somebody who hasn’t heard of it', async t => {
  for (const isHeardFirst of [false, true]) {
    const { an, binh, chi } = await openOffice(t, 'an', 'binh', 'chi');
    const { groupId } = an.chat.createGroup('Kế toán', [binh.id, chi.id]);
    await until(() => chi.store.getGroup(groupId));
    await chi.stop();
    const { id, text } = an.chat.sendGroupRich(groupId, 'text', 'Mật khẩu là 1234');
    await binh.nextMessage();
    binh.chat.sendGroupRich(groupId, 'text', 'Đã nhận', { replyTo: { id, text, senderName: 'an' } });
    await an.nextMessage();
    await binh.stop();
    an.chat.recall(id);
    if (isHeardFirst) {
      await chi.start();
      await until(() => !an.store.getUntold(chi.id).length);
    }
    await an.stop();
    if (!isHeardFirst) await chi.start();
    await binh.start();
    const answer = await chi.nextMessage();
    assert.equal(answer.replyTo?.text, isHeardFirst ? '' : text);
    await an.start();
    await until(() => !chi.store.getById(answer.id)?.replyTo?.text);
  }
});

test('whoever joins later reads nothing in answers that was recalled before', async t => {
  const { an, binh, chi } = await openOffice(t, 'an', 'binh', 'chi');
  const { groupId } = an.chat.createGroup('Kế toán', [binh.id]);
  const { id, text } = an.chat.sendGroupRich(groupId, 'text', 'Mật khẩu là 1234');
  await binh.nextMessage();
  binh.chat.sendGroupRich(groupId, 'text', 'Đã nhận', { replyTo: { id, text, senderName: 'an' } });
  an.chat.recall(id);
  await until(() => binh.store.getById(id)?.deleted);
  an.chat.addMembers(groupId, [chi.id]);
  assert.deepEqual((await chi.nextMessage()).replyTo, { id, text: '', senderName: 'an' });
});

test('an answer tells that what it quotes was changed, unless the new words were answered', async t => {
  const { an, binh, chi } = await openOffice(t, 'an', 'binh', 'chi');
  const { groupId } = an.chat.createGroup('Kế toán', [binh.id]);
  const { id } = an.chat.sendGroupRich(groupId, 'text', '**Gạch**\n265.000');
  const answer = (text: string) =>
    binh.chat.sendGroupRich(groupId, 'text', 'Chốt', { replyTo: { id, text, senderName: 'an' } }).id;
  await binh.nextMessage();
  const before = answer('Gạch 265.000');
  await an.nextMessage();
  an.chat.editMessage(id, '**Gạch**\n295.000');
  await until(() => binh.store.getById(id)?.edited);
  const [meanwhile, after] = [answer('Gạch 265.000'), answer('Gạch 295.000')];
  an.chat.addMembers(groupId, [chi.id]); // who gets the answers alone
  for (const { store } of [an, binh, chi]) {
    await until(() => store.getById(after));
    const quotes = [before, meanwhile, after].map(each => store.getById(each)!.replyTo!);
    assert.deepEqual(
      quotes.map(({ text, edited = false }) => [text, edited]),
      [true, true, false].map(edited => ['**Gạch**\n295.000', edited]),
    );
  }
});

test('what is taken back while a connection is still being made is not sent', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  peer.announce();
  const { groupId } = an.chat.createGroup('Kế toán', [peer.id]);
  const event = { eventId: 'e1', title: 'Nhầm', at: 1 };
  an.chat.sendGroupRich(groupId, 'text', 'Chào');
  an.chat.recall(an.chat.sendGroupRich(groupId, 'event', '', { event }).id);
  an.chat.sendGroupRich(groupId, 'text', 'Xong');
  const heard = [await peer.next('GROUP_MSG'), await peer.next('GROUP_MSG')];
  assert.deepEqual(
    heard.map(({ body }) => body.text),
    ['Chào', 'Xong'],
  );
});

test('a recall is known to be untold as soon as the message is gone, or the end of the program could come between', async t => {
  const { an, binh } = await twoPeers(t);
  const { id } = an.send(binh.id, 'Nhầm');
  let untold: unknown[] = [];
  an.chat.on('deleted', () => {
    untold = an.store.getUntold(binh.id);
  });
  an.chat.recall(id);
  assert.deepEqual(untold, [{ topic: 'changed', id }]);
});

test('only own texts are edited, and nothing is recalled twice', async t => {
  const { an, binh } = await twoPeers(t);
  const events: unknown[] = [];
  an.chat.on('edited', edit => void events.push(edit));
  an.chat.on('deleted', message => void events.push(message));
  binh.send(an.id, 'của Bình');
  const received = await an.nextMessage();
  const text = an.send(binh.id, 'của An');
  const poll = an.chat.sendRich(binh.id, 'poll', '?', { poll: { question: '?', options: ['a', 'b'] } });
  for (const [message, change] of [
    [received, 'khác'],
    [poll, 'khác'],
    [text, '   '],
  ] as const)
    assert.equal(an.chat.editMessage(message.id, change), message);
  assert.equal(an.chat.recall(received.id), received);
  assert.equal(an.chat.recall('unknown'), undefined);
  assert.deepEqual([events, received.text, poll.text, text.text], [[], 'của Bình', '?', 'của An']);
  an.chat.recall(text.id);
  an.chat.recall(text.id);
  assert.deepEqual(events, [{ id: text.id, peerId: binh.id }]);
});

test('a recall is said again until it was heard', async t => {
  const { an, peer, add } = await meetScriptedPeer(t);
  add({ id: 'm1', out: true, state: 'delivered' });
  peer.announce();
  an.chat.recall('m1');
  for (const isHeard of [false, true]) {
    assert.equal((await peer.next('DELETE')).id, 'm1');
    const { id, body } = await peer.next('MSG');
    assert.deepEqual(body, { kind: 'text' }, 'no version keeps it');
    if (isHeard) await peer.say({ type: 'ACK', id });
    await peer.settled();
    peer.announce({ online: false });
    peer.announce();
  }
  await peer.next('SYNC_REQ');
  await peer.settled();
  assert.ok(!peer.heard.some(({ type }) => type === 'DELETE'));
});

test('the author knows who can still read what was recalled while they were away', async t => {
  const { an, binh, chi } = await openOffice(t, 'an', 'binh', 'chi');
  const { groupId } = an.chat.createGroup('Kế toán', [binh.id, chi.id]);
  const read = [an.send(binh.id, 'Lương'), an.chat.sendGroupRich(groupId, 'text', 'Lương')];
  await until(() => read.every(({ id }) => binh.store.getById(id)) && chi.store.getById(read[1]!.id));
  await until(() => read.every(({ state }) => state === 'delivered' || state === 'read'));
  await until(() => read[1]!.delivery![chi.id]);
  await binh.stop();
  const unread = an.send(binh.id, 'Thưởng');
  const holders = () => [...read, unread].map(({ stillWith }) => stillWith);
  for (const { id } of [...read, unread]) an.chat.recall(id);
  await until(() => !an.store.getUntold(chi.id).length);
  assert.deepEqual(holders(), [[binh.id], [binh.id], undefined]);
  const told: unknown[] = [];
  an.chat.on('state', ({ id, stillWith }) => void (stillWith && told.push([id, stillWith])));
  await binh.start();
  await until(() => told.length === read.length);
  assert.deepEqual(
    told,
    read.map(({ id }) => [id, []]),
  );
  assert.deepEqual(holders(), [[], [], undefined]);
});

test('who hasn’t heard of a change has not read it', async t => {
  const { an, peer, add } = await meetScriptedPeer(t);
  const message = add({ id: 'm1', out: true, state: 'read', text: '10 thùng' });
  peer.announce();
  an.chat.editMessage(message.id, '15 thùng');
  const { id } = await peer.next('MSG');
  for (const isHeard of [false, true]) {
    if (isHeard) await peer.say({ type: 'ACK', id });
    await peer.say({ type: 'READ', upToTs: message.ts });
    await peer.settled();
    assert.equal(message.state, isHeard ? 'read' : 'delivered');
  }
});

test('whoever is not in the group any more loses what was recalled, and reads no corrections', async t => {
  const { an, binh } = await twoPeers(t);
  const { groupId } = an.chat.createGroup('Kế toán', [binh.id]);
  const [salary, plan] = [
    an.chat.sendGroupRich(groupId, 'text', 'Lương'),
    an.chat.sendGroupRich(groupId, 'text', 'Kế hoạch'),
  ];
  await until(() => binh.store.getById(plan.id) && plan.delivery?.[binh.id]);
  an.chat.removeMember(groupId, binh.id);
  an.chat.editMessage(plan.id, 'Kế hoạch mới');
  an.chat.recall(salary.id);
  await until(() => binh.store.getById(salary.id)?.deleted);
  assert.equal(binh.store.getById(plan.id)?.text, 'Kế hoạch');
});
