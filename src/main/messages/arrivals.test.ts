import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { shellParts } from '../../../test/kit/shell-parts.ts';
import { type Fields, message, openStore } from '../../../test/kit/store.ts';
import { createArrivals } from './arrivals.ts';

const chat = { isColleague: (id: string) => id === 'chi' };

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
  arrive({ peerId: 'chi', kind: 'reaction', reaction: { refId: 'x', emoji: '👍', on: true } });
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

test('small pictures and voice messages are fetched at once, but only so many in a day', t => {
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
  const file = (name: string, size: number, fstate = 'offered') =>
    ({ file: { fileId: 'f', name, size, mime: '', fstate, received: 0 } }) as Fields;
  arrived(message({ id: 'picture', kind: 'image', ...file('a.JPG', small) }));
  arrived(message({ id: 'large', kind: 'image', ...file('a.png', small + 1) }));
  arrived(message({ id: 'here', kind: 'image', ...file('a.png', 1, 'done') }));
  arrived(message({ id: 'voice', kind: 'voice', ...file('a.webm', small * 9) }));
  arrived(message({ id: 'endless', kind: 'voice', ...file('a.webm', small * 21) }));
  arrived(message({ id: 'file', kind: 'file', ...file('a.png', 1) }));
  for (const name of ['a.exe', 'a.png.lnk', 'a.webm.url', 'png', 'x.library-ms', 'desktop.ini', 'a.svg'])
    for (const kind of ['image', 'voice'] as const) arrived(message({ kind, ...file(name, 1) }));
  assert.deepEqual(fetched, ['picture', 'voice']);

  const send = (count: number, size: number, from?: string) => {
    fetched.length = 0;
    for (let i = 0; i < count; i++) arrived(message({ from, kind: 'voice', ...file('a.webm', size) }));
    return fetched.length;
  };
  assert.deepEqual([send(3, 1e8), send(2100, 0) < 2100, send(1, 0)], [1, true, 0]);
  assert.equal(send(30, 1e8, 'chi'), 20);
  parts.clock.now += 86_400_000;
  assert.equal(send(1, 0), 1);
});

test('what could not be fetched comes when its sender is there again, also after a restart', async t => {
  const parts = shellParts();
  const desk = openStore(t);
  const tried: string[] = [];
  let isThere = false;
  const files = {
    async acceptFile(id: string) {
      tried.push(id);
      if (!isThere) throw new Error('senderOffline');
      desk.store.updateFile(id, { fstate: 'done' });
    },
  };
  const start = () => createArrivals({ ...parts, chat, store: desk.store, files });
  const file = { fileId: 'f', name: 'a.png', size: 1, mime: '', fstate: 'offered', received: 0 };
  const [picture] = desk.add({ id: 'm1', kind: 'image', file, peerId: 'chi' } as Fields);
  const arrivals = start();
  arrivals.arrived(picture!);
  await setImmediate();
  arrivals.isBack('binh');
  arrivals.isBack('chi');
  desk.restart();
  isThere = true;
  for (let i = 0; i < 3; i++) start().isBack('chi');
  assert.deepEqual(tried, ['m1', 'm1', 'm1']);
});
