import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openStore } from '../../../../test/kit/store.ts';
import { createNewcomers } from './newcomers.ts';

test('after a start, few are remembered who were never more than an announcement', t => {
  const { store, add } = openStore(t);
  const peer = { name: 'x', ip: '10.0.0.9', chatPort: 1, online: false };
  for (let i = 0; i < 300; i++) store.upsertPeer({ ...peer, deviceId: `x${i}`, lastSeen: i });
  for (const deviceId of ['binh', 'chi']) store.upsertPeer({ ...peer, deviceId, lastSeen: 0 });
  store.setFingerprint('binh', 'answered once');
  add({ peerId: 'chi', out: true, text: 'Bạn có đó không?' });
  createNewcomers({ store, forget: id => store.deletePeer(id) });
  const left = store.getPeers().map(({ deviceId }) => deviceId);
  assert.deepEqual(left.slice(0, 2), ['x200', 'x201']);
  assert.deepEqual(left.slice(-2), ['binh', 'chi']);
  assert.equal(left.length, 102);
});
