/*
 * Puts six made-up documents into the library and checks which chats and senders are derived from
 * them, with their labels, counts and order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import '../../../../test/kit/page-texts.ts';
import type { FmFile, FmSource } from '../../../shared/bridge/library.ts';

const { library, holdFiles } = await import('../library.ts');
const { sourceChoices } = await import('./sources.ts');

test('a colleague is there once for their chat and once for all they sent, if that is more', () => {
  const file = (id: number, source: Partial<FmSource>) =>
    ({ id: `${id}`, path: `/${id}`, name: `${id}`, source: { chatName: 'Office', ...source } }) as FmFile;
  const [hong, mai] = [
    { peerId: 'h', peerName: 'Hồng' },
    { peerId: 'm', peerName: 'Mai' },
  ];
  // "h" has three documents in their chat and sent two, one of them to the group, so both entries
  // appear. All that "d" sent is in their own chat, which leaves one entry; "m" sent only to the
  // group and has no chat.
  const files = [
    file(1, { chatId: 'h', chatName: 'Hồng', peerId: '', direction: 'out' }),
    file(2, { chatId: 'h', chatName: 'Hồng', peerId: '', direction: 'out' }),
    file(3, { chatId: 'h', chatName: 'Hồng', ...hong, direction: 'in' }),
    file(4, { chatId: 'g', ...hong, direction: 'in' }),
    file(5, { chatId: 'g', ...mai, direction: 'in' }),
    file(6, { chatId: 'd', chatName: 'Đạt', peerId: 'd', peerName: 'Đạt', direction: 'in' }),
  ];
  holdFiles(new Map(files.map(one => [one.id, one])));
  assert.equal(library.files.size, files.length);
  assert.deepEqual(
    sourceChoices().map(({ label, isGroup, count }) => [label, count, isGroup]),
    [
      ['Chat with Hồng', 3, false],
      ['From Hồng', 2, false],
      ['Office', 2, true],
      ['Đạt', 1, false],
      ['Mai', 1, false],
    ],
  );
});
