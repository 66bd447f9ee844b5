import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openStore } from '../../../test/kit/store.ts';
import { namesApart } from '../lan/namesakes.ts';
import { createNames } from './names.ts';

test('notices tell two colleagues of one name apart, and a colleague from the user', t => {
  const { store } = openStore(t);
  for (const [deviceId, name] of Object.entries({ a: 'Lan', b: 'Lan', c: 'Minh', d: 'Hoa' })) {
    store.upsertPeer({ deviceId, name, ip: '', chatPort: 1, filePort: 1, online: true, lastSeen: 1 });
    store.setFingerprint(deviceId, `${deviceId}0123456789abcdef`);
  }
  const known = namesApart(store, () => ({ name: 'Minh' }));
  const { peerName, chatName } = createNames({ store, t: key => key, known });
  assert.deepEqual(['a', 'b', 'c', 'd'].map(chatName), ['Lan A012', 'Lan B012', 'Minh C012', 'Hoa']);
  assert.deepEqual([peerName('a', 'x'), peerName('e', 'Lan')], ['Lan A012', 'Lan']);

  store.deleteFingerprint('b');
  assert.equal(chatName('b'), 'Lan B012', 'an old computer doesn’t become the only plain “Lan”');
  store.upsertPeer({ ...store.getPeer('b')!, online: true });
  assert.equal(chatName('b'), 'Lan', 'anybody could announce it');
});
