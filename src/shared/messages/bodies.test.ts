import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bodyOf, messageFromBody } from './bodies.ts';
import type { StoredMessage } from './kinds.ts';
import { sanitizeChecklist } from './tasks.ts';

const received = (body: unknown) => messageFromBody('m1', 'an', 'an', 5, body);
const file = { fileId: 'f1', size: 9 };
const update = { taskId: 't1', status: 'done' };

for (const [why, body] of [
  ['nothing', null],
  ['a text without text', { kind: 'text', text: 5 }],
  ['an unknown kind without text', { kind: 'hologram' }],
  ['a call log, which never travels', { kind: 'call-log', callLog: { callId: 'c', status: 'missed' } }],
  ['a kind named like an inherited property', { kind: 'constructor' }],
  ['a size given as text', { kind: 'file', file: { fileId: 'f1', size: '9' } }],
  ['a poll without options', { kind: 'poll', poll: { question: 'Lunch?' } }],
  ['an answer that is none of the three', { kind: 'event-rsvp', eventRsvp: { eventId: 'e', status: 'yes' } }],
  ['a task without a title', { kind: 'task', task: { taskId: 't1' } }],
  ['an update with an unknown status', { kind: 'task-update', taskUpdate: { ...update, status: 'blocked' } }],
  ['a deadline in words', { kind: 'task-update', taskUpdate: { ...update, deadline: 'tomorrow' } }],
  ['a deadline that no calendar has', { kind: 'task-update', taskUpdate: { ...update, deadline: 1e300 } }],
  ['an event at such a time', { kind: 'event', event: { eventId: 'e', title: 'Họp', at: 1e300 } }],
  ['a numeric assignee', { kind: 'task-update', taskUpdate: { ...update, assignee: 7 } }],
  [
    "an assignee's name that is no text",
    {
      kind: 'task-update',
      taskUpdate: { ...update, assignee: 'an', assigneeName: {} },
    },
  ],
] as const)
  test(`refuses ${why}`, () => assert.equal(received(body), null));

test('a reply carries no more of a long text than anybody reads in a quote', () => {
  const reply = received({ text: 'ok', replyTo: { id: 'm0', text: 'dòng nhật ký\n'.repeat(50_000) } });
  assert.equal(reply?.replyTo?.text.length, 300);
});

test('a received text keeps what is known and drops the rest', () => {
  const message = messageFromBody(
    'm1',
    'g1',
    'an',
    5,
    {
      kind: 'hologram',
      text: 'Chào',
      state: 'read',
      deleted: true,
      poll: { question: '?', options: [] },
      replyTo: { id: 'm0', senderName: 'Bình' },
      mentions: ['binh', 7],
      albumId: 3,
    },
    'An',
  );
  assert.deepEqual(message, {
    id: 'm1',
    peerId: 'g1',
    out: false,
    ts: 5,
    kind: 'text',
    text: 'Chào',
    state: 'delivered',
    replyTo: { id: 'm0', text: '', senderName: 'Bình' },
    mentions: ['binh'],
    from: 'an',
    senderName: 'An',
  });
});

test('only pictures and sounds pass for such, since nobody sees their names', () => {
  const kindOf = (kind: string, name: string) => received({ kind, file: { ...file, name } })?.kind;
  assert.deepEqual([kindOf('image', 'Ảnh.JPG'), kindOf('voice', 'voice-1.webm')], ['image', 'voice']);
  for (const name of ['Ảnh.exe', 'a.png.lnk', 'a.png\u202e', 'a.png. .hta'])
    assert.deepEqual([name, kindOf('image', name)], [name, name.endsWith('\u202e') ? 'image' : 'file']);
});

test('a received file is only offered, whatever its sender claims', () => {
  const message = received({
    kind: 'image',
    file: {
      ...file,
      size: -5,
      sha256: 'AB'.repeat(32),
      thumb: 'data:text/html,x',
      path: '/etc/passwd',
      fstate: 'done',
      received: 9,
      remoteDone: true,
    },
  });
  assert.deepEqual((message as { file?: unknown }).file, {
    fileId: 'f1',
    name: 'file',
    size: 0,
    mime: 'application/octet-stream',
    sha256: 'ab'.repeat(32),
    fstate: 'offered',
    received: 0,
  });
  const short = received({ kind: 'file', file: { ...file, sha256: 'a'.repeat(63) } });
  assert.equal((short as { file?: { sha256?: string } }).file?.sha256, undefined);
});

test('tasks and their changes are cut and cleaned, an absent field stays absent', () => {
  const task = received({
    kind: 'task',
    text: 'x',
    task: {
      taskId: 't'.repeat(200),
      title: 'n'.repeat(400),
      deadline: -1,
      description: '',
      priority: 'vital',
      checklist: [{ id: 'a b', text: 'x' }],
      owner: 'an',
    },
  });
  assert.deepEqual((task as { task?: unknown }).task, { taskId: 't'.repeat(128), title: 'n'.repeat(300) });

  const changed = (taskUpdate: object) =>
    (received({ kind: 'task-update', taskUpdate }) as { taskUpdate?: unknown } | null)?.taskUpdate;
  assert.deepEqual(changed(update), update);
  assert.deepEqual(
    changed({ ...update, deadline: null, assignee: null, title: '  ', description: null, checklist: [] }),
    { ...update, deadline: null, assignee: null, description: null, checklist: [] },
  );
  assert.deepEqual(changed({ ...update, title: ' Báo cáo ', description: '', priority: 'high', more: 1 }), {
    ...update,
    title: 'Báo cáo',
    description: '',
    priority: 'high',
  });
});

test('a list that a peer fills has an end', () => {
  const many = Array.from({ length: 100_000 }, (_, i) => `Món ${i}`);
  const poll = { pollId: 'p', question: 'Ăn gì?', options: many, more: 1 };
  const vote = { pollId: 'p', choice: many };
  const stored = [{ poll }, { pollVote: vote }].map((payload, i) =>
    received({ kind: ['poll', 'poll-vote'][i], ...payload }),
  ) as { poll?: unknown; pollVote?: unknown }[];
  assert.deepEqual(stored[0]!.poll, { ...poll, options: many.slice(0, 10) });
  assert.deepEqual(stored[1]!.pollVote, { ...vote, choice: many.slice(0, 10) });
  assert.equal(received({ kind: 'text', text: 'x', mentions: many })?.mentions?.length, 5_000);
  assert.equal(received({ kind: 'pin', pin: { refId: 'x'.repeat(1_000) } }), null);
});

test('a checklist keeps 30 usable items', () => {
  const items = Array.from({ length: 40 }, (_, i) => ({ id: `i${i}`, text: `Việc ${i}`, done: i === 0 }));
  assert.deepEqual(sanitizeChecklist(items), items.slice(0, 30));
  assert.deepEqual(
    sanitizeChecklist([
      null,
      { id: 'a', text: ' \t ' },
      { id: 'a', text: ' Gọi \t  khách ', done: 'yes' },
      { id: 'a', text: 'again' },
      { id: 'no/slash', text: 'x' },
      { id: 'b', text: 'x'.repeat(300), done: true },
    ]),
    [
      { id: 'a', text: 'Gọi khách', done: false },
      { id: 'b', text: 'x'.repeat(200), done: true },
    ],
  );
  assert.deepEqual(sanitizeChecklist('list'), []);
});

test('a message is written without what is only known here', () => {
  const stored = {
    id: 'm1',
    peerId: 'an',
    out: true,
    ts: 5,
    text: '',
    state: 'sending',
    delivery: { an: true },
    kind: 'image',
    albumId: 'a1',
    file: {
      ...file,
      name: 'Ảnh.jpg',
      mime: 'image/jpeg',
      thumb: 'file:///thumbs/f1.jpg',
      fstate: 'done',
      received: 9,
      path: '/home/an/Ảnh.jpg',
      remoteDone: true,
    },
  } as StoredMessage;
  const sent = (message: StoredMessage) => JSON.parse(JSON.stringify(bodyOf(message)));
  assert.deepEqual(sent(stored), {
    kind: 'image',
    albumId: 'a1',
    file: { fileId: 'f1', name: 'Ảnh.jpg', size: 9, mime: 'image/jpeg' },
  });
  const recalled: StoredMessage = { ...stored, kind: 'file', deleted: true, file: undefined };
  assert.deepEqual(sent(recalled), { kind: 'file', albumId: 'a1' });
});
