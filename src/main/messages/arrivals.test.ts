import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { shellParts } from '../../../test/kit/shell-parts.ts';
import { type Fields, message, openStore } from '../../../test/kit/store.ts';
import { CodedError } from '../refusal.ts';
import { createArrivals } from './arrivals.ts';

const chat = { isColleague: (id: string) => id === 'chi' };

test('whatever arrives is counted until its chat was seen, also over a restart', t => {
  const desk = openStore(t);
  const parts = shellParts();
  const arrive = (given: Fields) => {
    const files = { acceptFile: async () => {} };
    createArrivals({ ...parts, chat, store: desk.store, files }).arrived(message(given));
  };
  const waiting = (peerId: string) => {
    const { unread, mention } = desk.store.getSummary().find(row => row.peerId === peerId) ?? {};
    return [unread, mention];
  };
  desk.add({}, { peerId: 'chi' });
  arrive({});
  arrive({ mentions: ['me'] });
  arrive({ peerId: 'chi' });
  arrive({ peerId: 'chi', kind: 'announce-read', announceRead: { refId: 'x' } });
  arrive({ peerId: 'chi', kind: 'reaction', reaction: { refId: 'x', emoji: '👍', on: true } });
  assert.deepEqual(parts.events.at(-1), ['onUnread', { peerId: 'chi', unread: 1, seenTs: 2000 }]);
  desk.restart();
  assert.deepEqual(
    [waiting('binh'), waiting('chi')],
    [
      [2, true],
      [1, undefined],
    ],
  );
  const arrivals = createArrivals({
    ...parts,
    chat,
    store: desk.store,
    files: { acceptFile: async () => {} },
  });
  arrivals.seen('binh');
  arrivals.seen('binh');
  assert.deepEqual(parts.events.slice(3), [['onUnread', { peerId: 'binh', unread: 0 }]]);
  assert.deepEqual(waiting('binh'), [0, undefined]);
});

test('a message that had to wait is named when it stands among those that were seen', t => {
  const desk = openStore(t);
  const parts = shellParts();
  const arrivals = createArrivals({
    ...parts,
    chat,
    store: desk.store,
    files: { acceptFile: async () => {} },
  });
  const hour = 3_600_000;
  const arrive = (id: string, at: number, isHistory = false, more: Fields = {}) => {
    const [message] = desk.add({ id, ts: at * hour, lateTs: at * hour, ...more });
    arrivals.arrived(message!, isHistory);
    return desk.store.getSummary()[0]!.late?.id;
  };
  desk.add({ id: 'read', ts: 10 * hour });
  assert.equal(arrive('below', 12), undefined);
  assert.equal(arrive('above another new one', 11), undefined);
  assert.equal(arrive('history', 1, true), undefined);
  const pin = { refId: 'read', on: true };
  assert.equal(arrive('pinned', 2, false, { kind: 'pin', pin } as Fields), undefined);
  assert.equal(arrive('late', 8), 'late');
  assert.equal(arrive('after it', 9), 'late');
  assert.equal(arrive('before it', 7), 'before it');
  arrivals.seen('binh', 'before it');
  // What is called off leads there as well, and is read with the new ones that follow it.
  const [event] = desk.add({ id: 'event', ts: 13 * hour });
  assert.equal(arrive('new', 14), undefined);
  event!.deleted = true;
  arrivals.takenBack(event!, true);
  const { unread, late, newest } = desk.store.getSummary()[0]!;
  assert.deepEqual([unread, late?.id, newest?.id], [2, 'event', 'new']);
  // Whoever comes back to the end has read all that stands there, and nothing else.
  for (const at of [15, 16]) {
    arrivals.seen('binh');
    const left = desk.store.getSummary()[0]!;
    assert.deepEqual([left.unread, left.late?.id, left.newest], [1, 'event', undefined]);
    arrive(`seen at ${at}`, at);
  }
  arrivals.seen('binh', 'event');
  assert.equal(desk.store.getSummary()[0]!.unread, 0);
  assert.equal(arrive('while all was read', 11.5), 'while all was read');
  assert.equal(desk.restart().getSummary()[0]!.late?.id, 'while all was read');
});

test('whoever is new in a group begins at the first news, and not at the history that comes behind it', t => {
  const desk = openStore(t);
  const files = { acceptFile: async () => {} };
  const arrivals = createArrivals({ ...shellParts(), chat, store: desk.store, files });
  const arrive = (ts: number, isHistory = false) => {
    const [message] = desk.add({ id: `at ${ts}`, ts, lateTs: ts });
    arrivals.arrived(message!, isHistory);
    return desk.store.getSummary()[0]!.seenTs;
  };
  assert.equal(arrive(50), 0);
  assert.equal(arrive(60), 0);
  assert.equal(arrive(2, true), 2);
  assert.equal(arrive(40, true), 40);
  assert.equal(arrive(3, true), 40);
  assert.equal(arrive(55, true), 40);
});

test('the newest message that waits is named, and whether one calls the user, until it is taken back', t => {
  const desk = openStore(t);
  const parts = shellParts();
  const files = { acceptFile: async () => {} };
  const arrivals = createArrivals({ ...parts, chat, store: desk.store, files });
  const waiting = () => {
    const { unread, newest, mention } = desk.store.getSummary()[0]!;
    return [unread, newest?.id, ...(mention ? ['@'] : [])];
  };
  const takeBack = (id: string) => {
    const taken = desk.store.getById(id)!;
    taken.deleted = true;
    arrivals.takenBack(taken);
    return waiting();
  };
  const pollVote = { pollId: 'x', choice: [] };
  desk.add({ id: 'read', ts: 1 });
  for (const [i, more] of [
    { id: 'call', mentions: ['me'] },
    { id: 'question' },
    { id: 'wrong call', mentions: ['me'] },
    { id: 'slip' },
    { id: 'vote', kind: 'poll-vote', pollVote },
    { id: 'own', out: true },
  ].entries()) {
    const [message] = desk.add({ ts: i + 2, ...more } as Fields);
    if (!message!.out) arrivals.arrived(message!);
  }
  assert.deepEqual(waiting(), [4, 'slip', '@']);
  assert.deepEqual(takeBack('read'), [4, 'slip', '@']);
  assert.deepEqual(takeBack('wrong call'), [3, 'slip', '@']);
  assert.deepEqual(takeBack('call'), [2, 'slip']);
  assert.deepEqual(takeBack('slip'), [1, 'question']);
  assert.deepEqual(takeBack('question'), [0, undefined]);
  const callLog = { callId: 'x', status: 'missed' } as const;
  const [missed] = desk.add({ id: 'missed', ts: 9, kind: 'call-log', callLog });
  arrivals.arrived(missed!);
  desk.add({ id: 'own file', ts: 10, out: true });
  assert.deepEqual(waiting(), [1, 'missed']);

  // Whoever was away may get the answer to a question before that.
  desk.add({ id: 'early vote', peerId: 'chi', ts: 22, kind: 'poll-vote', pollVote });
  for (const [id, ts] of [
    ['late question', 20],
    ['late word', 21],
  ] as const)
    arrivals.arrived(desk.add({ id, peerId: 'chi', ts, lateTs: ts })[0]!);
  assert.equal(desk.store.getSummary().find(({ peerId }) => peerId === 'chi')!.newest?.id, 'late word');
});

test('what the user is to look at again is unread until they were led there, one after the other', t => {
  const desk = openStore(t);
  const parts = shellParts();
  const files = { acceptFile: async () => {} };
  const { arrived, bringUp, seen, takenBack } = createArrivals({ ...parts, chat, store: desk.store, files });
  desk.add({ id: 'old', ts: 1 }, { id: 'new', ts: 2 }, { id: 'noted', peerId: 'note:1' });
  const add = (id: string, ts: number) => desk.add({ id, ts })[0]!;
  const newer = add('newer', 3);
  const slip = add('slip', 4);
  const steps: [step: () => void, unread: number, again?: string, seenTs?: number][] = [
    [() => bringUp('old'), 1, 'old'],
    [() => bringUp('new'), 2, 'old'],
    [() => bringUp('new', true), 2, 'new'],
    [() => bringUp('old', true), 2, 'old'],
    [() => arrived(slip), 3, undefined, 3],
    [() => takenBack(Object.assign(slip, { deleted: true })), 2, 'old'],
    [() => arrived(newer), 3, undefined, 4],
    [() => seen('binh'), 2, 'old'],
    [() => seen('binh', 'old'), 1, 'new'],
    [() => seen('binh'), 1, 'new'],
    [() => seen('binh', 'new'), 0],
    [() => bringUp('old'), 1, 'old'],
    [() => bringUp('new'), 2, 'old'],
    [() => desk.store.deleteLocalMessage('old'), 1, 'new'],
    [() => seen('binh', 'new'), 0],
    [() => bringUp('noted'), 0],
    [() => bringUp('gone'), 0],
    // An event that is called off after its reminder is one message, not two.
    [() => bringUp('newer'), 1, 'newer'],
    [() => takenBack(Object.assign(newer, { deleted: true }), true), 1, undefined, 4],
    [() => seen('binh', 'newer'), 0],
  ];
  for (const [i, [step, ...expected]] of steps.entries()) {
    step();
    const { unread, again, seenTs } = desk.store.getSummary()[0]!;
    assert.deepEqual(
      [unread, again?.id, seenTs],
      [...expected, undefined, undefined].slice(0, 3),
      `step ${i}`,
    );
  }
});

test('steps are counted only where the task is an own one, and its changes once until they are seen', t => {
  const desk = openStore(t);
  const parts = shellParts();
  const files = { acceptFile: async () => {} };
  const { arrived, seen } = createArrivals({ ...parts, chat, store: desk.store, files });
  const checklist = [{ id: 'a', text: 'Quét', done: true }];
  for (const assignee of ['binh', 'me', undefined]) {
    const taskId = `of ${assignee}`;
    const about = { peerId: taskId, kind: 'task-update' } as const;
    desk.add({ peerId: taskId, kind: 'task', task: { taskId, title: 'Dọn kho', assignee } });
    const step = message({ ...about, taskUpdate: { taskId, status: 'open', checklist } });
    for (let i = 0; i < 4; i++) arrived(step);
    arrived(message({ ...about, taskUpdate: { taskId, status: 'done', keepsStatus: false, checklist } }));
    if (assignee !== 'me') continue;
    const other = { taskId: 'other', status: 'done' } as const;
    arrived(message({ ...about, taskUpdate: other }));
    seen(taskId);
    arrived(step);
  }
  const counted = (parts.events as [string, { peerId: string; unread: number }][]).map(
    ([, { peerId, unread }]) => `${unread} ${peerId}`,
  );
  assert.deepEqual([...new Set(counted)], ['1 of binh', '1 of me', '2 of me', '0 of me', '1 of undefined']);
  assert.equal(counted.at(-2), '1 of me');
});

const file = (name: string, size: number, fstate = 'offered') =>
  ({ file: { fileId: 'f', name, size, mime: '', fstate, received: 0 } }) as Fields;

test('small pictures and voice messages are fetched at once, but only so many in a day', async t => {
  const parts = shellParts();
  const fetched: string[] = [];
  const files = { acceptFile: async (id: string) => void fetched.push(id) };
  const { arrived } = createArrivals({ ...parts, chat, store: openStore(t).store, files });
  const small = 5 * 1024 * 1024;
  arrived(message({ id: 'picture', kind: 'image', ...file('a.JPG', small) }));
  arrived(message({ id: 'large', kind: 'image', ...file('a.png', small + 1) }));
  arrived(message({ id: 'here', kind: 'image', ...file('a.png', 1, 'done') }));
  arrived(message({ id: 'voice', kind: 'voice', ...file('a.webm', small * 9) }));
  arrived(message({ id: 'endless', kind: 'voice', ...file('a.webm', small * 21) }));
  arrived(message({ id: 'file', kind: 'file', ...file('a.png', 1) }));
  for (const name of ['a.exe', 'a.png.lnk', 'a.webm.url', 'png', 'x.library-ms', 'desktop.ini', 'a.svg'])
    for (const kind of ['image', 'voice'] as const) arrived(message({ kind, ...file(name, 1) }));
  await setImmediate();
  assert.deepEqual(fetched, ['picture', 'voice']);

  const send = async (count: number, size: number, from?: string) => {
    fetched.length = 0;
    for (let i = 0; i < count; i++) arrived(message({ from, kind: 'voice', ...file('a.webm', size) }));
    await setImmediate();
    return fetched.length;
  };
  assert.deepEqual([await send(3, 1e8), (await send(2100, 0)) < 2100, await send(1, 0)], [1, true, 0]);
  assert.equal(await send(30, 1e8, 'chi'), 20);
  parts.clock.now += 86_400_000;
  assert.equal(await send(1, 0), 1);
});

test('an album comes a few pictures at a time, and a voice message does not wait for all of them', async t => {
  const begun: string[] = [];
  const ends: (() => void)[] = [];
  const files = {
    acceptFile(id: string) {
      begun.push(id);
      return new Promise<void>(end => ends.push(end));
    },
  };
  const { arrived } = createArrivals({ ...shellParts(), chat, store: openStore(t).store, files });
  for (const id of ['1', '2', '3', '4', '5']) arrived(message({ id, kind: 'image', ...file('a.png', 1) }));
  arrived(message({ id: 'voice', kind: 'voice', ...file('a.webm', 1) }));
  arrived(message({ id: 'other', from: 'chi', kind: 'image', ...file('a.png', 1) }));
  assert.deepEqual(begun, ['1', '2', '3', 'other']);
  for (const end of ends) end();
  await setImmediate();
  assert.deepEqual(begun.slice(4), ['voice', '4', '5']);
});

test('what broke off or never began comes when its sender is back, also after a restart', async t => {
  const parts = shellParts();
  const desk = openStore(t);
  const tried: string[] = [];
  let outcome = async (id: string): Promise<void> => {
    desk.store.updateFile(id, { fstate: 'failed' });
    throw new Error('interrupted');
  };
  const files = {
    acceptFile(id: string) {
      tried.push(id);
      return outcome(id);
    },
  };
  const start = () => createArrivals({ ...parts, chat, store: desk.store, files });
  const arrive = (id: string) => {
    const [picture] = desk.add({ id, ts: parts.now(), kind: 'image', peerId: 'chi', ...file('a.png', 5e6) });
    arrivals.arrived(picture!);
    return setImmediate();
  };
  let arrivals = start();
  await arrive('m1');
  for (let i = 0; i < 500; i++) {
    arrivals.isBack('binh');
    arrivals.isBack('chi');
    await setImmediate();
  }
  assert.equal(tried.length, 501, 'what never came takes no room of the day');

  desk.restart();
  arrivals = start();
  tried.length = 0;
  outcome = async id => void desk.store.updateFile(id, { fstate: 'done' });
  for (let i = 0; i < 3; i++) arrivals.isBack('chi');
  assert.deepEqual(tried, ['m1']);

  // The connection was silent for longer than Chi was away.
  let breakOff = () => {};
  outcome = () => new Promise((_, fail) => (breakOff = () => fail(new Error('interrupted'))));
  await arrive('m2');
  arrivals.isBack('chi');
  breakOff();
  await setImmediate();
  assert.deepEqual(tried, ['m1', 'm2', 'm2']);

  // Chi was there all the while, so nobody would tell that it could go on.
  outcome = async () => {
    throw new CodedError('interrupted');
  };
  await arrive('m3');
  assert.deepEqual(tried.slice(3), ['m3', 'm3']);

  // Hundreds of photos that nobody has any more would be asked for whenever a connection breaks.
  desk.restart();
  parts.clock.now += 30 * 86_400_000;
  start().isBack('chi');
  assert.equal(tried.length, 5);
});
