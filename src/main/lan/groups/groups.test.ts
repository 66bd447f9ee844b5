import assert from 'node:assert/strict';
import { once } from 'node:events';
import { test } from 'node:test';
import { blackPng } from '../../../../test/kit/black-png.ts';
import { openOffice, until } from '../../../../test/kit/peers.ts';
import { meetScriptedPeer, NOW, scriptedPeer } from '../../../../test/kit/scripted-peer.ts';
import { isGroupAdmin } from '../../../shared/people.ts';
import { DAY_MS } from '../../../shared/units.ts';

test('a group message reaches every member and counts who has it', async t => {
  const { an, binh, chi } = await openOffice(t, 'an', 'binh', 'chi');
  const group = an.chat.createGroup('  ', [binh.id, chi.id]);
  assert.deepEqual([group.name, group.members.map(({ name }) => name)], ['Nhóm mới', ['an', 'binh', 'chi']]);
  await until(() => binh.store.getGroup(group.groupId) && chi.store.getGroup(group.groupId));

  await chi.stop();
  const message = an.chat.sendGroupRich(group.groupId, 'text', 'Họp lúc 3 giờ');
  const received = await binh.nextMessage();
  assert.deepEqual(
    [received.peerId, received.from, received.senderName, received.text],
    [group.groupId, an.id, 'an', 'Họp lúc 3 giờ'],
  );
  await until(() => message.state === 'delivered');
  await chi.start();
  assert.equal((await chi.nextMessage()).id, message.id);
  await until(() => message.state === 'read');
  assert.ok(message.readTs);
});

test('who was away reads a conversation as it went', async t => {
  const { an, binh, chi } = await openOffice(t, 'an', 'binh', 'chi');
  const { groupId } = an.chat.createGroup('Kế toán', [binh.id, chi.id]);
  await until(() => [binh, chi].every(({ store }) => store.getGroup(groupId)));
  const lines = ['Đi ăn không?', 'Có', 'Mấy giờ?', 'Mười hai giờ'];
  const cases = [
    { name: 'also where a clock is wrong', seconds: 60, behind: 3_600_000 },
    { name: 'also when it has only just ended', seconds: 1, behind: 0 },
  ];
  for (const { name, seconds, behind } of cases) {
    const before = chi.store.getMessages(groupId).length;
    await chi.stop();
    const pass = () => {
      an.time = chi.time = (an.time ?? Date.now()) + seconds * 1_000;
      binh.time = an.time - behind;
    };
    for (const [i, text] of lines.entries()) {
      [an, binh][i % 2]!.chat.sendGroupRich(groupId, 'text', text);
      pass();
    }
    await chi.start();
    await until(() => chi.store.getMessages(groupId).length === before + 4);
    const read = chi.store.getMessages(groupId).slice(before);
    assert.deepEqual(
      read.map(({ text }) => text),
      lines,
      name,
    );
  }
});

test('what comes late finds its place beside the messages of a wrong clock', async t => {
  const { an, binh, chi } = await openOffice(t, 'an', 'binh', 'chi');
  const { groupId } = an.chat.createGroup('Kế toán', [binh.id, chi.id]);
  await until(() => [binh, chi].every(({ store }) => store.getGroup(groupId)));
  await chi.stop();
  an.chat.sendGroupRich(groupId, 'text', 'Ai đi ăn?');
  await an.stop();
  const later = Date.now() + 600_000;
  an.time = chi.time = later;
  binh.time = later - 3_600_000;
  await chi.start();
  binh.chat.sendGroupRich(groupId, 'text', 'Mình ăn rồi');
  await until(() => chi.store.getMessages(groupId).length === 1);
  await an.start();
  await until(() => chi.store.getMessages(groupId).length === 2);
  assert.deepEqual(
    chi.store.getMessages(groupId).map(({ text }) => text),
    ['Ai đi ăn?', 'Mình ăn rồi'],
  );
});

test('a colleague who is away is named in the group all the same', async t => {
  const { an, binh } = await openOffice(t, 'an', 'binh');
  await binh.stop();
  await an.stop();
  await an.start();
  const { members } = an.chat.createGroup('Kế toán', [binh.id, 'nobody']);
  assert.deepEqual(
    members.map(({ name }) => name),
    ['an', 'binh', 'Không rõ'],
  );
});

test('a member that joins later gets the earlier messages of each author at once', async t => {
  const { an, binh, chi } = await openOffice(t, 'an', 'binh', 'chi');
  const { groupId } = an.chat.createGroup('Kế toán', [binh.id]);
  await until(() => binh.store.getGroup(groupId));
  an.chat.sendGroupRich(groupId, 'text', 'của An');
  binh.chat.sendGroupRich(groupId, 'text', 'của Bình');
  an.chat.addMembers(groupId, [chi.id, binh.id]);
  await until(() => chi.store.getMessages(groupId).length === 2);
  const texts = chi.store.getMessages(groupId).map(({ text }) => text);
  assert.deepEqual(texts.sort(), ['của An', 'của Bình']);
});

test('a new member has the notebook at once, and old messages are no news', async t => {
  const { an, binh, chi } = await openOffice(t, 'an', 'binh', 'chi');
  const { groupId } = an.chat.createGroup('Kế toán', [binh.id]);
  await until(() => binh.store.getGroup(groupId));
  an.chat.sendGroupRich(groupId, 'note-update', '', { note: { text: 'cũ' } });
  an.chat.sendGroupRich(groupId, 'text', 'của An');
  await until(() => binh.store.getNote(groupId).text);
  binh.chat.sendGroupRich(groupId, 'note-update', '', { note: { text: 'mới' } });
  await until(() => an.store.getNote(groupId).text === 'mới');
  await binh.stop();
  an.time = chi.time = Date.now() + 600_000; // so long ago that no slow computer takes it for new

  const news: string[] = [];
  const listen = () =>
    chi.chat.on('message', ({ text }, meta) => void (text && !meta?.synced && news.push(text)));
  an.chat.addMembers(groupId, [chi.id]);
  await until(() => chi.store.getGroup(groupId) && chi.store.getNote(groupId).text);
  const { text, updatedByName } = chi.store.getNote(groupId);
  assert.deepEqual([text, updatedByName], ['mới', 'binh']);

  await chi.stop();
  an.chat.sendGroupRich(groupId, 'text', 'chào Chi');
  an.time = chi.time += 60_000;
  const started = chi.start();
  listen();
  await started;
  await until(() => chi.store.getMessages(groupId).filter(({ kind }) => kind === 'text').length === 2);
  assert.deepEqual(news, ['chào Chi']);
});

test('what was written to a member who was away is news, also where they have yet to hear of the group', async t => {
  const start = Date.now();
  for (const ahead of [0, 5, -5]) {
    const { an, binh, chi } = await openOffice(t, 'an', 'binh', 'chi');
    const passHours = (hours: number) => {
      binh.time = chi.time = start + hours * 3_600_000;
      an.time = start + (hours + ahead) * 3_600_000;
    };
    passHours(0);
    const { groupId } = an.chat.createGroup('Kế toán', [binh.id]);
    await until(() => binh.store.getGroup(groupId));
    binh.chat.sendGroupRich(groupId, 'text', 'trước khi Chi vào');
    await chi.stop();
    passHours(1);
    an.chat.addMembers(groupId, [chi.id]);
    const made = an.chat.createGroup('Khách An Khang', [binh.id, chi.id]);
    await until(() => binh.store.getGroup(made.groupId));
    passHours(2);
    an.chat.sendGroupRich(groupId, 'text', 'chào Chi');
    an.chat.sendGroupRich(made.groupId, 'text', 'đơn 1');
    an.chat.renameGroup(made.groupId, 'Khách An Khang Q7');
    passHours(3);
    const started = chi.start();
    const news: string[] = [];
    chi.chat.on('message', ({ text }, meta) => void (!meta?.synced && news.push(text)));
    await started;
    await until(() => [groupId, made.groupId].flatMap(id => chi.store.getMessages(id)).length === 3);
    assert.deepEqual(news.sort(), ['chào Chi', 'đơn 1'], `An's clock is ${ahead} hours ahead`);
  }
});

test('a member who was let in while away has the right news, whoever tells them of the group', async t => {
  const start = Date.now();
  for (const [ahead, isAdmin, isLetInByAn] of [
    [0, false, true],
    [5, true, true],
    [-5, true, true],
    [5, true, false], // a change is later than the one before, whatever the clock says
  ] as const) {
    const { an, binh, chi } = await openOffice(t, 'an', 'binh', 'chi');
    const passHours = (hours: number) => {
      binh.time = chi.time = start + hours * 3_600_000;
      an.time = start + (hours + ahead) * 3_600_000;
    };
    passHours(0);
    const { groupId } = an.chat.createGroup('Kế toán', [binh.id]);
    if (isAdmin) an.chat.setGroupAdmin(groupId, binh.id, true);
    await until(() => binh.store.getGroup(groupId) && isAdmin === !!binh.store.getGroup(groupId)!.admins);
    binh.chat.sendGroupRich(groupId, 'text', 'trước khi Chi vào');
    await chi.stop();
    passHours(1);
    (isLetInByAn ? an : binh).chat.addMembers(groupId, [chi.id]);
    await until(() => binh.store.getGroup(groupId)!.members.length === 3);
    await an.stop();
    passHours(2);
    for (const text of ['chào Chi', 'đơn 1']) binh.chat.sendGroupRich(groupId, 'text', text);
    passHours(3);
    const started = chi.start();
    const news: string[] = [];
    chi.chat.on('message', ({ text }, meta) => void (!meta?.synced && news.push(text)));
    await started;
    await until(() => chi.store.getMessages(groupId).length === 3);
    assert.deepEqual(news, ['chào Chi', 'đơn 1'], `${ahead} hours, ${isAdmin}, ${isLetInByAn}`);
  }
});

test('whoever takes over the task of somebody who has left gets the whole of it', async t => {
  const { an, binh, chi, dung } = await openOffice(t, 'an', 'binh', 'chi', 'dung');
  const { groupId } = an.chat.createGroup('Kế toán', [binh.id, dung.id]);
  await until(() => binh.store.getGroup(groupId) && dung.store.getGroup(groupId));
  const tasks = ['of an', 'of binh'];
  const change = ({ chat }: typeof an, extras: object) => {
    for (const taskId of tasks) {
      const taskUpdate = { taskId, status: 'open', keepsStatus: true, ...extras } as const;
      chat.sendGroupRich(groupId, 'task-update', '', { taskUpdate });
    }
  };
  const have = ({ store }: typeof an, description: string) =>
    until(() => tasks.every(taskId => store.getTask(taskId)?.description === description));
  for (const [i, { chat }] of [an, binh].entries())
    chat.sendGroupRich(groupId, 'task', '', { task: { taskId: tasks[i]!, title: 'Quyết toán' } });
  change(an, { description: 'Sau Tết' });
  await have(binh, 'Sau Tết');
  change(binh, { status: 'doing', keepsStatus: false });
  change(binh, { description: 'Trước Tết' });
  await have(an, 'Trước Tết');
  await have(dung, 'Trước Tết');
  binh.chat.leaveGroup(groupId);
  await until(() => an.store.getGroup(groupId)?.members.length === 2);

  await chi.stop();
  an.chat.addMembers(groupId, [chi.id]);
  change(an, { assignee: chi.id });
  await chi.start();
  await until(() => tasks.every(taskId => chi.store.getTask(taskId)?.assignee));
  for (const taskId of tasks) {
    const { title, description, assignee, status, chatId } = chi.store.getTask(taskId)!;
    assert.deepEqual(
      [title, description, assignee, status, chatId],
      ['Quyết toán', 'Trước Tết', chi.id, 'doing', groupId],
    );
  }
  const authors = (['task', 'task-update'] as const).map(kind =>
    chi.store.getOfKind(groupId, kind).map(({ forwardedFrom, senderName }) => forwardedFrom ?? senderName),
  );
  assert.deepEqual(
    authors.map(names => names.filter(name => name === 'binh').length),
    [1, 4],
  );

  // Whoever was there has it all, and gets nothing twice.
  const linesOf = ({ store }: typeof an) => store.getOfKind(groupId, 'task-update').length;
  change(an, { assignee: dung.id });
  await until(() => tasks.every(taskId => dung.store.getTask(taskId)?.assignee === dung.id));
  assert.equal(linesOf(dung), linesOf(an));
});

test('a new name reaches the groups', async t => {
  const { an, binh } = await openOffice(t, 'an', 'binh');
  const { groupId } = an.chat.createGroup('Kế toán', [binh.id]);
  await until(() => binh.store.getGroup(groupId));
  const names = ({ store }: typeof an) => store.getGroup(groupId)!.members.map(({ name }) => name);
  binh.identity.name = 'Bình Trần';
  binh.chat.renamed();
  const told = once(an.chat, 'group');
  an.hear({ ...an.store.getPeer(binh.id)!, name: 'Bình Trần' });
  await told;
  assert.deepEqual(
    [names(an), names(binh)],
    [
      ['an', 'Bình Trần'],
      ['an', 'Bình Trần'],
    ],
  );
  // An administrator who doesn't know the name yet doesn't bring the old one back.
  an.identity.name = 'An Lê';
  an.chat.renameGroup(groupId, 'Phòng kế toán');
  await until(() => binh.store.getGroup(groupId)?.name === 'Phòng kế toán');
  assert.deepEqual(names(binh), ['an', 'Bình Trần'], 'until An is heard under the new name');
});

test('whoever was put out learns it, and may be let in again as may who left', async t => {
  const { an, binh, chi } = await openOffice(t, 'an', 'binh', 'chi');
  const { groupId } = an.chat.createGroup('Kế toán', [binh.id, chi.id]);
  await until(() => binh.store.getGroup(groupId) && chi.store.getGroup(groupId));
  an.chat.setGroupAdmin(groupId, binh.id, true);
  await until(() => binh.store.getGroup(groupId)?.admins?.length);
  const kicked: unknown[] = [];
  binh.chat.on('kicked', group => void kicked.push(group));
  chi.chat.on('kicked', group => void kicked.push(group));

  const notice = an.chat.sendGroupRich(groupId, 'text', 'Họp lúc 3 giờ');
  for (const { nextMessage } of [binh, chi]) await nextMessage();
  chi.chat.leaveGroup(groupId);
  await until(() => an.store.getGroup(groupId)?.members.length === 2);
  an.chat.removeMember(groupId, binh.id);
  await until(() => binh.store.getGroup(groupId)?.left);
  assert.deepEqual(kicked, [{ groupId, groupName: 'Kế toán' }]);
  assert.deepEqual(an.store.getGroup(groupId)?.admins, []);
  assert.equal(an.chat.removeMember(groupId, an.id)?.members.length, 1, 'the creator stays');

  an.chat.editMessage(notice.id, 'Họp lúc 4 giờ');
  an.chat.addMembers(groupId, [binh.id, chi.id]);
  await until(() => [binh, chi].every(({ store }) => !store.getGroup(groupId)?.left));
  await until(() => binh.store.getById(notice.id)?.text === 'Họp lúc 4 giờ');
  chi.chat.sendGroupRich(groupId, 'text', 'Cảm ơn');
  for (const { nextMessage } of [an, binh]) assert.equal((await nextMessage()).text, 'Cảm ơn');
  assert.deepEqual(
    [an, binh, chi].map(({ store }) => store.getGroup(groupId)?.members.length),
    [3, 3, 3],
  );
});

test('who is let in again tells what the others have missed, or refused before it was known to be out', async t => {
  const { an, binh, chi } = await openOffice(t, 'an', 'binh', 'chi');
  const { groupId } = an.chat.createGroup('Kế toán', [binh.id, chi.id]);
  await until(() => binh.store.getGroup(groupId) && chi.store.getGroup(groupId));
  const meeting = binh.chat.sendGroupRich(groupId, 'text', 'Họp lúc 3 giờ');
  await until(() => meeting.state === 'read');
  await chi.stop();
  const room = binh.chat.sendGroupRich(groupId, 'text', 'Phòng 2');
  await until(() => an.store.getById(room.id));
  await binh.stop();
  an.chat.removeMember(groupId, binh.id);
  await binh.start();
  binh.chat.editMessage(meeting.id, 'Họp lúc 4 giờ');
  await until(() => binh.store.getGroup(groupId)?.left && !binh.store.getUntold(an.id).length);
  await chi.start();
  await until(() => chi.store.getGroup(groupId)?.members.length === 2);

  an.chat.addMembers(groupId, [binh.id]);
  await until(() => chi.store.getById(room.id));
  await until(() => [an, chi].every(({ store }) => store.getById(meeting.id)?.text === 'Họp lúc 4 giờ'));
});

test('who is let in again tells nothing anew that they had changed long before', async t => {
  const { an, binh, chi } = await openOffice(t, 'an', 'binh', 'chi');
  const { groupId } = an.chat.createGroup('Kế toán', [binh.id, chi.id]);
  await until(() => binh.store.getGroup(groupId) && chi.store.getGroup(groupId));
  const [old, recent] = ['Họp lúc 2 giờ', 'Họp lúc 3 giờ'].map(text =>
    binh.chat.sendGroupRich(groupId, 'text', text),
  );
  await until(() => old!.state === 'read' && recent!.state === 'read');
  binh.time = Date.now() - 3 * DAY_MS;
  binh.chat.editMessage(old!.id, 'Họp lúc 4 giờ');
  binh.time = undefined;
  await until(() => [an, chi].every(({ id }) => !binh.store.getUntold(id).length));
  await chi.stop();
  an.chat.removeMember(groupId, binh.id);
  await until(() => binh.store.getGroup(groupId)?.left);
  binh.chat.editMessage(recent!.id, 'Họp lúc 5 giờ');
  an.chat.addMembers(groupId, [binh.id]);
  await until(() => !binh.store.getGroup(groupId)?.left);
  assert.deepEqual(
    binh.store.getUntold(chi.id).map(({ id }) => id),
    [recent!.id],
  );
});

test('who has left is out for whoever has not heard of it, and gets what they missed once they are let in', async t => {
  const { an, binh, chi } = await openOffice(t, 'an', 'binh', 'chi');
  const { groupId } = an.chat.createGroup('Kế toán', [binh.id, chi.id]);
  an.chat.setGroupAdmin(groupId, chi.id, true);
  await until(() => [binh, chi].every(({ store }) => store.getGroup(groupId)?.admins?.length));
  await chi.stop();
  binh.chat.leaveGroup(groupId);
  await until(() => an.store.getGroup(groupId)?.members.length === 2);
  await binh.stop();
  await an.stop();
  await chi.start();
  chi.chat.renameGroup(groupId, 'Thuế');
  chi.chat.sendGroupRich(groupId, 'text', 'Có ai không?');
  const news: string[] = [];
  await binh.start();
  binh.chat.on('message', ({ text }, meta) => void (meta?.synced || news.push(text)));
  await until(() => chi.store.getGroup(groupId)?.members.length === 2);
  assert.ok(binh.store.getGroup(groupId)?.left);
  await an.start();
  await until(() => an.store.getGroup(groupId)?.name === 'Thuế');
  assert.deepEqual(binh.store.getMessages(groupId), []);

  // So long ago that no slow computer takes it for new.
  for (const one of [an, binh, chi]) one.time = Date.now() + 600_000;
  an.chat.addMembers(groupId, [binh.id]);
  await until(() => binh.store.getMessages(groupId).length === 1);
  const { name, members, left } = binh.store.getGroup(groupId)!;
  assert.deepEqual([name, members.length, left, news], ['Thuế', 3, undefined, []]);
});

test('whoever stayed out in an older version, though they were let in again, is in after the update', async t => {
  const { an, binh } = await openOffice(t, 'an', 'binh');
  const { groupId } = an.chat.createGroup('Kế toán', [binh.id]);
  await until(() => binh.store.getGroup(groupId));
  binh.store.upsertGroup({ ...binh.store.getGroup(groupId)!, left: true });
  await binh.stop();
  await binh.start();
  await until(() => !binh.store.getGroup(groupId)?.left);
});

test('a group first met through a message is asked for', async t => {
  const { an, peer, events } = await meetScriptedPeer(t);
  const body = { kind: 'text', text: 'Chào nhóm' };
  await peer.say({ type: 'GROUP_MSG', id: 'm1', groupId: 'g1', fromName: 'Bình', ts: 'soon', body });
  assert.equal((await peer.next('ACK')).id, 'm1');
  const packet = { v: 1, from: an.id };
  assert.deepEqual(await peer.next('GROUP_INFO_REQ'), { ...packet, type: 'GROUP_INFO_REQ', groupId: 'g1' });
  const placeholder = { groupId: 'g1', name: 'Nhóm', createdBy: peer.id, createdTs: NOW, members: [] };
  assert.deepEqual(events, [
    ['group', { ...placeholder, pendingInfo: true, joinedTs: NOW }],
    [
      'message',
      {
        id: 'm1',
        peerId: 'g1',
        out: false,
        ts: NOW,
        ...body,
        state: 'delivered',
        from: peer.id,
        senderName: 'Bình',
      },
    ],
  ]);

  const member = { deviceId: an.id, name: 'an' };
  const writer = { deviceId: peer.id, name: 'Bình' };
  await peer.say({
    type: 'GROUP_INVITE',
    group: {
      groupId: 'g1',
      name: 'Kế toán',
      createdBy: 'chi',
      createdTs: 3,
      members: [null, member, writer, { deviceId: 5 }, { deviceId: 'chi', name: {} }],
      admins: [null, 'binh'],
      left: true,
      avatar: 'x'.repeat(300_000),
    },
  });
  await peer.settled();
  assert.deepEqual(an.store.getGroup('g1'), {
    groupId: 'g1',
    name: 'Kế toán',
    createdBy: 'chi',
    createdTs: 3,
    members: [member, writer, { deviceId: 'chi', name: 'Không rõ' }],
    admins: ['binh'],
    toldBy: peer.id,
    pendingInfo: false,
    joinedTs: NOW,
    letInTs: 3,
    aheadMs: 0,
  });
  await peer.say({ type: 'GROUP_INFO_REQ', groupId: 'g1' });
  const { group } = await peer.next('GROUP_INVITE');
  assert.deepEqual([group.name, group.admins, 'pendingInfo' in group], ['Kế toán', ['binh'], false]);
  an.chat.leaveGroup('g1');
  await peer.say({ type: 'GROUP_INFO_REQ', groupId: 'g1' });
  await peer.settled();
  assert.deepEqual(peer.heard, []);
});

test('whoever was put out hears nothing more, and is heard no more, until somebody lets them in', async t => {
  const { an, peer, events } = await meetScriptedPeer(t);
  const { groupId } = an.chat.createGroup('Kế toán', [peer.id]);
  const write = (id: string, kind: string, more: object) =>
    peer.say({ type: 'GROUP_MSG', id, groupId, ts: NOW + 1, body: { kind, ...more } });
  await write('m1', 'text', { text: 'Chào' });
  await peer.say({ type: 'GROUP_TYPING', groupId, fromName: 'Giám đốc' });
  await peer.settled();
  assert.deepEqual(events.at(-1), ['typing', { peerId: groupId, from: peer.id, senderName: 'Giám đốc' }]);

  const task = { taskId: 't1', title: 'Trả lương' };
  an.chat.sendGroupRich(groupId, 'task', task.title, { task });
  an.chat.removeMember(groupId, peer.id);
  an.chat.renameGroup(groupId, 'Sa thải');
  an.chat.addMembers(groupId, ['chi']);
  await peer.settled();
  peer.heard.length = events.length = 0;
  await write('m2', 'note-update', { note: { text: '' } });
  await peer.say({ type: 'GROUP_INFO_REQ', groupId }, { type: 'GROUP_TYPING', groupId });
  await peer.say({ type: 'EDIT', id: 'm1', text: 'Lương mới', ts: NOW + 2 });
  const taskUpdate = { taskId: 't1', status: 'cancelled' };
  await peer.say({ type: 'MSG', id: 'm5', ts: NOW + 2, body: { kind: 'task-update', taskUpdate } });
  const late = { id: 'm3', from: peer.id, ts: NOW, body: { kind: 'text', text: 'Lương mới' } };
  await peer.say({ type: 'SYNC_RES', peerScope: groupId, messages: [late] });
  await peer.settled();
  assert.deepEqual(events, []);
  assert.equal(an.store.getTask('t1')?.status, 'open');
  const heard = peer.heard.map(({ type, group }) => [type, group?.name, group?.members.length]);
  const isOut = ['GROUP_INVITE', undefined, 1];
  assert.deepEqual(
    heard,
    [isOut, isOut],
    'whatever they ask or write, they learn that they are out, and no more',
  );

  const refused = await peer.open();
  an.chat.addMembers(groupId, [peer.id]);
  await once(refused, 'close'); // so that what was refused comes again
  await write('m4', 'text', { text: 'Cảm ơn' });
  await peer.settled();
  assert.deepEqual(
    an.store.getMessages(groupId).flatMap(({ id, out }) => (out ? [] : id)),
    ['m1', 'm4'],
  );
});

test('nobody makes themselves an administrator for ever by a time that never comes', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  const group = { ...an.chat.createGroup('Kế toán', [peer.id, 'chi']), admins: [peer.id] };
  an.store.upsertGroup(group);
  const changedTs = 8.64e15;
  await peer.say({
    type: 'GROUP_INVITE',
    group: { ...group, name: 'Của tôi', changedTs, changesTs: changedTs },
  });
  await peer.settled();
  assert.equal(an.store.getGroup(group.groupId)?.name, 'Kế toán');
});

test('an administrator who was away undoes nothing', async t => {
  const { an, binh, chi, dung } = await openOffice(t, 'an', 'binh', 'chi', 'dung');
  const { groupId } = an.chat.createGroup('Kế toán', [binh.id, chi.id]);
  an.chat.setGroupAdmin(groupId, binh.id, true);
  await until(() => [binh, chi].every(({ store }) => store.getGroup(groupId)?.admins?.length));
  await binh.stop();
  an.chat.addMembers(groupId, [dung.id]);
  an.chat.removeMember(groupId, chi.id);
  await binh.start();
  await until(() => binh.store.getGroup(groupId)?.members.some(({ deviceId }) => deviceId === dung.id));
  binh.send(an.id, 'Chào'); // behind the record that Binh had
  await an.nextMessage();
  for (const { store } of [an, binh, dung])
    assert.deepEqual(
      store.getGroup(groupId)?.members.map(({ name }) => name),
      ['an', 'binh', 'dung'],
    );
});

test('what somebody changes who is no administrator any more changes nothing, not even for them', async t => {
  const { an, binh, chi } = await openOffice(t, 'an', 'binh', 'chi');
  const { groupId } = an.chat.createGroup('Kế toán', [binh.id, chi.id]);
  an.chat.setGroupAdmin(groupId, binh.id, true);
  await until(() => [binh, chi].every(({ store }) => store.getGroup(groupId)?.admins?.length));
  await binh.stop();
  an.chat.setGroupAdmin(groupId, binh.id, false);
  await until(() => !chi.store.getGroup(groupId)?.admins?.length);
  await an.stop();
  await binh.start();
  binh.chat.renameGroup(groupId, 'Thuế');
  binh.chat.removeMember(groupId, chi.id);
  await an.start();
  await until(() => !binh.store.getGroup(groupId)?.admins?.length);
  for (const { store } of [an, binh, chi]) {
    const { name, members } = store.getGroup(groupId)!;
    assert.deepEqual([name, ...members.map(member => member.name)], ['Kế toán', 'an', 'binh', 'chi']);
  }
  chi.chat.sendGroupRich(groupId, 'text', 'Chào');
  assert.equal((await binh.nextMessage()).text, 'Chào');
});

test('what two administrators change apart adds up', async t => {
  const { an, binh, chi, dung, giang } = await openOffice(t, 'an', 'binh', 'chi', 'dung', 'giang');
  const { groupId } = an.chat.createGroup('Kế toán', [binh.id, chi.id]);
  an.chat.setGroupAdmin(groupId, binh.id, true);
  await until(() => [binh, chi].every(({ store }) => store.getGroup(groupId)?.admins?.length));
  await binh.stop();
  an.chat.addMembers(groupId, [dung.id]);
  an.chat.renameGroup(groupId, 'Thuế');
  await until(() => [chi, dung].every(({ store }) => store.getGroup(groupId)?.name === 'Thuế'));
  await an.stop();
  await binh.start();
  binh.chat.addMembers(groupId, [giang.id]);
  const picture = `data:image/png;base64,${blackPng(96).toString('base64')}`;
  binh.chat.setGroupAvatar(groupId, picture);
  const knows = ({ store }: typeof an, ...names: string[]) => {
    const { name, avatar, members } = store.getGroup(groupId) ?? { members: [] };
    const listed = members.map(member => member.name).sort();
    return name === 'Thuế' && avatar === picture && `${listed}` === `${names}`;
  };
  const all = ['an', 'binh', 'chi', 'dung', 'giang'];
  await until(() => knows(chi, ...all));
  await an.start();
  await until(() => [an, binh, chi, dung, giang].every(colleague => knows(colleague, ...all)));
});

test('a new administrator is asked for what was refused so far', async t => {
  const { an, binh, chi, dung } = await openOffice(t, 'an', 'binh', 'chi', 'dung');
  const { groupId } = an.chat.createGroup('Kế toán', [binh.id, chi.id]);
  await until(() => [binh, chi].every(({ store }) => store.getGroup(groupId)));
  await chi.stop();
  an.chat.setGroupAdmin(groupId, binh.id, true);
  await until(() => binh.store.getGroup(groupId)?.admins?.length);
  await an.stop();
  binh.chat.addMembers(groupId, [dung.id]);
  await chi.start();
  binh.send(chi.id, 'Chào'); // behind the record that Chi refuses
  await chi.nextMessage();
  await an.start();
  await until(() => chi.store.getGroup(groupId)?.members.length === 4);
  chi.chat.sendGroupRich(groupId, 'text', 'Chào Dũng');
  assert.equal((await dung.nextMessage()).text, 'Chào Dũng');
});

test('who has left is let in again by somebody who has come since', async t => {
  const { an, binh, chi } = await openOffice(t, 'an', 'binh', 'chi');
  const { groupId } = an.chat.createGroup('Kế toán', [binh.id]);
  await until(() => binh.store.getGroup(groupId));
  binh.chat.leaveGroup(groupId);
  await until(() => an.store.getGroup(groupId)?.members.length === 1);
  an.chat.addMembers(groupId, [chi.id]);
  an.chat.leaveGroup(groupId);
  await until(() => chi.store.getGroup(groupId)?.members.length === 1);
  assert.equal(chi.chat.addMembers(groupId, [binh.id])?.members.length, 2);
  await until(() => chi.store.getGroup(groupId)?.members.length === 1); // Binh has never heard of Chi
  binh.send(chi.id, 'Chào Chi');
  chi.chat.addMembers(groupId, [binh.id]);
  await until(() => !binh.store.getGroup(groupId)?.left);
});

test('who was put out by an administrator of whom they have not heard learns it in the end', async t => {
  const { an, binh, chi, dung } = await openOffice(t, 'an', 'binh', 'chi', 'dung');
  const { groupId } = an.chat.createGroup('Kế toán', [binh.id, chi.id, dung.id]);
  await until(() => [binh, chi, dung].every(({ store }) => store.getGroup(groupId)));
  await dung.stop();
  const leave = async (one: typeof an, ...rest: (typeof an)[]) => {
    one.chat.leaveGroup(groupId);
    await until(() => rest.every(({ store }) => store.getGroup(groupId)?.members.length === rest.length + 1));
    await one.stop();
  };
  await leave(an, binh, chi);
  await leave(binh, chi);
  chi.chat.removeMember(groupId, dung.id);
  await dung.start();
  await until(() => !chi.store.getUntold(dung.id).length);
  assert.ok(!dung.store.getGroup(groupId)?.left);
  await binh.start();
  await until(() => !binh.store.getUntold(dung.id).length);
  await an.start();
  await until(() => dung.store.getGroup(groupId)?.left);
});

test('what two administrators changed before they left reaches whoever was away, in whatever order', async t => {
  const { an, binh, chi, dung } = await openOffice(t, 'an', 'binh', 'chi', 'dung');
  const { groupId } = an.chat.createGroup('Kế toán', [binh.id, chi.id, dung.id]);
  await until(() => [binh, chi, dung].every(({ store }) => store.getGroup(groupId)));
  await chi.stop();
  an.chat.leaveGroup(groupId);
  await until(() => binh.store.getGroup(groupId)?.members.length === 3);
  await an.stop();
  binh.chat.removeMember(groupId, dung.id);
  binh.chat.leaveGroup(groupId);
  await chi.start();
  await until(() => !binh.store.getUntold(chi.id).length);
  await an.start();
  await until(() => chi.store.getGroup(groupId)?.members.length === 1);
  assert.ok(isGroupAdmin(chi.store.getGroup(groupId)!, chi.id));
});

test('whoever was put out is let in again by an administrator of later', async t => {
  const { an, binh, chi } = await openOffice(t, 'an', 'binh', 'chi');
  const { groupId } = an.chat.createGroup('Kế toán', [binh.id, chi.id]);
  await until(() => [binh, chi].every(({ store }) => store.getGroup(groupId)));
  an.chat.removeMember(groupId, binh.id);
  await until(() => binh.store.getGroup(groupId)?.left);
  an.chat.leaveGroup(groupId);
  await until(() => chi.store.getGroup(groupId)?.members.length === 1);
  chi.chat.addMembers(groupId, [binh.id]);
  await until(() => !binh.store.getGroup(groupId)?.left);
});

test('who was removed while away learns it on returning, if they have ever heard of the group', async t => {
  const { an, binh, chi } = await openOffice(t, 'an', 'binh', 'chi');
  const { groupId } = an.chat.createGroup('Kế toán', [binh.id]);
  await until(() => binh.store.getGroup(groupId));
  await binh.stop();
  await chi.stop();
  an.chat.addMembers(groupId, [chi.id]);
  for (const { id } of [binh, chi]) an.chat.removeMember(groupId, id);
  assert.deepEqual(an.store.getUntold(binh.id), [{ topic: 'putOut', id: groupId }]);
  await binh.start();
  await chi.start();
  await until(() => binh.store.getGroup(groupId)?.left);
  await until(() => ![binh, chi].some(({ id }) => an.store.getUntold(id).length));
  assert.equal(chi.store.getGroup(groupId), undefined);
});

test('whoever was away when somebody left a group hears of it later', async t => {
  const { an, binh, chi } = await openOffice(t, 'an', 'binh', 'chi');
  const { groupId } = an.chat.createGroup('Kế toán', [binh.id, chi.id]);
  await until(() => binh.store.getGroup(groupId) && chi.store.getGroup(groupId));
  an.chat.setGroupAdmin(groupId, chi.id, true);
  await until(() => chi.store.getGroup(groupId)?.admins?.length);
  await chi.stop();
  binh.chat.sendGroupRich(groupId, 'text', 'Chìa khóa ở ngăn kéo');
  binh.chat.leaveGroup(groupId);
  await until(() => an.store.getGroup(groupId)?.members.length === 2);
  await chi.start();
  assert.equal((await chi.nextMessage()).text, 'Chìa khóa ở ngăn kéo');
  await until(() => chi.store.getGroup(groupId)?.members.length === 2);
  await until(() => ![an, chi].some(({ id }) => binh.store.getUntold(id).length));
  chi.send(an.id, 'Chào'); // behind the record that Chi had
  await an.nextMessage();
  assert.equal(an.store.getGroup(groupId)?.members.length, 2);
});

test('a farewell counts that comes before the record which lists its author, until they are let in again', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  const members = [an.id, peer.id, 'chi'].map(deviceId => ({ deviceId, name: deviceId }));
  const group = { groupId: 'g1', name: 'Kế toán', createdBy: peer.id, createdTs: 3, members, changes: [] };
  const chi = await scriptedPeer(t, an, 'chi');
  await chi.say({ type: 'GROUP_LEAVE', groupId: 'g1', cameBy: 0 });
  await chi.settled();
  const count = async (more: object) => {
    await peer.say({ type: 'GROUP_INVITE', group: { ...group, ...more } });
    await peer.settled();
    return an.store.getGroup('g1')?.members.length;
  };
  assert.equal(await count({}), 2);
  assert.equal(await count({ changedTs: 5, changesTs: 5, changes: [['chi', 5]] }), 3);
});

test('a creator who leaves hands the group over to somebody who is there, and whoever is away hears of it', async t => {
  const { an, binh, chi } = await openOffice(t, 'an', 'binh', 'chi');
  const { groupId } = an.chat.createGroup('Kế toán', [chi.id]);
  await until(() => chi.store.getGroup(groupId));
  await chi.stop();
  an.chat.addMembers(groupId, [binh.id]);
  an.chat.leaveGroup(groupId);
  await until(() => binh.store.getGroup(groupId)?.members.length === 2);
  await chi.start();
  await until(() => chi.store.getGroup(groupId)?.members.every(({ name }) => name !== 'an'));
  binh.chat.renameGroup(groupId, 'Thuế');
  await until(() => chi.store.getGroup(groupId)?.name === 'Thuế');
  chi.chat.sendGroupRich(groupId, 'text', 'Chào');
  assert.equal((await binh.nextMessage()).text, 'Chào');
});

test('whoever forgets a group that only they look after has handed it over before', async t => {
  const { an, binh, chi } = await openOffice(t, 'an', 'binh', 'chi');
  const { groupId } = an.chat.createGroup('Kế toán', [binh.id, chi.id]);
  await until(() => [binh, chi].every(({ store }) => store.getGroup(groupId)));
  await an.chat.handOverGroups();
  await an.stop();
  const [heir, other] = an.store.getGroup(groupId)?.admins?.[0] === binh.id ? [binh, chi] : [chi, binh];
  await until(() => isGroupAdmin(heir.store.getGroup(groupId)!, heir.id));
  heir.chat.renameGroup(groupId, 'Thuế');
  await until(() => other.store.getGroup(groupId)?.name === 'Thuế');
  assert.equal(other.store.getGroup(groupId)?.members.length, 3, 'their data may go on at another computer');
});

test('whoever first changes a group that was left without an administrator becomes one', async t => {
  const { an, binh, chi } = await openOffice(t, 'an', 'binh', 'chi');
  const members = [binh, chi].map(({ id: deviceId, identity: { name } }) => ({ deviceId, name }));
  const group = { groupId: 'g1', name: 'Kế toán', createdBy: an.id, createdTs: 3, admins: [an.id], members };
  for (const { store } of [binh, chi]) store.upsertGroup(group);
  binh.chat.renameGroup('g1', 'Thuế');
  await until(() => chi.store.getGroup('g1')?.name === 'Thuế');
  assert.deepEqual(chi.store.getGroup('g1')?.admins, [binh.id]);
  assert.ok(!isGroupAdmin(chi.store.getGroup('g1')!, chi.id));
});

test('a group whose only administrator has a new computer is looked after by the others', async t => {
  const { an, binh, chi, dung, giang } = await openOffice(t, 'an', 'binh', 'chi', 'dung', 'giang');
  const { groupId } = an.chat.createGroup('Kế toán', [binh.id, chi.id, giang.id]);
  await until(() => [binh, chi, giang].every(({ store }) => store.getGroup(groupId)));
  await an.stop();
  await giang.stop();
  const manages = ({ store }: typeof an, { id }: typeof an) => isGroupAdmin(store.getGroup(groupId)!, id);
  for (let days = 5; days < 65; days += 5) {
    const lastSeen = Date.now() + days * DAY_MS;
    for (const one of [an, binh, chi, dung, giang]) one.time = lastSeen;
    binh.hear({ ...binh.store.getPeer(chi.id)!, lastSeen });
    chi.hear({ ...chi.store.getPeer(binh.id)!, lastSeen });
    assert.deepEqual([manages(binh, binh), manages(chi, chi)], [days >= 60, days >= 60]);
  }
  binh.chat.addMembers(groupId, [dung.id]);
  await until(() => [chi, dung].every(({ store }) => store.getGroup(groupId)?.members.length === 5));
  // Whoever comes back from a holiday doesn't know how long An has been away, and believes only An.
  await giang.start();
  binh.send(giang.id, 'Chào'); // behind the record that Giang refuses
  await giang.nextMessage();
  assert.equal(giang.store.getGroup(groupId)?.members.length, 4);

  // The old computer is found again, and hears what was done without it, though it was off once more.
  await Promise.all([binh, chi, dung, giang].map(one => one.stop()));
  await an.start();
  an.hear({ ...an.store.getPeer(binh.id)!, deviceId: 'visitor', lastSeen: an.time! });
  await an.stop();
  for (const one of [an, binh, chi, dung, giang]) one.time! += 10 * DAY_MS;
  await Promise.all([binh, chi, dung, giang].map(one => one.start()));
  await an.start();
  await until(() => an.store.getGroup(groupId)?.members.length === 5 && manages(binh, an));
  await until(() => giang.store.getGroup(groupId)?.members.length === 5);
  an.chat.renameGroup(groupId, 'Thuế');
  await until(() => [binh, chi, dung].every(({ store }) => store.getGroup(groupId)?.name === 'Thuế'));
  assert.deepEqual(
    [an, binh, chi].map(one => manages(dung, one)),
    [true, true, false],
  );
});

for (const how of ['is started', 'wakes up'])
  test(`nobody takes over the groups of somebody whose computer ${how} after a long holiday`, async t => {
    const { an, peer } = await meetScriptedPeer(t);
    const members = [an.id, 'chi', peer.id].map(deviceId => ({ deviceId, name: deviceId }));
    const group = { groupId: 'g1', name: 'Kế toán', createdBy: 'chi', createdTs: 3, members };
    an.store.upsertGroup(group);
    an.hear({ deviceId: 'chi', name: 'chi', ip: '127.0.0.1', chatPort: 1, online: false, lastSeen: NOW });
    const takeOver = async () => {
      peer.announce({ lastSeen: an.time });
      const changedTs = an.time!;
      await peer.say({
        type: 'GROUP_INVITE',
        group: { ...group, name: 'Của tôi', admins: [peer.id], changedTs },
      });
      await peer.settled();
      return an.store.getGroup('g1')?.name;
    };
    if (how === 'is started') await an.stop();
    an.time = NOW + 70 * DAY_MS;
    if (how === 'is started') await an.start();
    assert.equal(await takeOver(), 'Kế toán');
    for (let days = 0; days < 65; days += 5) {
      an.time += 5 * DAY_MS;
      peer.announce({ lastSeen: an.time });
    }
    assert.equal(await takeOver(), 'Của tôi', 'Chi was away all the while');
  });

test('after ten days of leave a user takes the word of whoever has stepped in meanwhile', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  const members = [an.id, 'chi', peer.id].map(deviceId => ({ deviceId, name: deviceId }));
  const group = { groupId: 'g1', name: 'Kế toán', createdBy: 'chi', createdTs: 3, members };
  an.store.upsertGroup(group);
  an.hear({ deviceId: 'chi', name: 'chi', ip: '127.0.0.1', chatPort: 1, online: false, lastSeen: NOW });
  // The battery on the board is empty, and the system has yet to ask for the time.
  for (const days of [5, 10, 15, 20, 25, 30, 35, 40, 45, 50, 55, 65])
    for (const wrong of [6 * 365, 0]) {
      an.time = NOW + (days - wrong) * DAY_MS;
      peer.announce({ lastSeen: an.time });
    }
  assert.ok(
    !isGroupAdmin(an.store.getGroup('g1')!, an.id),
    'for all that the user knows, Chi was on leave, too',
  );
  const joined = [...members, { deviceId: 'dung', name: 'Dung' }];
  const changed = { ...group, members: joined, admins: [peer.id], changedTs: an.time };
  await peer.say({ type: 'GROUP_INVITE', group: changed });
  await until(() => an.store.getGroup('g1')?.members.length === 4);
});

test('a group whose record was lost on its way is asked for again, and gets what was written meanwhile', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  const body = { kind: 'text', text: 'Chào nhóm' };
  await peer.say({ type: 'GROUP_MSG', id: 'm1', groupId: 'g1', ts: NOW, body });
  await peer.next('GROUP_INFO_REQ');
  const reply = an.chat.sendGroupRich('g1', 'text', 'Chào');
  peer.announce();
  await peer.next('GROUP_INFO_REQ');
  const members = [an.id, peer.id].map(deviceId => ({ deviceId, name: deviceId }));
  await peer.say({ type: 'GROUP_INVITE', group: { groupId: 'g1', name: 'Kế toán', members } });
  assert.equal((await peer.next('GROUP_MSG')).id, reply.id);
});

test('only administrators change a group, and nobody its creator', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  an.identity.name = an.id;
  const members = [an.id, 'chi', peer.id].map(deviceId => ({ deviceId, name: deviceId }));
  const group = { groupId: 'g1', name: 'Kế toán', createdBy: 'chi', createdTs: 3, members, avatar: 'old' };
  an.store.upsertGroup(group);
  const renamed = { ...group, name: 'Của tôi', createdBy: peer.id, avatar: 'x'.repeat(300_000) };
  await peer.say({ type: 'GROUP_INVITE', group: renamed });
  await peer.settled();
  assert.deepEqual(an.store.getGroup('g1'), group);

  an.store.upsertGroup({ ...group, createdBy: an.id });
  await peer.say({ type: 'GROUP_INVITE', group: { ...renamed, members: members.slice(1) } });
  await peer.settled();
  assert.equal(an.store.getGroup('g1')?.name, 'Kế toán');

  an.store.upsertGroup({ ...group, admins: [peer.id] });
  await peer.say({ type: 'GROUP_INVITE', group: { ...renamed, admins: [] } });
  await peer.settled();
  const { changes, ...changed } = an.store.getGroup('g1')!;
  assert.deepEqual(changed, { ...group, name: 'Của tôi', admins: [], toldBy: peer.id, pendingInfo: false });
});

test('whoever looked after a group is asked who does so now, also if they are out', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  const chi = await scriptedPeer(t, an, 'chi');
  for (const one of [peer, chi]) one.announce();
  const [self, ...others] = [an.id, chi.id, peer.id].map(deviceId => ({ deviceId, name: deviceId }));
  const group = {
    groupId: 'g1',
    name: 'Kế toán',
    createdBy: chi.id,
    createdTs: 3,
    members: [self!, ...others],
  };
  an.store.upsertGroup(group);
  const later = { ...group, name: 'Thuế', admins: [peer.id], changedTs: NOW };
  await peer.say({ type: 'GROUP_INVITE', group: later });
  await chi.next('GROUP_INFO_REQ');
  assert.equal(an.store.getGroup('g1')?.name, 'Kế toán');
  chi.announce({ online: false });
  chi.announce();
  await chi.next('GROUP_INFO_REQ');
  await chi.say({ type: 'GROUP_INVITE', group: { ...later, members: [self, others[1]] } });
  await peer.next('GROUP_INFO_REQ');
  await peer.say({ type: 'GROUP_INVITE', group: { ...later, members: others } });
  await peer.settled();
  await chi.say({ type: 'GROUP_INFO_REQ', groupId: 'g1' });
  assert.equal((await chi.next('GROUP_INVITE')).group.members.length, 2);

  // Whoever tells of a group may have been away when this user was put out of it.
  await peer.say({ type: 'GROUP_INVITE', group: { ...group, groupId: 'g2' } });
  assert.equal((await chi.next('GROUP_INFO_REQ')).groupId, 'g2');
});

test('who has left still names whom they handed the group over to, who may have done so since', async t => {
  const { an, peer } = await meetScriptedPeer(t);
  const { groupId } = an.chat.createGroup('Kế toán', [peer.id, 'chi']);
  an.chat.leaveGroup(groupId);
  await peer.say({ type: 'GROUP_LEAVE', groupId }, { type: 'GROUP_INFO_REQ', groupId });
  const { group } = await peer.next('GROUP_INVITE');
  assert.deepEqual([group.admins, group.members.length], [[peer.id], 3]);
});

test('a group cannot take the place of another chat', async t => {
  const { an, peer, events } = await meetScriptedPeer(t);
  an.store.setFingerprint('binh', 'known');
  an.store.upsertPeer({ deviceId: 'chi', name: 'Chi', ip: '', chatPort: 1, online: false, lastSeen: 1 });
  const ids = ['', 5, null, 'self', 'announce', 'note:1', 'ai:assistant', an.id, peer.id, 'binh', 'chi'];
  for (const groupId of ids)
    await peer.say(
      { type: 'GROUP_INVITE', group: { groupId, name: 'x', members: [] } },
      { type: 'GROUP_MSG', id: `m-${groupId}`, groupId, ts: 1, body: { kind: 'text', text: 'x' } },
    );
  await peer.settled();
  assert.deepEqual([events, an.store.getGroups()], [[], []]);
});
