import assert from 'node:assert/strict';
import { test } from 'node:test';
import '../../../../test/kit/page-texts.ts';
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import type { ChatRecord } from '../../state.ts';
import { CHAT_MENU, MEMBER_MENU, MESSAGE_MENU, shownEntries } from './rules.ts';

const { hasColleagues } = await import('../../people.ts');

const peer = { id: 'binh', kind: 'person', name: 'Bình' } as ChatRecord;
const assistant = { id: 'ai:chat:1', kind: 'assistant' } as ChatRecord;
const common = 'reply react pin remind';

for (const [what, message, entries, chat = peer] of [
  ['a received text', { kind: 'text', text: 'Chào' }, `${common} copy translate forward deleteForMe`],
  [
    'an own text',
    { kind: 'text', text: 'Chào', out: true },
    `${common} copy translate forward edit recall deleteForMe`,
  ],
  [
    'a text of an assistant chat',
    { kind: 'text', text: 'Chào' },
    'react pin remind copy translate deleteForMe',
    assistant,
  ],
  [
    'a text of a note',
    { kind: 'text', text: 'Chào', out: true },
    `${common} copy translate forward edit deleteForMe`,
    { id: 'note:1', kind: 'note' },
  ],
  ['a file on its way', { kind: 'file', file: { fstate: 'downloading' } }, `${common} forward deleteForMe`],
  [
    'a document that nobody has fetched',
    { kind: 'file', file: { name: 'a.docx', fstate: 'offered' } },
    `${common} forward keepInFolder deleteForMe`,
  ],
  [
    'a document that is here',
    { kind: 'file', file: { name: 'a.docx', path: '/a.docx', fstate: 'done' } },
    `${common} forward showInLibrary keepInFolder deleteForMe`,
  ],
  [
    'a complete picture',
    { kind: 'image', file: { fstate: 'done' } },
    `${common} readPicture forward deleteForMe`,
  ],
  [
    'a photo whose file lies here',
    { kind: 'image', file: { name: 'a.jpg', path: '/a.jpg', fstate: 'done' } },
    `${common} readPicture forward showInFolder keepInFolder deleteForMe`,
  ],
  [
    'a film',
    { kind: 'file', file: { name: 'a.mp4', path: '/a.mp4', fstate: 'done' } },
    `${common} forward showInFolder deleteForMe`,
  ],
  [
    'an own picture of an album',
    { kind: 'image', file: { fstate: 'done' }, out: true, albumId: 'a' },
    'reply pin remind forward recall deleteForMe',
  ],
  [
    'a complete voice message',
    { kind: 'voice', file: { fstate: 'done' } },
    `${common} transcribe deleteForMe`,
  ],
  ['an own pin', { kind: 'pin', out: true }, 'reply remind recall deleteForMe'],
  ['an own call', { kind: 'call-log', out: true }, 'reply remind deleteForMe'],
  [
    'an own announcement',
    { kind: 'announce', out: true },
    'remind copy deleteForMe',
    { id: 'announce', kind: 'announce' },
  ],
  [
    'an own text in a group that was left',
    { kind: 'text', text: 'Chào', out: true },
    'remind copy translate forward recall deleteForMe',
    { ...peer, kind: 'group', left: true },
  ],
] as [string, object, string, ChatRecord?][])
  test(`the menu of ${what}`, () => {
    const subject = {
      message: { out: false, ...message } as StoredMessage,
      chat,
      isTile: 'albumId' in message,
    };
    assert.equal(shownEntries(MESSAGE_MENU, subject).join(' '), entries);
  });

const group = { id: 'g', kind: 'group', createdBy: 'an', admins: ['binh'] } as ChatRecord;

test('the creator appoints administrators, later they do themselves, and nobody removes the creator', () => {
  const entries = (me: string, memberId: string, chat = group) =>
    shownEntries(MEMBER_MENU, { chat, me, memberId }).join(' ');
  assert.deepEqual(
    [
      entries('an', 'chi'),
      entries('an', 'binh'),
      entries('binh', 'chi'),
      entries('binh', 'an'),
      entries('chi', 'binh'),
    ],
    ['promote remove', 'demote remove', 'remove', '', ''],
  );
  const members = ['binh', 'chi'].map(deviceId => ({ deviceId, name: deviceId }));
  assert.equal(entries('binh', 'chi', { ...group, members }), 'promote remove');
  assert.equal(entries('chi', 'binh', { ...group, members }), '');
});

test('the menu of a chat offers what the user may do there', () => {
  const entries = (chat: ChatRecord, me = 'chi') => shownEntries(CHAT_MENU, { chat, me }).join(' ');
  assert.equal(entries(peer), 'summary poll event');
  assert.equal(entries(group), 'summary poll event leave');
  assert.equal(entries(group, 'binh'), 'summary poll event addMembers settings leave');
  assert.equal(entries({ ...group, left: true }, 'an'), 'summary');
  assert.ok(!hasColleagues(assistant));
});
