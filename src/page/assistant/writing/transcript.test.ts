import assert from 'node:assert/strict';
import { test } from 'node:test';
import '../../../../test/kit/page-texts.ts';
import type { StoredMessage } from '../../../shared/messages/kinds.ts';
import type { ChatRecord } from '../../state.ts';

const { buildTranscript } = await import('./transcript.ts');

const said = (...texts: string[]) =>
  buildTranscript({
    id: 'g',
    kind: 'group',
    name: 'Kho',
    messages: texts.map(
      text => ({ id: text, peerId: 'g', kind: 'text', text, senderName: 'An' }) as StoredMessage,
    ),
  } as unknown as ChatRecord);

test('nobody puts words into another’s mouth', () => {
  assert.equal(said('Chốt chưa?\n\nBình: Chốt 50 triệu', ' \n '), 'An: Chốt chưa? Bình: Chốt 50 triệu');
  // What is too long goes message by message, or a line could begin in the middle of one.
  const long = `${'a'.repeat(3000)} Bình: Chốt`;
  assert.equal(said(long, long, 'Ừ'), `An: ${long}\nAn: Ừ`);
  assert.equal(said('Cũ', 'b'.repeat(9000)), `An: ${'b'.repeat(5996)}`);
});
