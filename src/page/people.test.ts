import assert from 'node:assert/strict';
import { test } from 'node:test';
import '../../test/kit/page-texts.ts';
import type { ChatRecord } from './state.ts';

const {
  avatar,
  bdayAge,
  colorOf,
  formatBdayDisplay,
  initials,
  nameWithCake,
  nameWithCode,
  onlineMembersCount,
} = await import('./people.ts');
const { state } = await import('./state.ts');

test('colours and initials are those that colleagues see', () => {
  assert.deepEqual(['abc', '', 3, '3'].map(colorOf), [96_354 % 7, 0, 2, 2]);
  assert.deepEqual(['  Trần  Quốc Đạt ', 'thảo', 'สมชาย วงศ์สกุล', '🦊 cáo', 'An (IT)', ' '].map(initials), [
    'TĐ',
    'T',
    'สว',
    '🦊C',
    'AI',
    '',
  ]);
});

test('a picture is only ever image data, and a name only text', () => {
  const look = (picture: string) => avatar({ name: '<b> "x"', color: 0, avatar: picture }).text;
  assert.match(look('data:image/png;base64,"x'), /<img src="data:image\/png;base64,&quot;x" alt="">/);
  assert.match(look('http://192.168.1.9/seen.png'), />&lt;&quot;</);
  assert.equal(nameWithCake({ name: '<i>' }).text, '&lt;i&gt;');
});

test('ages count whether the birthday has passed', t => {
  t.mock.timers.enable({ apis: ['Date'], now: new Date(2025, 2, 4) });
  assert.deepEqual([bdayAge('05-03-2000'), bdayAge('4-3-2000'), bdayAge('05-03')], [24, 25, null]);
  assert.deepEqual(['5-3', '05-03-2000', '05-03-98'].map(formatBdayDisplay), [
    '05/03',
    '05/03/2000 (24 y/o)',
    '05-03-98',
  ]);
  assert.match(nameWithCake({ name: 'An', bday: '04-03' }).text, /An 🎂/);
});

test('a group counts the others who are there', t => {
  t.after(() => Object.assign(state, { me: null, chats: [] }));
  state.me = { deviceId: 'an' } as never;
  state.chats = ['an', 'binh'].map(id => ({ id, online: true }) as ChatRecord);
  const members = ['an', 'binh', 'chi'].map(deviceId => ({ deviceId, name: deviceId }));
  assert.equal(onlineMembersCount({ members } as ChatRecord), 1);
});

test('groups of one name are told apart by who is in them', t => {
  t.after(() => Object.assign(state, { me: null, chats: [] }));
  state.me = { deviceId: 'an', name: 'An' } as never;
  const group = (name: string, ...members: string[]) =>
    ({
      id: `${members}`,
      kind: 'group',
      name,
      members: members.map(id => ({ deviceId: id, name: id })),
    }) as ChatRecord;
  state.chats = [
    group('Hoà Phát', 'an', 'binh', 'chi'),
    group('hoà phát ', 'an', 'binh', 'dung'),
    group('Kho', 'an', 'binh'),
    { id: 'hp', kind: 'person', name: 'Hoà Phát' } as ChatRecord,
  ];
  assert.deepEqual(
    state.chats.map(chat => nameWithCode(chat)),
    ['Hoà Phát · chi, binh', 'hoà phát  · dung, binh', 'Kho', 'Hoà Phát'],
  );
});
