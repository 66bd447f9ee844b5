import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openOffice, until } from '../../../../test/kit/peers.ts';

test('a post reaches everyone ever seen, and who comes later too', async t => {
  const { an, binh, chi } = await openOffice(t, 'an', 'binh', 'chi');
  await chi.stop();
  const post = an.chat.sendAnnounce('Nghỉ lễ thứ Hai');
  const received = await binh.nextMessage();
  assert.deepEqual(
    [received.id, received.peerId, received.from, received.text],
    [post.id, 'announce', an.id, 'Nghỉ lễ thứ Hai'],
  );
  await until(() => post.state === 'delivered');
  assert.deepEqual({ ...post.delivery }, { [binh.id]: true, [chi.id]: false });
  await chi.start();
  assert.equal((await chi.nextMessage()).id, post.id);
  await until(() => post.delivery?.[chi.id]);
  assert.equal(post.state, 'delivered', 'never read');

  binh.chat.sendAnnounceRead(post.id, an.id);
  const receipt = await an.nextMessage();
  assert.deepEqual([receipt.kind, receipt.peerId, receipt.from], ['announce-read', 'announce', binh.id]);
});
