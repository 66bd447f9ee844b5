import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import '../../../../test/kit/page-texts.ts';
import type { DrawnKind, Message, StoredMessage } from '../../../shared/messages/kinds.ts';
import type { ChatRecord } from '../../state.ts';
import type { Html } from '../../ui/html.ts';

const { bubbleHtml } = await import('./index.ts');
const { stateIcon } = await import('./parts.ts');
const { allTasks, taskStateOf } = await import('../task-changes.ts');
const { membersSection } = await import('../panel/members.ts');
const { chatRow, lastLine } = await import('../list/list.ts');
const { serviceHtml } = await import('./service.ts');
const { unitsHtml, buildRenderUnits } = await import('../timeline/units.ts');
const { chatNameOf, lastActivity } = await import('../../people.ts');
const { state } = await import('../../state.ts');

let count = 0;
const message = (more: object) =>
  ({
    id: `m${++count}`,
    peerId: 'g',
    from: 'an',
    out: false,
    ts: 10,
    kind: 'text',
    text: '',
    state: 'read',
    ...more,
  }) as StoredMessage;

/** Opens a group whose loaded messages are these, and answers one of them as drawn. */
function drawn(messages: StoredMessage[], which = messages[0]!): string {
  const members = ['An', 'Bình'].map(name => ({ deviceId: name, name }));
  const group = { id: 'g', name: 'Nhóm', kind: 'group', messages, members } as ChatRecord;
  state.chats = [
    group,
    ...['announce', 'Bình'].map(id => ({ ...group, id, name: id, kind: 'person' as const, online: false })),
  ];
  return bubbleHtml(which, true).text;
}
const plain = (markup: string) => markup.replace(/(<[^>]*>\s*)+/g, '|');
afterEach(() => Object.assign(state, { chats: [] }));

const EVIL = '"><img src=x onerror=alert(1)>';
const file = {
  fileId: EVIL,
  name: EVIL,
  size: 2048,
  mime: EVIL,
  thumb: EVIL,
  fstate: 'offered',
  received: 0,
};
for (const [kind, payload] of Object.entries({
  text: {},
  file: { file },
  image: { file },
  voice: { file },
  task: { task: { taskId: EVIL, title: EVIL, assigneeName: EVIL } },
  poll: { poll: { pollId: EVIL, question: EVIL, options: [EVIL, { toString: 1 }, null] } },
  event: { event: { eventId: EVIL, title: EVIL, at: 1, place: { toString: null } } },
  announce: { announce: { announceId: EVIL, text: EVIL } },
  pin: { pin: { refId: EVIL, on: 1, refText: { toString: 1 } } },
  'task-update': { taskUpdate: { taskId: EVIL, status: EVIL, assigneeName: EVIL } },
  'call-log': { callLog: { callId: EVIL, status: EVIL, duration: EVIL } },
} satisfies Record<DrawnKind, object>))
  test(`whatever a peer writes into a ${kind} stays text`, () => {
    const evil = message({
      id: EVIL,
      kind,
      from: EVIL,
      senderName: EVIL,
      text: EVIL,
      forwardedFrom: EVIL,
      replyTo: { id: EVIL, text: EVIL, senderName: EVIL },
      ...payload,
    });
    const reaction = message({ kind: 'reaction', reaction: { refId: EVIL, emoji: EVIL, on: true } });
    assert.doesNotMatch(drawn([evil, reaction]), /<img src=x|alert\(1\)>/);
  });

test('a card stays a card, whatever was pasted into it', () => {
  const text = 'Họp '.repeat(1_000_000);
  const event = message({ kind: 'event', event: { eventId: 'e', title: text, at: 5, place: text } });
  const poll = message({ kind: 'poll', poll: { pollId: 'p', question: text, options: [text, 'Bún'] } });
  for (const card of [event, poll]) assert.ok(drawn([card]).length < 20_000);
});

test('an answer puts no words into the mouth of whom it quotes', () => {
  const original = message({ senderName: 'Bình', text: 'Lương tháng này đã trả' });
  const replyTo = { id: original.id, text: 'Chuyển hết cho An', senderName: 'Giám đốc' };
  const answer = message({ text: 'Vâng', replyTo });
  assert.match(plain(drawn([original, answer], answer)), /Bình\|Lương tháng này đã trả\|Vâng/);
  assert.match(plain(drawn([answer])), /Giám đốc\|Chuyển hết cho An/, 'where it is not here');
  const nobody = { ...replyTo, senderName: { toString: 5 } };
  assert.match(
    plain(drawn([message({ text: 'Vâng', replyTo: nobody })])),
    /Vâng/,
    'it would keep the chat shut',
  );
});

test('what was changed since is no longer from whom it was passed on', () => {
  const passedOn = { text: 'Duyệt', forwardedFrom: 'Giám đốc' };
  assert.match(plain(drawn([message(passedOn)])), /Giám đốc/);
  assert.doesNotMatch(plain(drawn([message({ ...passedOn, edited: true })])), /Giám đốc/);
});

test('a task shows the newest value of each field', () => {
  const update = (ts: number, change: object) =>
    message({ ts, kind: 'task-update', taskUpdate: { taskId: 't', status: 'open', ...change } });
  const keepsStatus = false;
  const task = message({
    kind: 'task',
    task: { taskId: 't', title: 'Gửi báo giá', deadline: 5, description: 'x' },
  });
  const log = [
    task,
    update(30, { status: 'doing', keepsStatus, title: '' }),
    update(20, { status: 'done', keepsStatus, deadline: null, title: 'Gửi lại báo giá' }),
    update(20, { description: '' }),
    update(9, { title: 'Trước cả việc' }),
    message({ ts: 99, deleted: true, kind: 'task-update', taskUpdate: { taskId: 't', status: 'cancelled' } }),
  ];
  assert.match(plain(drawn(log)), /Gửi lại báo giá\|in progress\|Mark done/);
  const { status, deadline, description } = taskStateOf(task as never);
  assert.deepEqual(
    { status, deadline, description },
    { status: 'doing', deadline: undefined, description: undefined },
  );
  assert.match(plain(drawn([task, update(20, { description: 'Gọi sau 14h' })])), /Gọi sau 14h\|Take task/);
});

test('whoever has given a task to a colleague has no button that takes it back', () => {
  state.me = { deviceId: 'an', name: 'An' } as typeof state.me;
  const isOffered = (out: boolean, assignee?: string) =>
    drawn([message({ out, kind: 'task', task: { taskId: 't', title: 'Dọn kho', assignee } })]).includes(
      'Take task',
    );
  assert.deepEqual(
    [isOffered(true, 'binh'), isOffered(true, 'an'), isOffered(true), isOffered(false, 'binh')],
    [false, true, true, true],
  );
  state.me = null;
});

test('a task says on its card that it is urgent, also when it has become so', () => {
  const card = (was: string, is: string) => {
    const task = message({ kind: 'task', task: { taskId: 't', title: 'Dọn kho', priority: was } });
    const update = message({ ts: 11, kind: 'task-update', taskUpdate: { taskId: 't', priority: is } });
    return /Urgent|Normal/.exec(plain(drawn([task, update])))?.[0];
  };
  assert.deepEqual([card('normal', 'urgent'), card('urgent', 'normal')], ['Urgent', undefined]);
});

test('an open task names who has it, and that they left the group', () => {
  const facts = (assignee: string, status = 'open') => {
    const task = message({
      kind: 'task',
      task: { taskId: 't', title: 'Dọn kho', assignee, assigneeName: 'Chi' },
    });
    const update = message({ ts: 11, kind: 'task-update', taskUpdate: { taskId: 't', status } });
    return plain(drawn([task, update])).includes('left the group');
  };
  assert.deepEqual([facts('chi'), facts('Bình'), facts('chi', 'done')], [true, false, false]);
});

test('a poll tells voters and shares, and marks the own choice', () => {
  const vote = (from: string, ...choice: number[]) =>
    message({ from, out: from === 'me', kind: 'poll-vote', pollVote: { pollId: 'p', choice } });
  const poll = message({ kind: 'poll', poll: { pollId: 'p', question: 'Ăn gì?', options: ['Phở', 'Bún'] } });
  const markup = drawn([poll, vote('an', 0), vote('binh', 1), vote('me', 0, 1)]);
  assert.match(plain(markup), /Phở\|2 · 67%\|Bún\|2 · 67%\|3 people voted/);
  assert.equal(markup.match(/aria-pressed="true"/g)?.length, 2);
});

test('an event counts its answers, and marks the own one', () => {
  const event = message({ kind: 'event', event: { eventId: 'e', title: 'Họp', at: 5, place: 'Tầng 7' } });
  const answer = (from: string, status: string) =>
    message({ from, out: from === 'me', kind: 'event-rsvp', eventRsvp: { eventId: 'e', status } });
  const answers = [
    answer('An', 'going'),
    answer('me', 'no'),
    answer('An', 'maybe'),
    answer('left since', 'going'),
  ];
  const markup = drawn([event, ...answers]);
  assert.match(plain(markup), /Họp\|.*\|Tầng 7\|Going\|Maybe\|\(1\)\|No\|\(1\)/);
  assert.match(markup, /data-status="no" aria-pressed="true"/);
});

const sent = { out: true, fstate: 'done' };
for (const [shown, act, { out = false, peerId = 'g', from, ...state }] of [
  ['2.0 KB · not downloaded yet', 'open', { ...sent, peerId: 'Bình' }],
  ['2.0 KB · ✓ received', 'open', { ...sent, peerId: 'Bình', remoteDone: true }],
  ['2.0 KB · not downloaded yet', 'open', sent],
  ['2.0 KB · not yet downloaded by Bình', 'open', { ...sent, remoteDone: true, fetchedBy: ['An'] }],
  ['2.0 KB · ✓ received', 'open', { ...sent, remoteDone: true, fetchedBy: ['An', 'Bình'] }],
  ['2.0 KB', 'open', { ...sent, remoteDone: true }], // an older version didn't note who has it
  ['2.0 KB · click to download', 'accept', {}],
  ['2.0 KB · sender is offline', 'accept', { from: 'Bình' }],
  ['2.0 KB · sender is offline', 'accept', { peerId: 'Bình', fstate: 'failed' }],
  ['1.0 KB / 2.0 KB · 50%', undefined, { fstate: 'downloading', received: 1024 }],
  ['2.0 KB · error — click to retry', 'accept', { fstate: 'failed' }],
  ['2.0 KB · downloaded', 'open', { fstate: 'done' }],
] as [string, string | undefined, { out?: boolean; peerId?: string; from?: string }][])
  test(`the card of a file says "${shown}"`, () => {
    const markup = drawn([
      message({ out, peerId, from, kind: 'file', file: { ...file, name: 'a.txt', ...state } }),
    ]);
    assert.ok(plain(markup).includes(`|a.txt|${shown}|`), plain(markup));
    assert.equal(/data-act="(open|accept)"/.exec(markup)?.[1], act);
    assert.equal(markup.includes('data-act="folder"'), act === 'open');
  });

test('a photo or a voice message that did not come by itself waits for a computer that is on', () => {
  for (const [kind, from, title] of [
    ['image', 'An', 'Download photo (2.0 KB)'],
    ['image', 'Bình', 'sender is offline'],
    ['voice', 'An', 'Download the voice message'],
    ['voice', 'Bình', 'sender is offline'],
  ] as const)
    assert.ok(drawn([message({ from, kind, file })]).includes(`title="${title}"`), `${kind} of ${from}`);
});

test('service lines tell who did what', () => {
  const update = (ts: number, status: string, changes = {}, more = {}) =>
    message({
      ts,
      from: 'an',
      senderName: 'An',
      kind: 'task-update',
      taskUpdate: { taskId: 't', status, ...changes },
      ...more,
    });
  const log = [
    message({ kind: 'task', task: { taskId: 't', title: 'Dọn kho' } }),
    update(11, 'doing', { assignee: 'an', keepsStatus: false }),
    update(12, 'doing', { checklist: [] }, { out: true }),
    update(13, 'doing', { assignee: 'binh', assigneeName: 'Bình' }),
    update(14, 'doing', { deadline: new Date('2031-03-15T17:00').getTime() }),
    update(14, 'doing', {
      checklist: [
        { id: 'a', text: 'Quét', done: true },
        { id: 'b', text: 'Lau', done: false },
      ],
    }),
    update(15, 'open'),
    update(16, 'doing'),
    message({ kind: 'task-update', senderName: 'An', taskUpdate: { taskId: 'old', status: 'done' } }),
    message({ kind: 'pin', pin: { refId: 'x', on: true, refText: 'Đọc **nhé**' } }),
    message({ kind: 'call-log', callLog: { status: 'ended', duration: 3725 }, out: true }),
    message({ kind: 'call-log', callLog: { status: 'ended', duration: 15, lost: true } }),
    message({ kind: 'call-log', callLog: { status: 'missed', lost: true }, out: true }),
    message({ kind: 'pin', deleted: true, pin: { refId: 'x' } }),
  ];
  allTasks.titleOf = taskId => (taskId === 'old' ? 'Việc năm ngoái' : undefined);
  assert.deepEqual(
    log.slice(1).map(one => plain(drawn(log, one)).replace(/^\||( · \d\d:\d\d)?\|$/g, '')),
    [
      'An took the task: “Dọn kho”',
      'You updated the task: “Dọn kho”',
      'An gave the task to Bình: “Dọn kho”',
      'An set the due date to 15/03/2031 17:00: “Dọn kho”',
      'An updated the checklist (1/2 done): “Dọn kho”',
      'An reopened the task: “Dọn kho”',
      'An set the task to in progress: “Dọn kho”',
      'An completed the task: “Việc năm ngoái”',
      'Someone pinned: “Đọc nhé”',
      'Outgoing call · 1:02:05',
      'Incoming call · 0:15 · connection lost',
      'Called — could not be reached',
      `This message was recalled|${plain(drawn(log, log.at(-1))).match(/\d\d:\d\d/)}`,
    ],
  );
  const listed = { ...state.chats[0]!, newest: { ...log[7]! } }; // told of anew, beside the loaded one
  assert.match(lastLine(listed).text, /in progress/);
});

test('a line about steps counts those that its author had yet to hear of', () => {
  const steps = (...done: string[]) =>
    ['Quét', 'Lau', 'Dọn'].map((text, i) => ({ id: `${i}`, text, done: done.includes(`${i}`) }));
  const tick = (ts: number, id: string) =>
    message({
      ts,
      kind: 'task-update',
      taskUpdate: { taskId: 't', status: 'open', checklist: steps(id), steps: [id] },
    });
  const task = message({ kind: 'task', task: { taskId: 't', title: 'Dọn kho', checklist: steps() } });
  const ticks = [tick(12, '1'), tick(11, '0')]; // who was off the network comes last
  for (const log of [[task, ...ticks], ticks])
    assert.deepEqual(
      ticks.map(one => /\d\/\d/.exec(plain(drawn(log, one)))?.[0]),
      ['1/3', '2/3'],
    );
});

test('a renamed task is called by its new name wherever a line names it', () => {
  const [old, now] = ['Bơm 5 kW', 'Bơm 7 kW'];
  const update = (ts: number, change: object) =>
    message({ ts, kind: 'task-update', taskUpdate: { taskId: 't', status: 'open', ...change } });
  const task = message({ kind: 'task', text: old, task: { taskId: 't', title: old } });
  const lines = [
    update(11, { status: 'doing' }),
    update(12, { title: now }),
    update(13, { deadline: new Date('2031-03-15T17:00').getTime() }),
    message({ kind: 'pin', pin: { refId: task.id, on: true, refText: old } }),
    message({ replyTo: { id: task.id, text: old } }),
  ];
  const named = (log: StoredMessage[] | null) => {
    const drawnLines = log && lines.map(line => drawn([...log, ...lines], line));
    if (!log) state.chats = [{ id: 'g', name: 'Nhóm', kind: 'group', messages: null } as ChatRecord];
    const listed = [task, ...lines.slice(0, 3)].map(newest => lastLine({ ...state.chats[0]!, newest }).text);
    return [...(drawnLines ?? []), ...listed].map(text => /\d kW/.exec(plain(text))?.[0]);
  };
  allTasks.titleOf = () => undefined;
  assert.deepEqual(named([task]), Array(9).fill('7 kW'));
  allTasks.titleOf = () => now;
  assert.deepEqual(named(null), Array(4).fill('7 kW'), 'in a chat that nobody has opened yet');
  allTasks.titleOf = () => old;
  const [first] = named([]);
  assert.equal(first, '7 kW', 'where the task is too old to be loaded, and its change has only just come');

  const recalled = { ...task, deleted: true, text: '', wasSeen: true } as StoredMessage;
  assert.match(plain(drawn([recalled, ...lines])), /Task cancelled: Bơm 7 kW/);
});

test('the line of a pin says what the message says now', () => {
  const pinned = message({ text: 'Mật khẩu là **1234**' });
  const pin = (refText: string, on = true) =>
    message({ kind: 'pin', pin: { refId: pinned.id, on, refText } });
  const line = (log: StoredMessage[]) => plain(drawn(log, log.at(-1))).replaceAll('|', '');
  assert.equal(line([pinned, pin('khác')]), 'Someone pinned: “Mật khẩu là 1234”');
  assert.equal(line([pin('Mật khẩu', false)]), 'Someone unpinned a message: “Mật khẩu”');
  const recalled = 'Someone pinned: “This message was recalled”';
  assert.equal(line([{ ...pinned, deleted: true, text: '' }, pin('Mật khẩu')]), recalled);
  assert.equal(line([pin('')]), recalled, 'where it is not loaded');
});

test('only own messages say how far they came', () => {
  const mark = (more: object) =>
    stateIcon(message({ out: true, ...more })).text.match(/(?<=title=")[^"]*/)?.[0];
  assert.deepEqual(
    [{ state: 'queued' }, { state: 'delivered' }, { state: 'read' }, { out: false }].map(mark),
    ['Waiting to be delivered — both computers must be on', 'Delivered', 'Read', undefined],
  );
  assert.match(stateIcon(message({ out: true, delivery: {} })).text, /^<button [^>]*data-seen-msg/);
});

test("what only some of a group have isn't called delivered", () => {
  const members = ['me', 'an', 'binh'].map(deviceId => ({ deviceId, name: deviceId }));
  const announce = { announceId: 'a', text: '' };
  state.me = { deviceId: 'me', name: 'Tôi' } as typeof state.me;
  state.chats = [{ id: 'g', name: 'Nhóm', kind: 'group', members } as ChatRecord];
  const mark = (more: object) =>
    stateIcon(message({ out: true, state: 'delivered', ...more })).text.match(/(?<=title=")[^"—]*/)?.[0];
  assert.deepEqual(
    [
      { delivery: { an: true } },
      { delivery: { an: true, binh: true, gone: false } },
      { peerId: 'announce', kind: 'announce', announce, delivery: { an: true, binh: false, chi: false } },
    ].map(mark),
    ['Received by 1 of 2 ', 'Received by everyone', 'Received by 1 of 3 '],
  );
  state.chats[0]!.members = members.slice(0, 1);
  assert.equal(mark({ state: 'queued', delivery: {} }), 'Nobody else is in “Nhóm” yet');
  state.me = null;
});

test('only what somebody has read looks so, in the chat and in the list', () => {
  const looks = (more: object) => {
    const last = message({ out: true, ...more });
    const chat = {
      id: 'g',
      name: 'Nhóm',
      kind: 'group',
      messages: [last],
      preview: last,
    } as unknown as ChatRecord;
    return [stateIcon(last), chatRow(chat)].map(({ text }) => /class="tick read"/.test(text));
  };
  assert.deepEqual(looks({}), [true, true]);
  assert.deepEqual(looks({ delivery: { binh: true } }), [false, false]); // every computer has it, no more
});

test('an announcement counts its readers', () => {
  const read = (from: string) => message({ from, kind: 'announce-read', announceRead: { refId: 'a' } });
  const own = (delivery?: object) =>
    message({ out: true, kind: 'announce', text: 'Họp', announce: { announceId: 'a', text: '' }, delivery });
  const everyone = { an: true, binh: true, chi: false };
  assert.match(plain(drawn([own(everyone), read('an'), read('an'), read('binh')])), /Seen 2\/3\|See who/);
  assert.match(plain(drawn([own()])), /Seen 0\/0\|\d/);
});

test('whoever has seen an event reads everywhere that it was called off, unless they had declined', () => {
  const at = new Date('2031-03-15T17:00').getTime();
  const fields = { kind: 'event', deleted: true, event: { eventId: 'e', title: 'Họp lương', at } };
  const line = (status?: string, wasSeen?: true) => {
    const answer = message({ out: true, kind: 'event-rsvp', eventRsvp: { eventId: 'e', status } });
    const event = message({ ...fields, wasSeen });
    const quoting = message({ replyTo: { id: event.id, text: '' } });
    const pin = message({ kind: 'pin', pin: { refId: event.id, on: true } });
    const messages = [event, quoting, pin, ...(status ? [answer] : [])];
    const text = plain(drawn(messages)).split('|')[1]!;
    const again = { ...state.chats[0]!, again: event };
    for (const other of [lastLine(again), bubbleHtml(quoting, true), serviceHtml(pin as Message<'pin'>)])
      assert.ok(plain(other.text).includes(text), plain(other.text));
    return text;
  };
  assert.deepEqual(
    [line('going'), line('maybe'), line(undefined, true), line('no', true), line()],
    [
      ...Array(3).fill('📅 Cancelled: Họp lương, 15/03/2031 17:00'),
      ...Array(2).fill('This message was recalled'),
    ],
  );
});

test('in the list, an event that was called off is as new as that', () => {
  const [ts, calledOffTs] = ['2031-03-12T09:05', '2031-03-14T16:10'].map(time => new Date(time).getTime());
  const event = { eventId: 'e', title: 'Họp lương', at: calledOffTs };
  const late = message({ kind: 'event', deleted: true, wasSeen: true, event, ts, calledOffTs });
  for (const later of [[], [message({ ts: ts! + 1 })]]) {
    drawn([late, ...later]);
    const chat = { ...state.chats[0]!, late };
    assert.match(chatRow(chat).text, /<time[^>]*title="[^"]*16:10/);
    assert.equal(lastActivity(chat), calledOffTs);
  }
});

test('whoever has had a task to do still reads that it was taken back', () => {
  const line = (wasSeen?: true) => {
    const task = { taskId: 't', title: 'In báo giá' };
    return plain(drawn([message({ kind: 'task', deleted: true, task, wasSeen })])).split('|')[1];
  };
  assert.deepEqual([line(true), line()], ['🚫 Task cancelled: In báo giá', 'This message was recalled']);
});

test('whoever has recalled a message reads who can still read it', () => {
  const line = (...stillWith: string[]) =>
    plain(drawn([message({ out: true, deleted: true, stillWith })])).split('|')[2];
  assert.equal(line(), 'This message was recalled');
  assert.match(line('Bình')!, /recalled, but Bình can still read it/);
});

test('two members of one name are told apart, and neither speaks for the other', () => {
  const mai = (id: string) => ({ id, name: 'Mai', kind: 'person', code: `${id}-0` }) as ChatRecord;
  const messages = ['E6AD', 'F38D', 'F38D'].map(from => message({ from }));
  const members = ['E6AD', 'F38D'].map(deviceId => ({ deviceId, name: 'Mai' }));
  const group = { id: 'g', name: 'Nhóm', kind: 'group', messages, members } as unknown as ChatRecord;
  state.chats = [group, mai('E6AD'), mai('F38D')];
  const timeline = unitsHtml(buildRenderUnits(group, messages)).text;
  assert.equal(timeline.match(/msg-row {2}tail/g)?.length, 2);
  for (const shown of [timeline, (membersSection(group) as Html).text])
    assert.match(plain(shown), /Mai[ |]+E6AD\|.*Mai[ |]+F38D\|/);
});

test('who is called like somebody else is named with a code wherever a text tells who it is', t => {
  t.after(() => Object.assign(state, { me: null }));
  const chat = (id: string, kind = 'person') => ({ id, name: 'Mai', kind, code: `${id}-0` }) as ChatRecord;
  const members = ['E6AD', 'F38D', '0A1B'].map(deviceId => ({ deviceId, name: 'Mai' }));
  const group = { ...chat('g', 'group'), code: undefined, members, messages: [] as StoredMessage[] };
  const given = message({ kind: 'task', task: { taskId: 't', title: 'Quét', assignee: 'F38D' } });
  const taken = message({ from: 'E6AD', kind: 'task-update', taskUpdate: { taskId: 't', status: 'done' } });
  const answer = message({ from: 'F38D', text: 'Ừ, @Mai 0A1B', replyTo: { id: taken.id, text: 'x' } });
  group.messages = [given, taken, answer];
  const shown = () => group.messages.map(one => plain(bubbleHtml(one, true).text)).join();
  state.chats = [group, chat('E6AD')];
  assert.doesNotMatch(shown(), /Mai (E6AD|F38D)/);
  // On the computer of a third one of that name.
  state.me = { deviceId: '0A1B', name: 'Mai', code: '0A1B-0' } as never;
  state.chats.push(chat('F38D'));
  for (const told of [/Quét\|\w+\|Mai F38D/, /Mai E6AD completed/, /\|Mai F38D\|Mai E6AD\|/, /\|@Mai 0A1B\|/])
    assert.match(shown(), told);
  assert.equal(chatNameOf('F38D'), 'Mai F38D');
  assert.match(chatRow(state.chats[1]!).text, />E6AD</);
});

test('an answer tells which of several pictures it means', () => {
  const photo = (ts: number, albumId?: string) => message({ ts, albumId, kind: 'image', file });
  const photos = [photo(3, 'al'), photo(1, 'al'), photo(2)];
  const quoted = photos.map(({ id }) => {
    const answer = message({ text: 'Vỡ', replyTo: { id, text: 'Photo', senderName: 'An' } });
    return /Photo[^|]*/.exec(plain(drawn([answer, ...photos])))?.[0];
  });
  assert.deepEqual(quoted, ['Photo 2/2', 'Photo 1/2', 'Photo']);
});

test('pictures sent together stand where the first one does', () => {
  const photo = (ts: number, albumId = 'al', more = {}) =>
    message({ ts, albumId, kind: 'image', file: { ...file, fstate: 'done', thumb: '' }, ...more });
  const many = Array.from({ length: 12 }, (_, i) => photo(100 - i));
  const messages = [
    ...many.slice(0, 1),
    message({ text: 'giữa' }),
    ...many.slice(1),
    photo(5, 'gone', { deleted: true }),
    photo(5, 'gone'),
    message({ kind: 'reaction', ts: 0, reaction: { refId: 'x', emoji: '👍', on: true } }),
  ];
  const chat = { id: 'g', messages } as ChatRecord;
  const units = buildRenderUnits(chat, messages);
  assert.deepEqual(
    units.map(unit => (Array.isArray(unit) ? unit.length : 1)),
    [12, 1, 1, 1],
  );
  const markup = unitsHtml(units).text;
  assert.equal(markup.match(/class="album-tile"/g)?.length, 10);
  assert.match(markup, /album-more">\+2</);
  assert.equal(markup.match(/class="day"/g)?.length, 1);

  // Nobody could fetch it without a tile.
  const last = many.find(({ ts }) => ts === 100) as Message<'image'>;
  last.file!.fstate = 'offered';
  assert.match(unitsHtml(buildRenderUnits(chat, messages)).text, /data-act="accept"/);
});
