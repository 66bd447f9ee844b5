import assert from 'node:assert/strict';
import { test } from 'node:test';
import { message, openStore } from '../../../test/kit/store.ts';
import { Store } from './store.ts';

test('what an older version noted elsewhere is still to be told, and who left of their own accord has', t => {
  const group = { name: 'Kế toán', createdBy: 'an', createdTs: 1, members: [] };
  const groups = {
    left: { ...group, groupId: 'left', left: true, untold: ['chi'] },
    heard: { ...group, groupId: 'heard', left: true, untold: [] },
    putOut: { ...group, groupId: 'putOut', left: true },
    own: { ...group, groupId: 'own', unaware: ['chi'] },
    // That version let the user in again, who had left it in this one.
    back: { ...group, groupId: 'back', joinedTs: 1, hasQuit: true },
  };
  const own = { out: true, state: 'read' } as const;
  const [text, receipt] = [
    message({ ...own, id: 'm1', text: 'Chào', edited: true }),
    message({ ...own, id: 'm2', peerId: 'announce', kind: 'announce-read', announceRead: { refId: 'a' } }),
  ];
  const desk = openStore(t, {
    'data.json': {
      messages: { binh: [text], announce: [receipt] },
      groups,
      untold: { m1: ['chi'], m2: ['chi'] },
    },
  });
  desk.store.upsertGroup({ ...desk.store.getGroup('left')!, name: 'Thuế' });
  const afterCrash = new Store(desk.folder);
  t.after(() => afterCrash.flush());
  for (const store of [desk.store, afterCrash, desk.restart()]) {
    assert.deepEqual(store.getUntold('chi'), [
      { topic: 'changed', id: 'm1' },
      { topic: 'read', id: 'm2' },
      { topic: 'left', id: 'left' },
      { topic: 'putOut', id: 'own' },
    ]);
    const quit = store.getGroups().flatMap(({ groupId, hasQuit }) => (hasQuit ? groupId : []));
    assert.deepEqual(quit, ['left', 'heard']);
    assert.deepEqual(store.getGroup('own'), { ...group, groupId: 'own', isVouched: true, joinedTs: 1 });
  }
});

test('a pin from an older version no longer quotes what was recalled', t => {
  const pin = (refId: string) =>
    message({ id: `pin of ${refId}`, kind: 'pin', pin: { refId, on: true, refText: 'Mật khẩu' } });
  const log = [message({ id: 'gone', deleted: true }), message({ id: 'here' }), pin('gone'), pin('here')];
  const { store } = openStore(t, { 'data.json': { messages: { binh: log } } });
  assert.deepEqual(
    store.getOfKind('binh', 'pin').map(({ pin: { refText } }) => refText),
    ['', 'Mật khẩu'],
  );
});

test('a document that was recalled in an older version still belongs to its chat', t => {
  const recalled = message({ id: 'gone', kind: 'file', deleted: true, ...{ leftAt: '/d/Giá.xlsx' } });
  const desk = openStore(t, { 'data.json': { messages: { binh: [recalled] } } });
  const left = () => desk.store.leftFiles.all().map(({ id, peerId, path }) => [id, peerId, path]);
  assert.deepEqual(left(), [['gone', 'binh', '/d/Giá.xlsx']]);
  desk.store.leftFiles.forget('/d/Giá.xlsx');
  desk.restart();
  assert.deepEqual(left(), []);
});

test('a colleague whose name an older version kept as it was typed is called as it is seen', t => {
  const [seen, typed] = ['Nguyễn Văn Minh', 'Nguyễn  Văn Minh'.normalize('NFD')];
  const peers = { minh: { deviceId: 'minh', name: typed, lastSeen: 5 }, lan: { deviceId: 'lan' } };
  const { store } = openStore(t, { 'data.json': { peers } });
  assert.deepEqual(store.getPeers(), [{ ...peers.minh, name: seen }, peers.lan]);
});
