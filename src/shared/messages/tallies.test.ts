import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AnyPayload, MessageKind, StoredMessage } from './kinds.ts';
import { announceSeenSet, eventStateOf, pollStateOf, reactionsOf } from './tallies.ts';

/** One message by an author at a time; "me" writes from this device. */
const by = (author: string, ts: number, kind: MessageKind, payload: AnyPayload & { deleted?: true }) =>
  ({ ts, kind, out: author === 'me', from: author, peerId: 'g', ...payload }) as StoredMessage;
const vote = (author: string, ts: number, ...choice: unknown[]) =>
  by(author, ts, 'poll-vote', { pollVote: { pollId: 'p', choice } });
const react = (author: string, ts: number, emoji: string, on = true) =>
  by(author, ts, 'reaction', { reaction: { refId: 'm', emoji, on } });

test('a poll counts people and each of their options once', () => {
  const log = [vote('an', 2, 1), vote('an', 1, 0), vote('binh', 1, 0, 0, 'x', -1), vote('me', 3, 1, 2)];
  const { counts, total, myChoice } = pollStateOf([...log, { ...vote('me', 9, 0), deleted: true }], 'p');
  assert.deepEqual(
    [[...counts], total, myChoice],
    [
      [
        [1, 2],
        [0, 1],
        [2, 1],
      ],
      3,
      [1, 2],
    ],
  );
  assert.equal(pollStateOf(log, 'other').total, 0);
});

test('a reaction replaces the one before, and may be taken back', () => {
  const log = [
    react('an', 1, '__proto__'),
    react('binh', 1, '👍'),
    react('me', 1, '👍'),
    react('binh', 1, '❤️'),
  ];
  const { counts, mine } = reactionsOf(log, 'm');
  assert.deepEqual(
    [[...counts], mine],
    [
      [
        ['__proto__', 1],
        ['❤️', 1],
        ['👍', 1],
      ],
      '👍',
    ],
  );
  assert.equal(reactionsOf([...log, react('me', 2, '👍', false)], 'm').mine, null);
});

test('answers to an event and receipts of an announcement', () => {
  const answer = (author: string, status: 'going' | 'no') =>
    by(author, 1, 'event-rsvp', { eventRsvp: { eventId: 'e', status } });
  const { counts, myStatus } = eventStateOf(
    [answer('an', 'going'), answer('an', 'no'), answer('me', 'going')],
    'e',
  );
  assert.deepEqual([counts, myStatus], [{ going: 1, maybe: 0, no: 1 }, 'going']);
  // Binh has left the group since.
  const comers = [answer('an', 'going'), answer('binh', 'going'), answer('me', 'going')];
  assert.equal(eventStateOf(comers, 'e', [{ deviceId: 'an' }]).counts.going, 2);
  const read = (author: string, refId: string) => by(author, 1, 'announce-read', { announceRead: { refId } });
  const readers = announceSeenSet(
    [read('an', 'a'), read('an', 'a'), read('me', 'a'), read('binh', 'b')],
    'a',
  );
  assert.deepEqual([...readers], ['an']);
});
