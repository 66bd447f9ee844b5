import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { StoredMessage } from '../../shared/messages/kinds.ts';
import type { ChatRecord } from '../state.ts';
import { messageById, messagesAbout } from './log.ts';

const text = (id: string) => ({ id, kind: 'text' }) as StoredMessage;
const reaction = (id: string) =>
  ({ id, kind: 'reaction', reaction: { refId: 'a', emoji: '👍', on: true } }) as StoredMessage;

test('finds what the list holds, wherever it was changed', () => {
  const messages = [text('a'), text('b'), reaction('1')];
  const chat = { messages } as ChatRecord;
  const found = () => messagesAbout(chat, 'a').map(message => message.id);
  assert.deepEqual(found(), ['1']);
  messages.push(reaction('2'));
  messages.unshift(reaction('0'));
  assert.deepEqual(found(), ['0', '1', '2']);
  messages.splice(2, 1); // one goes, and another comes before anybody looks
  messages.push(text('c'));
  assert.deepEqual([messageById(chat, 'b'), messageById(chat, 'c')?.id], [undefined, 'c']);
  messages.splice(0, messages.length);
  assert.deepEqual([messageById(chat, 'c'), found()], [undefined, []]);
  assert.equal(messageById({ messages: null } as ChatRecord, 'a'), undefined);
});
