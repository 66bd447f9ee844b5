import assert from 'node:assert/strict';
import { test } from 'node:test';
import { effort } from '../../../test/kit/process-costs.ts';
import { createRandom } from '../../../test/kit/random.ts';
import { type Fields, message, openStore } from '../../../test/kit/store.ts';
import type { StoredMessage } from '../../shared/messages/kinds.ts';
import { latePlace } from '../../shared/messages/log.ts';
import { DAY_MS } from '../../shared/units.ts';
import { MessageLog } from './message-log.ts';

const ids = (messages: { id: string }[]) => messages.map(({ id }) => id).join(' ');

test('a chat stands as it arrived, whatever the clocks said, and what came late at its place by time', t => {
  const desk = openStore(t);
  // Bình's clock is an hour slow.
  const hour = 3_600_000;
  const [come, yes, when] = [
    { id: 'come', ts: 2 * hour, out: true },
    { id: 'yes', ts: hour + 1000 },
    { id: 'when', ts: 2 * hour + 2000, out: true },
  ];
  desk.add(come, yes, when, { id: 'at three', ts: hour + 3000 });
  desk.add({ id: 'noon', ts: 5, lateTs: hour + 2000 }, { id: 'first', ts: 1, lateTs: 1 });
  desk.add({ id: 'last', ts: 4, lateTs: 3 * hour });
  const order = 'first come yes noon when at three last';
  assert.equal(ids(desk.store.getMessages('binh')), order);
  assert.equal(ids(desk.restart().getMessages('binh')), order);
});

test('chats of an older version are put in order by time once, as it showed them', t => {
  const old = [3, 9, 5, 1].map(ts => message({ id: `${ts}`, peerId: 'binh', ts, out: true, delivery: {} }));
  const desk = openStore(t, { 'data.json': { messages: { binh: old } } });
  desk.add({ id: 'now', ts: 2, out: true, delivery: {} });
  for (const store of [desk.store, desk.restart()]) {
    assert.equal(ids(store.getMessages('binh')), '1 3 5 9 now');
    assert.equal(ids(store.getPending('binh', 'an')), '1 3 5 9 now');
  }
});

test('pages go back through the whole history, also past messages that arrived late', t => {
  const { store, add } = openStore(t);
  const inTime = Array.from({ length: 1000 }, (_, i) => ({ id: `${i}`, ts: i * 10 }));
  add(...inTime);
  const first = store.getMessagesPage('binh');
  assert.deepEqual([first.items[0]?.id, first.items.at(-1)?.id, first.hasMore], ['700', '999', true]);
  const second = store.getMessagesPage('binh', { before: '700' });
  assert.deepEqual([second.items[0]?.id, second.items.at(-1)?.id, second.hasMore], ['400', '699', true]);

  // Late arrivals, and more messages of one moment than a page holds.
  add({ id: 'late', ts: 15 }, ...Array.from({ length: 7 }, (_, i) => ({ id: `tied${i}`, ts: 5000 })));
  let seen: StoredMessage[] = [];
  for (let hasMore = true; hasMore; ) {
    const page = store.getMessagesPage('binh', { before: seen[0]?.id, limit: 5 });
    seen = [...page.items, ...seen];
    hasMore = page.hasMore;
  }
  assert.equal(ids(seen), ids(store.getMessages('binh')));
  const nothing = { items: [], hasMore: false };
  assert.deepEqual(
    [store.getMessagesPage('nobody'), store.getMessagesPage('an', { before: '5' })],
    [nothing, nothing],
  );
});

test('a save has every message once, also when their block grows too large while it is written', () => {
  const inOneBlock = Array.from({ length: 512 }, (_, i) => message({ id: `${i}`, ts: i, lateTs: i }));
  for (let before = 0, isOver = false; !isOver; before++) {
    const log = new MessageLog();
    for (const each of inOneBlock) log.add(each);
    const save = log.pieces();
    const pieces = Array.from({ length: before }, () => save.next().value ?? []).flat();
    log.add(message({ id: 'late', ts: 0, lateTs: 0 }));
    isOver = pieces.length < before;
    const { binh } = JSON.parse(Buffer.concat([...pieces, ...save]).toString());
    const saved = (binh as StoredMessage[]).filter(({ id }) => id !== 'late');
    assert.equal(ids(saved), ids(inOneBlock), `when ${before} pieces were written`);
  }
});

test('who asks what pins a message doesn’t go through all chats again after one of them was deleted', () => {
  const log = new MessageLog();
  for (let id = 0; id < 200_000; id++) log.add(message({ id: `${id}` }));
  const chats = ['an', 'chi', 'dung'];
  for (const peerId of chats)
    log.add(message({ id: peerId, peerId, kind: 'pin', pin: { refId: '1', on: true } }));
  const pins = () => log.about('1').ofKind('pin').length;
  const first = effort(() => assert.equal(pins(), 3));
  const later = chats.map((peerId, removed) => {
    log.removeChat(peerId);
    return effort(() => assert.equal(pins(), 2 - removed));
  });
  assert.ok(Math.min(...later) < first / 5); // Windows counts in steps of 16 ms
});

test('only what has arrived becomes read; the rest is still to be sent', t => {
  const { store, add } = openStore(t);
  const [queued, sending, delivered] = (['queued', 'sending', 'delivered'] as const).map(
    state => add({ out: true, state })[0]!,
  );
  const [later] = add({ out: true, state: 'delivered' });
  assert.deepEqual(store.markReadUpTo('binh', later!.ts - 1, 77), [delivered!.id]);
  assert.deepEqual([delivered!.state, delivered!.readTs, later!.state], ['read', 77, 'delivered']);
  assert.equal(ids(store.getPending('binh')), ids([queued!, sending!]));
  store.setState(sending!.id, 'delivered');
  assert.equal(ids(store.getPending('binh')), queued!.id);
});

test('delivery only goes forward, also when news of an earlier step comes late', t => {
  const { store, add } = openStore(t);
  const steps = ['sending', 'queued', 'delivered', 'read'] as const;
  for (const [from, before] of steps.entries())
    for (const [to, news] of steps.entries()) {
      const [{ id } = { id: '' }] = add({ out: true, state: before, delivery: {} });
      assert.equal(!!store.setState(id, news), to >= from);
      assert.equal(store.getById(id)?.state, steps[Math.max(from, to)]);
    }
});

test('what was deleted here stays deleted, and history is asked for only behind it', t => {
  const desk = openStore(t);
  desk.add({ id: 'a', ts: 1 }, { id: 'b', ts: 2 }, { id: 'c', ts: 3 }, { id: 'own', ts: 9, out: true });
  desk.add({ id: 'call', ts: 8, kind: 'call-log', callLog: { callId: 'x', status: 'missed' } });
  for (const id of ['c', 'own', 'call']) desk.store.deleteLocalMessage(id);
  const state = () => [desk.store.hasMessage('c'), desk.store.newestReceivedTs('binh')];
  assert.deepEqual(state(), [true, 3]);
  desk.restart();
  assert.deepEqual(state(), [true, 3]);
  desk.store.clearLocal('binh');
  assert.deepEqual([...state(), desk.store.getMessages('binh')], [true, 3, []]);
});

test('clearing the history leaves the notebook of a group as it is', t => {
  const desk = openStore(t);
  const write = (id: string, text: string, ts: number, lines?: string[]): Fields => ({
    id,
    peerId: 'g',
    ts,
    kind: 'note-update',
    note: { text, ...(lines && { lines }) },
  });
  desk.add(write('b', 'mới', 5), write('a', 'cùng lúc', 5), write('c', 'cũ', 3));
  desk.add({ peerId: 'g', text: 'Chào' });
  desk.add({ ...write('d', 'thu hồi', 9), deleted: true });
  desk.store.clearLocal('g');
  for (const store of [desk.store, desk.restart()])
    assert.deepEqual([store.getNote('g').text, store.getMessages('g').length], ['mới', 1]);
  // Two had written without knowing of each other.
  desk.add(write('e', 'mới\nAn', 10, ['An']), write('f', 'mới\nBình', 11, ['Bình']));
  desk.store.clearLocal('g');
  assert.equal(desk.store.getNote('g').text, 'mới\nAn\nBình');
});

test('history sync hands over own messages, and never tears equal times apart', t => {
  const { store, add } = openStore(t);
  const out = true;
  add({ id: 'held', out, ts: 1 }, { id: 'a', out, ts: 2 }, { id: 'b', out, ts: 4 }, { id: 'c', out, ts: 4 });
  add({ id: 'received', ts: 3 }, { id: 'gone', out, ts: 3, deleted: true });
  add({ id: 'call', out, ts: 3, kind: 'call-log', callLog: { callId: 'x', status: 'ended' } });
  assert.equal(ids(store.getOwnSince('binh', 1)), 'a b c');
  assert.equal(ids(store.getOwnSince('binh', 1, 2)), 'a');
  assert.equal(ids(store.getOwnSince('binh', 2, 1)), 'b', 'a group that fills the page is cut');
  assert.equal(store.newestReceivedTs('binh'), 3);
});

test('a pin marks its target in the same chat only', t => {
  const { store, add } = openStore(t);
  const [target, foreign] = add({}, { peerId: 'chi' });
  for (const on of [true, false]) {
    for (const { id } of [target!, foreign!]) {
      const pin = message({ kind: 'pin', pin: { refId: id, on } });
      assert.deepEqual(store.addMessage(pin), { chatId: 'binh', refId: id, on });
    }
    assert.equal(ids(store.getPinned('binh')), on ? target!.id : '');
    assert.equal(ids(store.getPinned('chi')), '');
  }
});

test('pins of one time or that had to wait, and messages that come after their pin, stand alike everywhere', t => {
  const { store, add } = openStore(t);
  const take = (fields: Fields) => store.addMessage(message(fields))?.on;
  const pin = (refId: string, on: boolean, written = {}) =>
    take({ kind: 'pin', pin: { refId, on }, ...written });
  const [target] = add({ ts: 1 });
  assert.equal(pin(target!.id, true), true);
  assert.equal(pin(target!.id, false, { ts: 2 }), true, 'somebody has pinned it since');
  const sameTime = { ts: 1e9 };
  assert.equal(pin(target!.id, true, { ...sameTime, id: 'b' }), true);
  assert.equal(pin(target!.id, false, { ...sameTime, id: 'a' }), true, 'whichever comes first');
  pin('awaited', true);
  assert.equal(take({ id: 'awaited' }), true);
  assert.equal(take({ id: 'other' }), undefined);
  assert.equal(ids(store.getPinned('binh')), `${target!.id} awaited`);
});

test('what the user has removed waits for a colleague who is away, and not for ever for one who is gone', t => {
  const desk = openStore(t);
  const { now: lastSeen } = desk.clock;
  desk.store.upsertPeer({ deviceId: 'binh', name: 'Bình', ip: '', chatPort: 1, online: false, lastSeen });
  desk.add({ id: 'a', out: true });
  desk.store.clearLocal('binh');
  desk.clock.now += 60 * DAY_MS;
  assert.equal(ids(desk.restart().getPending('binh')), 'a');
  desk.clock.now += 200 * DAY_MS;
  assert.equal(ids(desk.restart().getPending('binh')), '');
});

test('the indexes answer like a walk through the whole log, after any change and any restart', t => {
  const desk = openStore(t);
  const members = ['an', 'binh', 'chi', 'dung'];
  const { random, pick } = createRandom(1);
  const log: StoredMessage[] = [];
  /** What was received from each member, also when it was deleted since. */
  const newest = new Map<string, number>();

  const changes = {
    add() {
      const out = random(2) === 0;
      const kind = random(9) ? 'text' : 'call-log';
      const fields = out ? { state: 'sending' as const, delivery: {} } : { from: pick(members) };
      const ts = random(500);
      const lateTs = random(3) ? undefined : ts;
      const added = message({ peerId: 'group', ts, out, kind, lateTs, ...fields });
      desk.store.addMessage(added);
      log.splice(lateTs === undefined ? log.length : latePlace(log, added, m => m), 0, added);
      if (added.from && kind === 'text')
        newest.set(added.from, Math.max(added.ts, newest.get(added.from) ?? 0));
    },
    acknowledge: (one: StoredMessage) =>
      one.out && desk.store.noteDelivery(one, pick(members), pick([true, false])),
    setState: (one: StoredMessage) =>
      one.out && desk.store.setState(one.id, pick(['queued', 'sending', 'delivered', 'read'] as const)),
    pin(one: StoredMessage) {
      one.pinned = !one.pinned;
      desk.store.touch(one);
    },
    remove(one: StoredMessage) {
      assert.ok(desk.store.deleteLocalMessage(one.id) && !desk.store.deleteLocalMessage(one.id));
      log.splice(log.indexOf(one), 1);
    },
    restart() {
      const store = desk.restart();
      for (const [i, { id }] of log.entries()) log[i] = store.getById(id)!;
    },
  };

  for (let step = 0; step < 1500; step++) {
    if (step % 200 === 199) changes.restart();
    else if (log.length < 5 || random(3) === 0) changes.add();
    else
      pick([changes.acknowledge, changes.acknowledge, changes.setState, changes.pin, changes.remove])(
        pick(log),
      );
    if (step % 20) continue;

    const { store } = desk;
    const matching = (test: (one: StoredMessage) => unknown) => ids(log.filter(test));
    assert.equal(ids(store.getMessages('group')), ids(log));
    assert.equal(store.getSummary()[0]?.last?.id, log.at(-1)?.id);
    assert.equal(
      ids(store.getPending('group')),
      matching(m => m.out && (m.state === 'queued' || m.state === 'sending')),
    );
    assert.equal(
      ids(store.getPinned('group')),
      matching(m => m.pinned),
    );
    for (const member of members) {
      assert.equal(
        ids(store.getPending('group', member)),
        matching(m => m.out && !m.delivery?.[member]),
      );
      assert.equal(store.newestReceivedTs('group', member), newest.get(member) ?? 0);
    }
  }
});
