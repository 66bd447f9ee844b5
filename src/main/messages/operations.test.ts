import assert from 'node:assert/strict';
import { once } from 'node:events';
import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { type ChatDesk, openChatDesks } from '../../../test/kit/chat-desks.ts';
import { eventually } from '../../../test/kit/eventually.ts';
import { until } from '../../../test/kit/peers.ts';
import type { AnyPayload, Message, StoredMessage } from '../../shared/messages/kinds.ts';
import { placeTs } from '../../shared/messages/log.ts';
import { reactionsOf } from '../../shared/messages/tallies.ts';

type Any = StoredMessage & AnyPayload;
const DEADLINE = Date.UTC(2030, 0, 2);

async function group(desk: ChatDesk, name: string, ...members: ChatDesk[]): Promise<string> {
  const { groupId } = await desk.operations.createGroup(
    name,
    members.map(member => member.id),
  );
  await until(() => members.every(member => member.store.getGroup(groupId)));
  return groupId;
}

test('a task travels with its fields, and each change carries the status', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const created = (await an.operations.createTask(binh.id, {
    title: 'Báo cáo',
    assigneeId: binh.id,
    deadline: DEADLINE,
    description: ' '.repeat(3),
    priority: 'someday',
    checklist: [{ id: 'a', text: ' một  hai ', done: 'yes' }],
  })) as Any;
  const { taskId } = created.task!;
  assert.deepEqual(created.task, {
    taskId,
    title: 'Báo cáo',
    assignee: binh.id,
    assigneeName: 'binh',
    deadline: DEADLINE,
    checklist: [{ id: 'a', text: 'một hai', done: false }],
  });
  assert.deepEqual(((await binh.nextMessage()) as Any).task, created.task);

  const update = async (change: object) =>
    ((await binh.operations.updateTask(an.id, { taskId, ...change })) as Any | null)?.taskUpdate ?? null;
  assert.deepEqual(await update({ status: 'doing' }), { taskId, status: 'doing' });
  assert.deepEqual(await update({ title: ' Báo cáo quý ', deadline: null, assignee: '', checklist: [] }), {
    taskId,
    status: 'doing',
    keepsStatus: true,
    title: 'Báo cáo quý',
    deadline: null,
    assignee: null,
    assigneeName: null,
    checklist: [],
    steps: ['a'],
  });
  for (const refused of [
    { status: 'blocked' },
    { title: ' ' },
    { priority: 'someday' },
    { deadline: 'tomorrow' },
    { deadline: -1 },
    { assignee: 'a stranger' },
    { taskId: 'unknown' },
  ])
    assert.equal(await update(refused), null, JSON.stringify(refused));
  await assert.rejects(async () => an.operations.createTask(binh.id, null), TypeError);
});

test('what two people change in one task without knowing of each other stays', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const steps = (...done: boolean[]) => done.map((isDone, i) => ({ id: `${i}`, text: `${i}`, done: isDone }));
  const draft = { title: 'Báo giá', checklist: steps(false, false) };
  const { task } = (await an.operations.createTask(binh.id, draft)) as Any;
  const { taskId } = task!;
  await binh.nextMessage();
  await binh.stop();
  await an.operations.updateTask(binh.id, { taskId, status: 'done', checklist: steps(true, false) });
  await binh.operations.updateTask(an.id, { taskId, description: 'x', checklist: steps(false, true) });
  await binh.start();
  await until(() => an.store.getTasks()[0]!.description);
  const { status, checklist } = an.store.getTasks()[0]!;
  assert.deepEqual({ status, checklist }, { status: 'done', checklist: steps(true, true) });

  // The page hasn't heard of the second one yet.
  await an.operations.updateTask(binh.id, { taskId, checklist: steps(false, false), steps: ['0'] });
  assert.deepEqual(an.store.getTasks()[0]!.checklist, steps(false, true));
});

test('what two people write into one text without knowing of each other stays', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const draft = { title: 'Đổ bê tông', description: 'Cổng bắc\nCẩu: 5tr' };
  const { taskId } = ((await an.operations.createTask(binh.id, draft)) as Any).task!;
  const chatId = await group(an, 'Công trường', binh);
  const before = 'Thứ hai\nCẩu: 5tr\n\nThứ ba';
  await an.operations.updateNote(chatId, before, '');
  await until(() => binh.store.getNote(chatId).text === before && binh.store.getTasks().length);
  await binh.stop();
  await an.operations.updateNote(chatId, 'Thứ hai\nXe nâng\nCẩu: 6tr\n\nThứ ba', before);
  await an.operations.updateTask(binh.id, { taskId, description: 'Cổng bắc\nCẩu: 6tr\nChụp ảnh' });
  await binh.operations.updateNote(chatId, 'Thứ hai\nCẩu: 7tr\n\nThứ ba\nNghỉ', before);
  await binh.operations.updateTask(an.id, { taskId, description: 'Cổng nam\nCẩu: 5tr' });
  await binh.start();
  const { store } = an;
  await eventually(() =>
    assert.deepEqual(
      [store.getNote(chatId).text, store.getTasks()[0]!.description],
      ['Thứ hai\nXe nâng\nCẩu: 6tr\nCẩu: 7tr\n\nThứ ba\nNghỉ', 'Cổng nam\nCẩu: 6tr\nChụp ảnh'],
    ),
  );
  assert.equal(store.searchMessages('xe nâng').length, 1);
  await an.operations.updateNote(chatId, 'Thứ hai', store.getNote(chatId).text);
  assert.equal(store.getNote(chatId).text, 'Thứ hai');
  assert.equal(store.searchMessages('xe nâng').length, 0);
});

test('the last change counts, whatever the clocks say', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const HOUR = 3_600_000;
  const noon = Date.UTC(2026, 0, 2, 12);
  an.setClock(noon + 7 * HOUR);
  binh.setClock(noon);
  const chatId = await group(an, 'Kế toán', binh);
  const arrivedAt = (desk: ChatDesk, message: unknown) =>
    until(() => desk.store.hasMessage((message as StoredMessage).id));

  const task = (await an.operations.createTask(chatId, { title: 'Báo cáo' })) as Any;
  const { taskId } = task.task!;
  await arrivedAt(binh, await an.operations.updateTask(chatId, { taskId, status: 'doing' }));
  await arrivedAt(an, await binh.operations.updateTask(chatId, { taskId, status: 'done' }));
  await arrivedAt(binh, await an.operations.updateNote(chatId, 'cũ'));
  await arrivedAt(an, await binh.operations.updateNote(chatId, 'mới'));
  await arrivedAt(binh, await an.operations.lockNote(chatId, true));
  for (const { store } of [an, binh])
    assert.deepEqual([store.getTasks()[0]!.status, store.getNote(chatId).text], ['done', 'mới']);
  const times = binh.store.getMessages(chatId).map(placeTs);
  assert.deepEqual(new Set(times), new Set([noon]), 'nothing stands under a day to come');

  assert.equal(binh.store.getNote(chatId).lockedBy, an.id);
  binh.setClock(noon + 600_001);
  assert.equal(binh.store.getNote(chatId).lockedBy, undefined, 'ten minutes of the own clock later');

  const question = an.send(binh.id, 'Còn đó không?') as StoredMessage;
  await arrivedAt(binh, question);
  binh.operations.markRead(an.id);
  await until(() => question.state === 'read');

  // An's time zone is set right, and so his clock goes back.
  const liked = (emoji: string, on: boolean) => an.operations.react(binh.id, question.id, emoji, on);
  await liked('👍', true);
  an.setClock(noon);
  await liked('👍', false);
  assert.equal(reactionsOf(an.store.getMessages(binh.id), question.id).mine, null);
});

test('a task of a group names its assignee as the group does', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const chatId = await group(an, 'Kế toán', binh);
  an.store.upsertPeer({ ...an.store.getPeer(binh.id)!, name: 'Bình mới' });
  const { task } = (await an.operations.createTask(chatId, { title: 'x', assigneeId: binh.id })) as Any;
  assert.equal(task!.assigneeName, 'binh');
});

test('a changed message was read by nobody who hasn’t seen the new words', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const order = an.send(binh.id, '10 thùng') as StoredMessage;
  await binh.nextMessage();
  const see = async () => {
    await until(() => order.state === 'delivered' && !an.store.getUntold(binh.id).length);
    binh.operations.markRead(an.id);
    await until(() => order.state === 'read');
  };
  await see();
  an.operations.editMessage(order.id, '15 thùng');
  await until(() => binh.store.getById(order.id)?.edited);
  // A reaction is read by whoever has nothing else to read.
  await an.operations.react(binh.id, order.id, '👍', true);
  await binh.nextMessage();
  binh.send(an.id, 'Vâng');
  await an.nextMessage();
  await see();
});

test('a reminder tells what its message says by then, and nothing that was recalled', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const at = Date.now() + 60_000;
  an.setClock(at - 60_000);
  const { editMessage, recall, send } = binh.operations;
  const later = ({ id }: StoredMessage) => editMessage(id, 'Họp lúc 14h');
  const deleted = ({ id }: StoredMessage) => an.operations.deleteForMe(id);
  const cases = [
    ['binh: Họp lúc 9h'],
    ['binh: Họp lúc 9h', deleted],
    ['binh: Họp lúc 14h', later],
    ['binh: Họp lúc 14h', later, deleted],
    ['binh: This message was recalled', later, ({ id }: StoredMessage) => recall(id)],
    ['binh: This message was recalled', ({ id }: StoredMessage) => recall(id), deleted],
  ] as const;
  const messages: StoredMessage[] = [];
  for (const [, ...changes] of cases) {
    await send(an.id, 'Họp lúc 9h');
    const message = await an.nextMessage();
    messages.push(message);
    an.reminders.add({ at, text: 'binh: Họp lúc 9h', chatId: binh.id, msgId: message.id });
    for (const change of changes) {
      const heard = an.events.length;
      await change(message);
      if (change !== deleted) await until(() => an.events.length > heard);
    }
  }
  an.notices.length = 0;
  an.setClock(at);
  an.reminders.arm();
  await until(() => an.notices.length === cases.length);
  const told = () => an.notices.map(({ body }) => body);
  assert.deepEqual(told().sort(), cases.map(([text]) => text).sort());

  const heard = an.events.length;
  await recall(messages[0]!.id);
  await until(() => an.events.length > heard);
  const nine = told().filter(text => text.includes('9h'));
  assert.equal(nine.length, 1, 'nor where the desktop can show it only now');
});

test('a reminder whose message is deleted here leaves nothing unread', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const unread = () => an.events.filter(([name]) => name === 'onUnread').map(([, told]) => told);
  const { id } = (await an.operations.send(binh.id, 'Gửi báo giá'))!;
  an.reminders.add({ at: 1, text: 'Gửi báo giá', chatId: binh.id, msgId: id });
  await until(() => unread().length);
  an.operations.deleteForMe(id);
  assert.deepEqual(
    unread().map(told => (told as { unread: number }).unread),
    [1, 0],
  );
});

test('who has seen an event is told that it is called off, and nobody else which one it was', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const make = async (title: string) => {
    const made = await an.operations.createEvent(binh.id, { title, at: Date.now() + 3_600_000 });
    await binh.nextMessage();
    return made!.id;
  };
  const recall = async (id: string) => {
    const heard = binh.notices.length;
    const recalledTs = Date.now();
    await an.operations.recall(id);
    await until(() => binh.notices.length > heard);
    const told = binh.events.findLast(([name]) => name === 'onMessageDeleted')![1] as StoredMessage;
    const { wasSeen, calledOffTs } = told;
    const kept = binh.store.getById(id)!;
    assert.deepEqual([kept.wasSeen, kept.calledOffTs], [wasSeen, calledOffTs], 'also after a restart');
    assert.equal(!!calledOffTs && calledOffTs >= recalledTs, !!wasSeen);
    const { late } = binh.store.getSummary()[0]!;
    return [/Cancelled: (.*?)(,| at) /.exec(binh.notices.at(-1)!.body)?.[1], wasSeen, late?.id === id];
  };
  const seen = [await make('Họp'), await make('Ăn trưa')];
  await binh.operations.markRead(an.id);
  assert.deepEqual(await recall(seen[0]!), ['Họp', true, true]);
  const slip = await make('Kỷ luật Bình');
  assert.deepEqual(await recall(seen[1]!), ['Ăn trưa', true, false], 'the first one still waits');
  assert.deepEqual(await recall(slip), ['an event', undefined, false]);
});

test('who has a task to do is told that it is taken back, unless they have never seen it', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const recalled = async (title: string, assigneeId: string, isSeen = true, change?: object) => {
    const { id, task } = (await an.operations.createTask(binh.id, { title, assigneeId })) as Message<'task'>;
    await binh.nextMessage();
    if (isSeen) await binh.operations.markRead(an.id);
    if (change) await binh.operations.updateTask(an.id, { taskId: task.taskId, ...change });
    const told = binh.notices.length;
    await an.operations.recall(id);
    await until(() => binh.store.getById(id)?.deleted);
    return [binh.notices.slice(told).map(({ body }) => body), binh.store.getSummary()[0]!.late?.id === id];
  };
  const renamed = await recalled('Đặt bơm 5 kW', binh.id, true, { title: 'Đặt bơm 7 kW' });
  assert.deepEqual(renamed, [['🚫 Task cancelled: Đặt bơm 7 kW'], true]);
  const { late } = binh.store.getSummary()[0]!;
  assert.equal(
    (late as Message<'task'>).task.title,
    'Đặt bơm 7 kW',
    'where nothing else of the chat is read',
  );
  assert.deepEqual(await recalled('Gọi khách', binh.id, true, { status: 'done' }), [[], false]);
  assert.deepEqual(await recalled('Việc của An', an.id), [[], false]);
  assert.deepEqual(await recalled('Nhầm người', binh.id, false), [[], false]);
});

test('an answer no longer quotes what was recalled', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const { id } = an.send(binh.id, 'Mật khẩu là 1234') as StoredMessage;
  await binh.nextMessage();
  await binh.operations.send(an.id, 'Đã nhận', { id, text: 'Mật khẩu là 1234', senderName: 'an' });
  an.operations.recall(id);
  await until(() => binh.store.getById(id)?.deleted);
  const { items } = await binh.operations.getMessages(an.id);
  assert.deepEqual(items.at(-1)!.replyTo, { id, text: '', senderName: 'an' });
});

test('polls, events, reactions and notebooks arrive as they were made', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const { operations } = an;
  const twelve = Array.from({ length: 12 }, (_, i) => ` ${i} `);
  const sent = [
    await operations.createPoll(binh.id, ' Ăn gì? ', ['', ...twelve]),
    await operations.createEvent(binh.id, { title: ' Họp ', at: DEADLINE, place: ' ' }),
    await operations.react(binh.id, 'some id', '👍', true),
    await operations.updateNote(binh.id, 'x'.repeat(50_001)),
    await operations.lockNote(binh.id, true),
  ] as Any[];
  assert.deepEqual(
    sent[0]!.poll!.options,
    twelve.slice(0, 10).map(option => option.trim()),
  );
  assert.deepEqual(
    sent.map(message => message.text),
    ['Ăn gì?', 'Họp', '', '', ''],
  );
  assert.deepEqual(Object.keys(sent[1]!.event!), ['eventId', 'title', 'at']);
  assert.equal(sent[3]!.note!.text.length, 50_000);
  for (const { id, kind } of sent) {
    const arrived = await binh.nextMessage();
    assert.deepEqual([arrived.id, arrived.kind], [id, kind]);
  }

  assert.equal(await operations.createPoll(binh.id, 'Ăn gì?', ['a', ' ', '']), null);
  assert.equal(await operations.createPoll(binh.id, ' ', ['a', 'b']), null);
  assert.equal(await operations.createEvent(binh.id, { title: 'Họp', at: '9:00' }), null);
  // Nobody would take them, so they aren't stored here either.
  const count = an.store.getMessages(binh.id).length;
  await assert.rejects(async () => operations.react(binh.id, 'some id', null, true), TypeError);
  await assert.rejects(async () => operations.rsvpEvent(binh.id, 'some id', 'perhaps'), TypeError);
  assert.equal(an.store.getMessages(binh.id).length, count);
});

test('a pin goes to the chat of its message and says what it is', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const note = await an.operations.createNote('Ý tưởng');
  const text = (await an.operations.send(`note:${note.id}`, 'Mua mực in')) as Any;
  assert.equal(text.state, 'read');
  const pin = (await an.operations.pinMessage(text.id, true)) as Any;
  assert.deepEqual(pin.pin, { refId: text.id, on: true, refText: 'Mua mực in' });
  assert.deepEqual(an.events.at(-1), ['onPinned', { chatId: `note:${note.id}`, refId: text.id, on: true }]);
  const file = (await an.files.sendFile(binh.id, an.file('a.txt', 'x')))!;
  assert.equal(((await an.operations.pinMessage(file.id, true)) as Any).pin!.refText, '📎 a.txt');
  assert.equal(await an.operations.pinMessage('unknown', true), null);

  const task = (await an.operations.createTask(binh.id, { title: 'Bơm 5 kW' })) as Message<'task'>;
  await an.operations.updateTask(binh.id, { taskId: task.task.taskId, title: 'Bơm 7 kW' });
  assert.match(String(((await an.operations.pinMessage(task.id, true)) as Any).pin!.refText), /Bơm 7 kW/);
  await an.operations.send(binh.id, 'Xong chưa?', { id: task.id, text: 'Bơm 5 kW', senderName: 'an' });
  const { items } = await an.operations.getMessages(binh.id);
  assert.equal(items.at(-1)!.replyTo!.text, 'Bơm 7 kW');
});

test('forwarding takes what is here, and leaves the rest in its chat', async t => {
  const { an, binh, chi } = await openChatDesks(t, 'an', 'binh', 'chi');
  const forward = (id: string, ...to: unknown[]) => an.operations.forwardMessage(id, to) as Promise<Any[]>;
  const note = await an.operations.send('note:1', 'Thép về thứ hai');
  await an.operations.forwardMessage((note as Any).id, [chi.id], 'Họp công trường');
  assert.equal((await chi.nextMessage()).text, 'Họp công trường\nThép về thứ hai');
  await binh.files.sendFile(an.id, binh.file('a.txt', 'text'));
  const offer = await an.nextMessage();
  assert.deepEqual(await forward(offer.id, chi.id, 'self'), [], 'not downloaded yet');
  await an.files.acceptFile(offer.id);
  offer.senderName = 'Giám đốc'; // as its author calls themselves
  const [copy, kept] = await forward(offer.id, chi.id, 'ai:assistant', 'self');
  assert.equal(copy!.forwardedFrom, 'binh');
  assert.equal(copy!.file!.fileId, (offer as Any).file!.fileId);
  assert.equal(kept!.peerId, 'self');
  await chi.files.acceptFile((await chi.nextMessage()).id);
  await until(() => (an.store.getById(copy!.id) as Any).file!.remoteDone);
  const [again] = await forward(copy!.id, 'self');
  assert.equal(again!.file!.remoteDone, undefined);
  assert.equal(again!.forwardedFrom, 'an');

  // A file goes by the name that its user has given it. A number may come from this computer.
  const pathNow = () => (an.store.getById(offer.id) as Any).file!.path!;
  for (const [name, sentAs] of [
    ['a (1).txt', 'a.txt'],
    ['Tuần 1.txt', 'Tuần 1.txt'],
  ] as const) {
    const [from, to] = [pathNow(), join(dirname(pathNow()), name)];
    renameSync(from, to);
    an.files.moved([{ from, to }]);
    await forward(offer.id, chi.id);
    assert.equal(((await chi.nextMessage()) as Any).file!.name, sentAs);
  }

  // Who has worked on a file since passes on what it is now.
  writeFileSync(pathNow(), 'another text');
  await forward(offer.id, chi.id);
  const changed = await chi.nextMessage();
  assert.equal(changed.forwardedFrom, undefined, 'as their own');
  await chi.files.acceptFile(changed.id);
  assert.equal(readFileSync((chi.store.getById(changed.id) as Any).file!.path!, 'utf8'), 'another text');

  const left = await group(an, 'Nhóm cũ', chi);
  an.operations.leaveGroup(left);
  const text = (await an.operations.send(binh.id, 'Xin chào', null, []))!;
  const taken = await forward(text.id, left, 'self');
  assert.deepEqual(
    taken.map(message => message.peerId),
    ['self'],
  );

  const poll = (await an.operations.createPoll(binh.id, '?', ['a', 'b']))!;
  assert.deepEqual(await forward(poll.id, chi.id), []);
  assert.deepEqual(await forward('unknown', chi.id), []);
});

test('only administrators change a group, and the creator names them', async t => {
  const { an, binh, chi } = await openChatDesks(t, 'an', 'binh', 'chi');
  const id = await group(an, 'Nhóm', binh);
  an.desktop.avatar = binh.desktop.avatar = 'data:image/jpeg;base64,AAAA';
  const tries = ({ operations }: ChatDesk) =>
    [
      operations.addGroupMembers(id, [chi.id]),
      operations.renameGroup(id, 'Tên mới'),
      operations.removeGroupMember(id, chi.id),
      operations.removeGroupMember(id, an.id),
      operations.setGroupAdmin(id, binh.id, true),
      operations.setGroupAdmin(id, an.id, false),
    ].map(answer => answer !== null);
  assert.deepEqual(tries(binh), [false, false, false, false, false, false]);
  assert.equal((await binh.operations.setGroupAvatar(id))!.avatar, undefined);
  assert.deepEqual(tries(an), [true, true, true, false, true, false]);
  await until(() => binh.store.getGroup(id)!.admins?.length);
  assert.deepEqual(tries(binh), [true, true, true, false, false, false]);
  assert.equal((await an.operations.setGroupAvatar(id))!.avatar, an.desktop.avatar);
  assert.equal(await an.operations.setGroupAvatar('unknown'), null);
});

test('in a group that its creator has left the administrators appoint further ones', async t => {
  const { an, binh, chi } = await openChatDesks(t, 'an', 'binh', 'chi');
  const id = await group(an, 'Nhóm', binh, chi);
  an.operations.setGroupAdmin(id, binh.id, true);
  an.operations.leaveGroup(id);
  await until(() => binh.operations.setGroupAdmin(id, chi.id, true));
  await until(() => chi.operations.renameGroup(id, 'Của Chi'));
});

test('reading an announcement tells its author once', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  assert.equal(await an.operations.postAnnouncement(' '), null);
  const post = (await an.operations.postAnnouncement(' Thứ Sáu nghỉ '))!;
  assert.equal(post.text, 'Thứ Sáu nghỉ');
  await binh.nextMessage();
  binh.operations.markAnnounceRead();
  binh.operations.markAnnounceRead();
  const receipt = (await an.nextMessage()) as Any;
  assert.deepEqual(receipt.announceRead, { refId: post.id });
  assert.equal(binh.store.getMessages('announce').length, 2);
  const change = binh.events.findLast(([name]) => name === 'onMessageState')![1];
  assert.deepEqual(change, {
    id: post.id,
    peerId: 'announce',
    state: 'read',
    readTs: binh.store.getById(post.id)!.readTs,
  });
});

test('whoever writes to somebody who has just vanished does not wait for the attempt', async t => {
  const { an } = await openChatDesks(t, 'an');
  const sockets: Socket[] = [];
  const silent = createServer(socket => sockets.push(socket)).listen(0, '127.0.0.1');
  t.after(() => silent.close());
  await once(silent, 'listening');
  const { port: chatPort } = silent.address() as AddressInfo;
  an.hear({ deviceId: 'chi', name: 'Chi', ip: '127.0.0.1', chatPort, online: true, lastSeen: Date.now() });
  const { groupId } = await an.operations.createGroup('Kế toán', ['chi']);
  const send = (chatId: string) => an.operations.send(chatId, 'Còn đó không?', null, []);
  assert.ok(
    (await send(groupId)) && (await send('chi')) && (await an.operations.postAnnouncement('Cắt điện')),
  );
  const isQueued = () => an.events.some(event => /onMessageState.*queued/.test(JSON.stringify(event)));
  assert.ok(!isQueued(), 'the first attempt still runs');
  await until(() => sockets.length > 0);
  for (const socket of sockets) socket.destroy();
  await until(isQueued);
});

test('what is deleted before anybody has it never arrives', async t => {
  const { an, binh, chi } = await openChatDesks(t, 'an', 'binh', 'chi');
  const groupId = await group(an, 'Kế toán', binh, chi);
  await binh.stop();
  const send = async (to: string, text: string) => (await an.operations.send(to, text)) as StoredMessage;
  const shared = await send(groupId, 'Họp lúc 3 giờ');
  await until(() => chi.store.getById(shared.id));
  await until(() => an.store.getById(shared.id)?.delivery?.[chi.id]);
  await chi.stop();
  for (const id of [shared.id, (await send(binh.id, 'Giá 1,2 tỷ')).id, (await send(groupId, '8842')).id])
    assert.ok(await an.operations.deleteForMe(id));
  for (const chatId of [binh.id, groupId]) await send(chatId, 'Chào');
  await binh.start();
  const heard = [];
  for (let i = 0; i < 3; i++) heard.push((await binh.nextMessage()).text);
  assert.deepEqual(heard.sort(), ['Chào', 'Chào', 'Họp lúc 3 giờ']);
});

test('a text that nobody could receive is refused, and not kept waiting', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const send = async (text: string) => an.operations.send(binh.id, text, null, []);
  await assert.rejects(send('ế'.repeat(1_400_000)));
  assert.deepEqual(an.store.getMessages(binh.id), []);
  const long = await send('ế'.repeat(1_300_000));
  assert.equal((await binh.nextMessage()).id, long!.id);
});

test('a call is logged, and its signals reach the other page', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  const log = (out: boolean, entry: object) => binh.operations.logCall(an.id, out, entry) as Any | null;
  for (const [status, isColleague] of [
    ['missed', false],
    ['ended', true],
  ] as const) {
    log(false, { callId: status, status });
    assert.equal(binh.chat.isColleague(an.id), isColleague, 'whoever has talked to somebody knows them');
  }
  binh.notices.splice(0);
  assert.deepEqual(log(true, { callId: 'c', status: 'declined', duration: 61.6, lost: true })!.callLog, {
    callId: 'c',
    status: 'ended',
    duration: 62,
    lost: true,
  });
  assert.equal(log(true, { status: 'ended' }), null);
  log(true, { callId: 'c', status: 'missed' });
  assert.equal(binh.notices.length, 0);
  log(false, { callId: 'c', status: 'busy' });
  assert.match(binh.notices[0]!.body, /an/);

  const offer = { type: 'CALL_OFFER', callId: 'c', sdp: 'v=0' };
  assert.equal(await an.operations.sendCallSignal(binh.id, offer), true);
  await until(() => binh.events.some(([name]) => name === 'onCallSignal'));
  const heard = binh.events.find(([name]) => name === 'onCallSignal')![1];
  assert.deepEqual(JSON.parse(JSON.stringify(heard)), { ...offer, from: an.id, renego: false });
  assert.equal(await an.operations.sendCallSignal('nobody', offer), false);
  assert.equal(await an.operations.sendCallSignal(binh.id, { type: 'MSG', callId: 'c' }), false);
  assert.deepEqual(await an.operations.getScreenSources(), [
    { id: 'screen:1', name: 'Screen', isScreen: true, thumb: '' },
  ]);
});

test('the people list shows everyone ever met, and who is here now', async t => {
  const { an, binh, chi } = await openChatDesks(t, 'an', 'binh', 'chi');
  an.discovery.peers.set(chi.id, { ...an.store.getPeer(chi.id)!, name: 'Chi mới' });
  an.store.setPeerAvatar(binh.id, 'hash', 'data:image/jpeg;base64,AAAA');
  const peers = await an.operations.getPeers();
  assert.deepEqual(peers.map(({ name, online, avatar }) => [name, online, avatar]).sort(), [
    ['Chi mới', true, undefined],
    ['binh', false, 'data:image/jpeg;base64,AAAA'],
  ]);
});

test('a conversation is shown as it arrived, page by page', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  for (const ts of [1, 5, 3, 5]) {
    const common = { peerId: binh.id, out: false, kind: 'text', text: '', state: 'delivered' } as const;
    an.store.addMessage({ ...common, id: `${an.store.getMessages(binh.id).length}`, ts });
  }
  const page = async (before?: string) => {
    const { items, hasMore } = await an.operations.getMessages(binh.id, { before, limit: 2 });
    return [...items.map(({ id }) => id), hasMore];
  };
  assert.deepEqual(
    [await page(), await page('2')],
    [
      ['2', '3', true],
      ['0', '1', false],
    ],
  );
});

test('a day counts its messages, and no range beyond two days is asked of the log', async t => {
  const { an, binh } = await openChatDesks(t, 'an', 'binh');
  await an.operations.send(binh.id, 'Xin chào', null, []);
  const now = Date.now();
  const hours = 3_600_000;
  for (const [start, end, messages] of [
    [now - hours, now + 47 * hours, 1],
    [now - hours, now + 47 * hours + 1, 0],
    [now, now - hours, 0],
    [-Infinity, Infinity, 0],
    ['today', now, 0],
  ])
    assert.equal((await an.operations.getDailyActivity(start, end)).messages, messages, `${start} to ${end}`);
});
