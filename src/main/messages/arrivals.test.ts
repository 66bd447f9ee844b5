import assert from 'node:assert/strict';
import { test } from 'node:test';
import { shellParts } from '../../../test/kit/shell-parts.ts';
import { type Fields, message, openStore } from '../../../test/kit/store.ts';
import { createArrivals } from './arrivals.ts';

const chat = { isKnown: (id: string) => id === 'chi' };

test('whatever arrives is counted until its chat was seen, also over a restart', t => {
  const desk = openStore(t);
  const parts = shellParts();
  const arrive = (given: Fields) => {
    const files = { acceptFile: async () => {} };
    createArrivals({ ...parts, chat, store: desk.store, files }).arrived(message(given));
  };
  const waiting = (peerId: string) => {
    const { unread, mention } = desk.store.getSummary().find(row => row.peerId === peerId) ?? {};
    return [unread, mention];
  };
  desk.add({}, { peerId: 'chi' });
  arrive({});
  arrive({ mentions: ['me'] });
  arrive({ peerId: 'chi' });
  arrive({ peerId: 'chi', kind: 'announce-read', announceRead: { refId: 'x' } });
  assert.deepEqual(parts.events.at(-1), ['onUnread', { peerId: 'chi', unread: 1 }]);
  desk.restart();
  assert.deepEqual(
    [waiting('binh'), waiting('chi')],
    [
      [2, true],
      [1, undefined],
    ],
  );
  const arrivals = createArrivals({
    ...parts,
    chat,
    store: desk.store,
    files: { acceptFile: async () => {} },
  });
  arrivals.seen('binh');
  arrivals.seen('binh');
  assert.deepEqual(parts.events.slice(3), [['onUnread', { peerId: 'binh', unread: 0 }]]);
  assert.deepEqual(waiting('binh'), [0, undefined]);
});

test('small pictures and voice messages are fetched at once, from strangers only so many', t => {
  const parts = shellParts();
  const fetched: string[] = [];
  const files = {
    async acceptFile(id: string) {
      fetched.push(id);
      throw new Error('the sender has just left');
    },
  };
  const { arrived } = createArrivals({ ...parts, chat, store: openStore(t).store, files });
  const small = 5 * 1024 * 1024;
  const file = (size: number, fstate = 'offered') =>
    ({ file: { fileId: 'f', name: 'a', size, mime: '', fstate, received: 0 } }) as Fields;
  arrived(message({ id: 'picture', kind: 'image', ...file(small) }));
  arrived(message({ id: 'large', kind: 'image', ...file(small + 1) }));
  arrived(message({ id: 'here', kind: 'image', ...file(1, 'done') }));
  arrived(message({ id: 'voice', kind: 'voice', ...file(small * 9) }));
  arrived(message({ id: 'file', kind: 'file', ...file(1) }));
  assert.deepEqual(fetched, ['picture', 'voice']);

  const send = (count: number, size: number, from?: string) => {
    fetched.length = 0;
    for (let i = 0; i < count; i++) arrived(message({ from, kind: 'voice', ...file(size) }));
    return fetched.length;
  };
  assert.deepEqual([send(1, 1e12), send(2100, 0) < 2100, send(1, 0)], [0, true, 0]);
  assert.equal(send(9, 1e12, 'chi'), 9);
  parts.clock.now += 86_400_000;
  assert.equal(send(1, 0), 1);
});
