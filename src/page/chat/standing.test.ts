import assert from 'node:assert/strict';
import { test } from 'node:test';
import '../../../test/kit/page-texts.ts';
import type { ChatRecord } from '../state.ts';

const { showHeaderError, statusNow, statusOf } = await import('./standing.ts');
const { groupToChat, takeChat } = await import('./records.ts');
const { state } = await import('../state.ts');

const NOW = 1e12;
const people = ['me', 'an', 'binh'].map(deviceId => ({ deviceId, name: deviceId }));

for (const [status, chat] of [
  ['online · 10.0.0.7', { online: true, ip: '10.0.0.7' }],
  ['last seen 5 min ago · 10.0.0.7', { lastSeen: NOW - 300_000, ip: '10.0.0.7' }],
  ['last seen just now', { lastSeen: NOW - 5000 }],
  ['offline', {}],
  ['offline · someone of this name is online on another computer', { kind: 'person', name: 'AN' }],
  ['typing...', { online: true, typingUntil: NOW + 1 }],
  ['An typing...', { kind: 'group', typingUntil: NOW + 1, typingName: 'An' }],
  ['online', { online: true, typingUntil: NOW }],
  ['3 members, 1 active', { kind: 'group', members: people }],
  ['1 member', { kind: 'group', members: people.slice(0, 1) }],
  ['you left the group', { kind: 'group', left: true, members: people }],
  ['you were removed from the group', { kind: 'group', left: true, kicked: true }],
  ['your notes', { kind: 'note' }],
] as [string, Partial<ChatRecord>][])
  test(`the status line says "${status}"`, t => {
    t.mock.timers.enable({ apis: ['Date'], now: NOW });
    state.chats = [{ id: 'an', kind: 'person', name: 'An', online: true } as ChatRecord];
    assert.equal(statusOf(chat as ChatRecord).text, status);
  });

test('a changed key is told before everything else', () => {
  const { text, look } = statusOf({ keyChanged: true, online: true, typingUntil: Infinity } as ChatRecord);
  assert.match(text, /another device code/i);
  assert.equal(look, 'warning');
});

test('what went wrong in a chat is said under its own name', t => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const [an, binh] = ['an', 'binh'].map(id => ({ id }) as ChatRecord);
  showHeaderError('File not found', 'an');
  assert.deepEqual(
    [an, binh].map(chat => statusNow(chat!).text),
    ['File not found', 'offline'],
  );
  t.mock.timers.tick(4000);
  assert.equal(statusNow(an!).text, 'offline');
});

test('a group says whether its user has left it or was removed, whenever that was, and is in it again', () => {
  state.chats = [];
  const group = { groupId: 'g', name: 'Nhóm', createdBy: 'an', createdTs: 0, members: people };
  for (const [now, status] of [
    [{ left: true }, /^you were removed from the group$/],
    [{}, /^3 members/],
    [{ left: true, hasQuit: true }, /^you left the group$/],
  ] as const)
    assert.match(statusOf(takeChat(groupToChat({ ...group, ...now }))).text, status);
});
