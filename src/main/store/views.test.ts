import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type Fields, openStore } from '../../../test/kit/store.ts';
import type { RsvpStatus } from '../../shared/messages/kinds.ts';
import type { TaskBody, TaskUpdate } from '../../shared/messages/tasks.ts';

const ids = (messages: { id: string }[]) => messages.map(({ id }) => id).join(' ');
const task = (taskId: string, ts: number, more: Partial<TaskBody> = {}): Fields => ({
  kind: 'task',
  ts,
  task: { taskId, title: taskId, ...more },
});
const update = (taskId: string, ts: number, change: Partial<TaskUpdate>): Fields => ({
  kind: 'task-update',
  peerId: 'elsewhere',
  ts,
  taskUpdate: { taskId, ...change } as TaskUpdate,
});

for (const [what, changes, expected] of [
  ['newer values win', [update('t', 10, { deadline: 5 }), update('t', 20, { deadline: null })], {}],
  [
    'arrival has no say',
    [update('t', 20, { deadline: 5 }), update('t', 10, { deadline: 3 })],
    { deadline: 5 },
  ],
  [
    'of equal times the same one for everybody, whichever came first',
    [
      { ...update('t', 9, { status: 'done' }), id: 'b' },
      { ...update('t', 9, { status: 'doing' }), id: 'a' },
    ],
    { status: 'done' },
  ],
  [
    'an older version repeats the status that it knew',
    [update('t', 8, { status: 'done' }), update('t', 9, { status: 'open', deadline: 5 })],
    { status: 'done', deadline: 5 },
  ],
  ['an empty value clears', [update('t', 9, { description: '', checklist: [] })], { description: undefined }],
  ['an empty title leaves it', [update('t', 9, { title: '' })], {}],
  ['another task', [update('other', 9, { status: 'done' })], {}],
  ['a recalled update', [{ ...update('t', 9, { status: 'done' }), deleted: true }], {}],
] as const)
  test(`task updates: ${what}`, t => {
    const { store, add } = openStore(t);
    add(...changes, task('t', 100, { description: 'x', checklist: [] }));
    const [view, ...others] = store.getTasks();
    const { title, status, deadline, description, updatedTs } = view!;
    const unchanged = { title: 't', status: 'open', deadline: undefined, description: 'x', updatedTs: 100 };
    assert.deepEqual({ title, status, deadline, description, updatedTs }, { ...unchanged, ...expected });
    assert.equal(others.length, 0);
    assert.deepEqual(store.getTask('t'), view);
  });

test('tasks stand by deadline, then the newest first, and one list serves until a change', t => {
  const { store, add } = openStore(t);
  const [first] = add(task('none-old', 1), task('300', 2, { deadline: 300 }), task('none-new', 3));
  add(task('100', 4, { deadline: 100, assignee: 'an' }), { ...task('100', 5), peerId: 'g', deleted: true });
  const list = store.getTasks();
  assert.equal(list.map(view => view.taskId).join(' '), '100 300 none-new none-old');
  assert.equal(store.getTasks(), list);
  assert.deepEqual([list[0]!.createdBy, list[0]!.chatId], ['binh', 'binh']);
  assert.equal(store.getTask('none-old')?.ts, 1);
  first!.deleted = true;
  store.touch(first!);
  assert.equal(store.getTasks().length, 3);
  store.deleteLocalMessage(list[0]!.msgId);
  for (const taskId of ['none-old', '100'])
    assert.ok(!store.getTask(taskId) && !store.hasTask(taskId), taskId);
});

test('of a group that was left, only finished tasks and past events are listed, until the user is back', t => {
  const { store, add, clock } = openStore(t);
  const group = { groupId: 'g', name: 'g', members: [], createdBy: 'an', createdTs: 1 };
  add(...['open', 'done'].map(taskId => ({ ...task(taskId, 1), peerId: 'g' })), task('other', 1));
  add(update('done', 2, { status: 'done' }));
  for (const [eventId, at] of Object.entries({ past: clock.now - 1, future: clock.now + 1 }))
    add({ kind: 'event', peerId: 'g', event: { eventId, title: eventId, at } });
  for (const [left, ...expected] of [
    [true, ['done', 'other'], ['past']],
    [false, ['open', 'done', 'other'], ['past', 'future']],
  ] as const) {
    store.upsertGroup({ ...group, left });
    const tasks = store.getTasks().map(({ taskId }) => taskId);
    assert.deepEqual([tasks, store.getEvents().map(({ eventId }) => eventId)], expected);
  }
});

test('events, activity and the chat list', t => {
  const { store, add, clock } = openStore(t);
  const event = (eventId: string, at: number) => ({ eventId, title: eventId, at });
  add(
    { kind: 'event', ts: 10, event: event('b', 9) },
    { kind: 'event', ts: 19, out: true, event: event('a', 5) },
  );
  add(
    { kind: 'call-log', ts: 12, peerId: 'chi' },
    { kind: 'reaction', ts: 12 },
    { peerId: 'self', ts: 12 },
    { ts: 20 },
    { kind: 'task-update', ts: 22, taskUpdate: { taskId: 't', status: 'open', checklist: [] } },
    { kind: 'note-lock', ts: 23, noteLock: { on: false } },
    { kind: 'announce', peerId: 'announce', ts: 3 },
    { kind: 'announce-read', peerId: 'announce', ts: 21 },
    ...[true, false].map((on, i) => ({
      kind: 'reaction' as const,
      ts: 24 + i,
      reaction: { refId: 'x', emoji: '👍', on },
    })),
  );
  assert.deepEqual(
    store.getEvents().map(view => [view.eventId, view.createdBy]),
    [
      ['a', 'me'],
      ['b', 'binh'],
    ],
  );
  assert.deepEqual(store.getDailyActivity(10, 20), { chats: 2, messages: 3, calls: 1 });
  store.upsertPeer({ deviceId: 'dung', name: '', ip: '', chatPort: 1, online: true, lastSeen: clock.now });
  assert.deepEqual(
    store.getSummary().map(({ peerId, last }) => [peerId, last?.ts]),
    [
      ['binh', 20],
      ['chi', 12],
      ['self', 12],
      ['announce', 3],
      ['dung', undefined],
    ],
  );
});

test('the chat list shows no answer to what was recalled', t => {
  const { store, add } = openStore(t);
  const answered: Record<string, Fields[]> = {
    event: [
      { kind: 'event', event: { eventId: 'e', title: 'Họp', at: 1 } },
      { kind: 'event-rsvp', eventRsvp: { eventId: 'e', status: 'going' } },
    ],
    poll: [
      { kind: 'poll', poll: { pollId: 'p', question: 'Ăn gì?', options: ['Phở'] } },
      { kind: 'poll-vote', pollVote: { pollId: 'p', choice: ['Phở'] } },
    ],
    task: [task('t', 1), update('t', 2, { status: 'doing' })],
  };
  for (const [peerId, messages] of Object.entries(answered)) {
    add(...messages.map(message => ({ ...message, peerId })));
    const [subject, answer] = store.getMessages(peerId);
    assert.equal(store.getLast(peerId), answer);
    subject!.deleted = true;
    store.touch(subject!);
    assert.equal(store.getLast(peerId), subject);
  }
});

test('an event brings along who comes, as its chat says', t => {
  const { store, add } = openStore(t);
  const answer = (status: RsvpStatus, more: Fields = {}): Fields => ({
    kind: 'event-rsvp',
    peerId: 'g',
    eventRsvp: { eventId: 'e', status },
    ...more,
  });
  add({ kind: 'event', peerId: 'g', event: { eventId: 'e', title: 'Họp', at: 1 } });
  add(answer('maybe', { out: true }), answer('going', { out: true }), answer('going', { from: 'an' }));
  add(answer('no', { peerId: 'elsewhere', out: true }));
  assert.deepEqual(store.getEvents()[0]!.answers, {
    counts: { going: 2, maybe: 0, no: 0 },
    myStatus: 'going',
  });
});

test('a notebook follows its newest change, and a lock that nobody released ends by itself', t => {
  const { store, add, clock } = openStore(t);
  const at = clock.now;
  const by = { peerId: 'g', from: 'chi', senderName: 'Chi' };
  add({ ...by, kind: 'note-update', id: 'b', ts: at - 5, note: { text: 'mới' } });
  add({ ...by, kind: 'note-update', id: 'a', ts: at - 5, note: { text: 'cùng lúc' } });
  add({ ...by, kind: 'note-update', ts: at - 9, note: { text: 'cũ' } });
  add({ peerId: 'g', out: true, kind: 'note-lock', ts: at, noteLock: { on: true } });
  const { text, updatedBy, updatedByName, lockedBy, lockTs } = store.getNote('g');
  assert.deepEqual([text, updatedBy, updatedByName, lockedBy, lockTs], ['mới', 'chi', 'Chi', 'me', at]);
  clock.now += 600_001;
  assert.equal(store.getNote('g').lockedBy, undefined);
});

test('personal notes tell what is in them', t => {
  const { store, add } = openStore(t);
  assert.equal(store.createNote('  ', 'n', 1).name, 'Ghi chú');
  store.renameNote('n', ' Dự án ');
  store.renameNote('n', ' ');
  const peerId = 'note:n';
  add({ peerId, ts: 5, editedTs: 50, text: 'https://a.vn (HTTP://b.vn) xhttp://c.vn "http://d.vn"' });
  add({ peerId, ts: 7, kind: 'file' }, { peerId, ts: 6, text: 'Họp', deleted: true });
  assert.deepEqual(store.getNotes(), [
    {
      id: 'n',
      name: 'Dự án',
      ts: 1,
      count: 2,
      updatedTs: 50,
      mediaCount: 0,
      fileCount: 1,
      taskCount: 0,
      eventCount: 0,
      linkCount: 4,
    },
  ]);
  assert.deepEqual([store.searchNotes('A.VN').length, store.searchNotes('họp').length], [1, 0]);
  store.deleteNote('n');
  assert.deepEqual([store.getNotes(), store.getMessages(peerId)], [[], []]);
});

test('assistant chats, the single one of old versions last', t => {
  const { store, add } = openStore(t);
  assert.deepEqual(store.createAiChat('x', 5), { id: 'ai:chat:x', name: '', ts: 5 });
  add({ peerId: 'ai:assistant', ts: 3 });
  assert.deepEqual(ids(store.getAiChats()), 'ai:chat:x ai:assistant');
  assert.deepEqual([store.aiChatHasName('ai:chat:x'), store.aiChatHasName('ai:assistant')], [false, true]);
  store.renameAiChat('ai:chat:x', 'x'.repeat(100));
  store.renameAiChat('ai:chat:x', ' ');
  assert.equal(store.getAiChats()[0]!.name.length, 80);
  for (const { id } of store.getAiChats()) store.deleteAiChat(id);
  assert.deepEqual(store.getAiChats(), []);
});

test('recent texts are the newest of all chats, however busy one of them is', t => {
  const { store, add } = openStore(t);
  add({ peerId: 'ai:chat:x', text: 'x' }, { peerId: 'announce', text: 'x' }, { text: 'a' });
  add(...Array.from({ length: 30 }, (_, i) => ({ id: `r${i}`, text: 'x' })), {
    id: 'chi',
    peerId: 'chi',
    text: 'x',
  });
  assert.equal(ids(store.recentTexts(m => m.text === 'x', 5)), 'chi r29 r28 r27 r26');
});
