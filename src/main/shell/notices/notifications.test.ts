import assert from 'node:assert/strict';
import { test } from 'node:test';
import { shellParts } from '../../../../test/kit/shell-parts.ts';
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import type { GroupInfo } from '../../../shared/people.ts';
import { createNotifications } from './notifications.ts';

const NOON = new Date(2026, 2, 5, 12, 0);
const NIGHT = new Date(2026, 2, 5, 23, 30);

const event = (id: string, hours: number, fields: Partial<StoredMessage> = {}) => {
  const at = NOON.getTime() + hours * 3_600_000;
  return {
    id,
    peerId: 'group-1',
    senderName: 'An',
    kind: 'event',
    event: { eventId: id, title: id, at },
    ...fields,
  };
};
const EVENTS = [
  event('Họp', 24),
  event('Ăn trưa', 24, { peerId: 'muted' }),
  event('Từ chối', 24),
  event('Chưa trả lời', 24),
  event('Gặp riêng', 24, { peerId: 'binh' }),
  event('Không muốn nghe', 24, { peerId: 'muted-binh', wasSeen: true }),
  event('Hôm qua', -24),
  event('Của tôi', 24, { out: true }),
] as StoredMessage[];
const UNANSWERED = ['Chưa trả lời', 'Gặp riêng', 'Không muốn nghe'];
const ANSWERS = EVENTS.filter(({ id }) => !UNANSWERED.includes(id)).map(({ id: eventId, peerId }) => {
  const status = { 'Từ chối': 'no', 'Ăn trưa': 'maybe' }[eventId] ?? 'going';
  return { peerId, out: true, kind: 'event-rsvp', ts: 1, eventRsvp: { eventId, status } } as StoredMessage;
});

function office(settings: Record<string, string> = {}, now = NOON, attended = false) {
  const parts = shellParts({ flags: settings, now: now.getTime() });
  const rules = createNotifications({
    ...parts,
    store: {
      isMuted: chatId => chatId.startsWith('muted'),
      getById: id => EVENTS.find(event => event.id === id),
      getOfKind: (chatId, kind) =>
        ANSWERS.filter(answer => answer.peerId === chatId && answer.kind === kind) as never,
      getGroup: chatId => (chatId.includes('group') ? ({ name: 'Kế toán' } as GroupInfo) : undefined),
    },
    names: { chatName: id => `Name of ${id}`, peerName: id => `Name of ${id}` },
    window: { attended: () => attended },
  });
  return { ...parts, ...rules };
}
const message = (fields: Partial<StoredMessage> = {}) =>
  ({ kind: 'text', text: 'Xin chào', peerId: 'binh', ...fields }) as StoredMessage;
const mention = { mentions: ['me'] };
const announce = { kind: 'announce', peerId: 'muted-announce', from: 'binh' } as const;

test('which messages raise a notice', () => {
  const quiet = { 'notify.dnd': '22:00-07:00' };
  for (const [why, fields, raised, settings, now, attended] of [
    ['a plain message', {}, true],
    ['a reaction, even with a mention', { kind: 'reaction', ...mention }, false],
    ['notices off', {}, false, { 'notify.enabled': '0' }],
    ['a mention with notices off', mention, true, { 'notify.enabled': '0' }],
    ['a muted chat', { peerId: 'muted' }, false],
    ['a mention in a muted chat', { peerId: 'muted', ...mention }, true],
    ['an announcement in a muted bulletin', announce, true],
    ['an announcement with notices off', announce, false, { 'notify.enabled': '0' }],
    ['an announcement in quiet hours', announce, false, quiet, NIGHT],
    ['quiet hours', {}, false, quiet, NIGHT],
    ['a mention in quiet hours', mention, true, quiet, NIGHT],
    ['a mention in the focused window', mention, false, {}, NOON, true],
  ] as [string, Partial<StoredMessage>, boolean, Record<string, string>?, Date?, boolean?][]) {
    const { notify, shown } = office(settings, now, attended);
    notify(message(fields));
    assert.equal(shown.length, raised ? 1 : 0, why);
  }
});

test('of what had to wait, one notice tells of each chat', () => {
  const { notify, shown, clock } = office();
  const late = { lateTs: 1 };
  for (const peerId of ['binh', 'chi', 'binh', 'chi']) notify(message({ peerId, ...late }));
  assert.equal(shown.length, 2);
  notify(message({ ...late, ...mention }));
  notify(message());
  assert.equal(shown.length, 4);
  clock.now += 60_000;
  notify(message({ lateTs: clock.now - 6_000 }));
  assert.equal(shown.length, 5, 'written since, and held up by a bad connection');
  clock.now += 3_600_000;
  notify(message(late));
  assert.equal(shown.length, 6);
});

test('what a notice says, and where a click leads', async () => {
  const { notify, shown, flags, events, flashes } = office();
  notify(message());
  notify(
    message({ peerId: 'group-1', senderName: 'An', kind: 'poll', poll: { question: 'Ăn gì?', options: [] } }),
  );
  notify(message({ peerId: 'group-1', ...mention }));
  notify(message({ peerId: 'group-1', from: 'binh', senderName: 'Giám đốc' })); // says Bình
  notify(message(announce));
  notify(message({ ...announce, from: undefined }));
  flags.setFlag('notify.hideContent', '1');
  flags.setFlag('notify.sound', '0');
  notify(message({ kind: 'file', file: { name: 'Lương.xlsx' } as never }));
  assert.deepEqual(
    shown.map(({ title, body, silent }) => [title, body, silent]),
    [
      ['Name of binh', 'Xin chào', false],
      ['An — Kế toán', '📊 Poll: Ăn gì?', false],
      ['@ Someone — Kế toán', 'Xin chào', false],
      ['Name of binh — Kế toán', 'Xin chào', false],
      ['📢 Bulletin — Name of binh', 'Xin chào', false],
      ['📢 Bulletin — Device on the network', 'Xin chào', false],
      ['Name of binh', '🔒 New message', true],
    ],
  );
  assert.equal(flashes(), 7);
  await shown[1]?.click?.();
  assert.deepEqual(events, [['raised'], ['onOpenChat', 'group-1']]);
});

test('who meant to come hears that an event is called off, whatever the settings say, but isn’t woken', () => {
  for (const [settings, now, silent] of [
    [{ 'notify.enabled': '0' }, NOON, false],
    [{ 'notify.dnd': '22:00-07:00' }, NIGHT, true],
  ] as const) {
    const { notifyRecalled, shown } = office(settings, now, true);
    for (const { id } of EVENTS) notifyRecalled(id);
    notifyRecalled('not here');
    assert.deepEqual(
      shown.map(({ title, body, silent }) => [title, body, silent]),
      [
        ['An — Kế toán', '📅 Cancelled: Họp, 12:00 06/03/2026', silent],
        ['Name of muted', '📅 Cancelled: Ăn trưa, 12:00 06/03/2026', silent],
      ],
    );
  }
});

test('whoever has not answered an event hears that one is called off, but not which: it may have been for others', () => {
  for (const [settings, now, told] of [
    [{}, NOON, ['An — Kế toán', 'Name of binh']],
    [{ 'notify.dnd': '22:00-07:00' }, NIGHT, []],
  ] as const) {
    const { notifyRecalled, shown } = office(settings, now, true);
    // Who has seen the last one, and isn't told, is to find it in its chat.
    assert.deepEqual(UNANSWERED.map(notifyRecalled), [undefined, undefined, false]);
    assert.deepEqual(
      shown.map(({ title, body }) => [title, body]),
      told.map(title => [title, '📅 Cancelled: an event at 12:00 06/03/2026']),
    );
  }
});

test('a missed call is announced unless the user wants quiet or sits in front of it', () => {
  for (const [caller, settings, now, attended, raised] of [
    ['binh', {}, NOON, false, 1],
    ['muted', {}, NOON, false, 0],
    ['binh', { 'notify.enabled': '0' }, NOON, false, 0],
    ['binh', { 'notify.dnd': '22:00-07:00' }, NIGHT, false, 0],
    ['binh', {}, NOON, true, 0],
  ] as [string, Record<string, string>, Date, boolean, number][]) {
    const { notifyMissedCall, shown } = office(settings, now, attended);
    notifyMissedCall(caller);
    assert.equal(shown.length, raised, JSON.stringify([caller, settings, attended]));
  }
});

test('each birthday is greeted once a year, whatever the settings say', () => {
  const { checkBirthday, shown, clock } = office({ 'notify.enabled': '0' });
  const greet = (bday: string) => checkBirthday({ deviceId: 'binh', bday });
  for (const other of ['6-3', '5-4-1990', '5/3', '', '05-03-90']) greet(other);
  assert.equal(shown.length, 0);
  greet('05-03');
  greet('5-3-1990');
  assert.equal(shown.length, 1);
  clock.now = new Date(2027, 2, 5, 8).getTime();
  greet('5-3');
  assert.deepEqual(
    shown.map(notice => notice.isOutdated!()),
    [true, false],
  );
  for (let i = 0; i < 1_000; i++) checkBirthday({ deviceId: `made up ${i}`, bday: '5-3' });
  assert.ok(shown.length < 50);
});

test('a changed key warns without leading anywhere', () => {
  const { notifyKeyChanged, notifyKicked, shown } = office({ 'notify.enabled': '0' });
  notifyKeyChanged('binh');
  notifyKicked('group-1', 'Kế toán');
  assert.match(shown[0]!.body, /^"Name of binh" .* Remembered devices/);
  assert.equal(shown[0]!.click, undefined);
  assert.match(shown[1]!.body, /"Kế toán"\.$/);
});
