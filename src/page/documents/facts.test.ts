import assert from 'node:assert/strict';
import { test } from 'node:test';
import '../../../test/kit/page-texts.ts';
import type { FmFile } from '../../shared/bridge/library.ts';
import { DAY_MS } from '../../shared/units.ts';
import type { ChatRecord } from '../state.ts';

const { ageOf, dateText, originText } = await import('./facts.ts');
const { state } = await import('../state.ts');

test('a document tells to which of two colleagues of one name it went', () => {
  const mai = { name: 'Mai', kind: 'person' } as ChatRecord;
  const sentTo = (chatId: string) =>
    originText({ source: { direction: 'out', chatId, chatName: 'Mai' } } as FmFile);
  state.chats = [{ ...mai, id: 'a', code: 'E6AD-11' }];
  assert.equal(sentTo('a'), 'Sent to Mai');
  state.chats.push({ ...mai, id: 'b', code: 'F38D-22' });
  assert.deepEqual(['a', 'b'].map(sentTo), ['Sent to Mai E6AD', 'Sent to Mai F38D']);
  state.chats = [];
});

test('a document whose message was taken back still tells which way it went', () => {
  const source = { peerName: 'Vân', chatId: 'a', chatName: 'Lan', isRecalled: true };
  const told = ['out', 'in'].map(direction => originText({ source: { ...source, direction } } as FmFile));
  assert.deepEqual(told, ['Recalled · Sent to Lan', 'Recalled · From Vân']);
});

test('a received document that was corrected tells who has got it back, too', () => {
  const [lan, tom] = ['Lan', 'Tom'].map(name => ({ chatId: name, chatName: name, msgId: name }));
  const source = { ...lan, direction: 'in', others: [lan, tom] };
  assert.equal(originText({ source } as FmFile), 'From Lan · Sent to Lan, Tom');
  assert.equal(
    originText({ source } as FmFile, 'Changed since'),
    'From Lan · Changed since · Sent to Lan, Tom',
  );
});

test('a document of another year, also of one to come, has its date', () => {
  for (const [days, age] of [
    [3, '3 days ago'],
    [-0.5, 'just now'], // the clock of a server
    [400, undefined],
    [-400, undefined],
  ] as const) {
    const ts = Date.now() - days * DAY_MS;
    assert.equal(ageOf(ts), age ?? new Date(ts).toLocaleDateString('en-GB'));
  }
});

test('nobody takes the last change of what was sent for the day on which it went', () => {
  const daysAgo = (days: number) => Date.now() - (days + 0.5) * DAY_MS;
  const told = (direction: 'in' | 'out', sent: number) =>
    dateText({ mtimeMs: daysAgo(9), source: { direction, ts: daysAgo(sent) } } as FmFile);
  assert.deepEqual(
    [told('out', 2), told('out', 9), told('in', 2)],
    ['Modified 9 days ago', '9 days ago', '9 days ago'],
  );
  const source = { direction: 'out', ts: daysAgo(0) };
  const atMidnight = { mtimeMs: new Date(2024, 2, 5).getTime() - 1, source } as FmFile;
  assert.equal(dateText(atMidnight), 'Modified 05/03/2024', 'as its original');
});
