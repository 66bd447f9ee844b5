/** What is done while a colleague's computer is off reaches them as soon as it is back. */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { openOffice, twoPeers, until } from '../../../../test/kit/peers.ts';
import { ANNOUNCE_CHAT_ID } from '../../../shared/messages/chats.ts';

test('what was taken back or changed', async t => {
  const { an, binh, chi } = await openOffice(t, 'an', 'binh', 'chi');
  const { groupId } = an.chat.createGroup('Kế toán', [binh.id, chi.id]);
  const event = { eventId: 'e1', title: 'Họp', at: Date.now() + 3_600_000 };
  const meeting = an.chat.sendGroupRich(groupId, 'event', '', { event });
  const time = an.send(binh.id, 'lúc 3 giờ');
  await until(() => binh.store.getById(meeting.id) && binh.store.getById(time.id));
  await binh.stop();

  an.chat.editMessage(time.id, 'lúc 2 giờ');
  an.chat.recall(meeting.id);
  const mistakes = [
    an.chat.sendRich(binh.id, 'task', '', {
      task: { taskId: 't1', title: 'Nhầm', assignee: binh.id },
    }),
    an.chat.sendGroupRich(groupId, 'event', '', { event }),
  ];
  for (const { id } of mistakes) an.chat.recall(id);
  an.store.deleteLocalMessage(meeting.id);
  await an.stop();
  await an.start();
  await binh.start();
  const heard: string[] = [];
  binh.chat.on('message', ({ id }) => heard.push(id));
  await until(() => binh.store.getById(meeting.id)?.deleted);
  await until(() => binh.store.getById(time.id)?.text === 'lúc 2 giờ');
  const last = an.chat.sendGroupRich(groupId, 'text', 'Xong');
  await until(() => heard.includes(last.id));
  assert.deepEqual([heard, binh.store.getEvents()], [[last.id], []]);
  await until(() => !an.store.getUntold(binh.id).length);
  assert.deepEqual(an.store.getPending(groupId, 'somebody new'), [last]);
});

test('what was taken back or changed before the update to this version', async t => {
  const { an, binh } = await twoPeers(t);
  const [time, mistake] = [an.send(binh.id, 'lúc 3 giờ'), an.send(binh.id, 'Nhầm')];
  await until(() => binh.store.getById(mistake.id));
  await binh.stop();
  an.chat.editMessage(time.id, 'lúc 2 giờ');
  an.chat.recall(mistake.id);
  await an.stop();
  const path = join(an.folder, 'data.json');
  const { untold, outbox, ...before } = JSON.parse(readFileSync(path, 'utf8'));
  writeFileSync(path, JSON.stringify(before));
  await an.start();
  await binh.start();
  await until(() => binh.store.getById(mistake.id)?.deleted);
  await until(() => binh.store.getById(time.id)?.text === 'lúc 2 giờ');
});

test('that something was read', async t => {
  const { an, binh } = await twoPeers(t);
  const message = an.send(binh.id, 'Chào');
  const post = an.chat.sendAnnounce('Nghỉ lễ');
  await until(() => binh.store.getById(post.id) && message.state === 'delivered');
  binh.store.unread.add(binh.store.getById(message.id)!);
  await an.stop();
  await an.start();
  assert.equal(binh.send(an.id, 'Chào An').kind, 'text');
  await an.nextMessage();
  assert.equal(an.store.getById(message.id)?.state, 'delivered');

  await an.stop();
  binh.store.unread.seen(an.id);
  binh.chat.sendAnnounceRead(post.id, an.id);
  await binh.stop();
  await binh.start();
  await an.start();
  await until(() => an.store.getById(message.id)?.state === 'read');
  await until(() => an.store.getOfKind(ANNOUNCE_CHAT_ID, 'announce-read').length === 1);
  await until(() => !binh.store.getUntold(an.id).length);
});

test('what its author has removed from their own screen', async t => {
  const { an, binh, chi } = await openOffice(t, 'an', 'binh', 'chi');
  const { groupId } = an.chat.createGroup('Kế toán', [binh.id, chi.id]);
  await until(() => binh.store.getGroup(groupId) && chi.store.getGroup(groupId));
  await binh.stop();
  an.time = Date.now();
  const one = an.send(binh.id, 'một');
  an.time++;
  const two = an.send(binh.id, 'hai');
  an.chat.sendGroupRich(groupId, 'text', 'ba');
  assert.equal((await chi.nextMessage()).text, 'ba');
  an.store.deleteLocalMessage(two.id);
  for (const chatId of [binh.id, groupId]) an.store.clearLocal(chatId);
  assert.deepEqual([an.store.getMessages(binh.id), an.store.searchMessages('ba')], [[], []]);
  await an.stop();
  await an.start();
  await binh.start();
  await until(
    () => binh.store.getMessages(an.id).length === 2 && binh.store.getMessages(groupId).length === 1,
  );
  assert.deepEqual(
    binh.store.getMessages(an.id).map(({ text }) => text),
    ['một', 'hai'],
  );
  await until(() => !an.store.getOwn(one.id) && !an.store.getPending(binh.id).length);
  assert.ok(!an.store.getPending(groupId, 'somebody new').length);
});
