import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createChannel, type ToBackEnd } from './channel.ts';
import { bridgeObject } from './object.ts';

/** A page's bridge object whose back end is the test. */
function openPage() {
  const asked: ToBackEnd[] = [];
  let listens = 0;
  const channel = createChannel(message => asked.push(message));
  const { call, listen } = channel;
  const talvero = bridgeObject({
    call,
    listen,
    listening: () => void listens++,
    localeData: () => ({ locale: 'vi', dicts: {} }),
    pathForFile: () => '',
  });
  return { talvero, channel, asked, listens: () => listens };
}

test('calls are answered in any order, and refused with the handler’s own words', async () => {
  const { talvero, channel, asked } = openPage();
  const [me, peers, summary] = [talvero.getMe(), talvero.getPeers(), talvero.getSummary()];
  assert.deepEqual(
    asked.map(({ name }) => name),
    ['getMe', 'getPeers', 'getSummary'],
  );
  channel.receive({ id: asked[1]!.id, result: [] });
  channel.receive({ id: asked[0]!.id, error: 'không được' });
  assert.deepEqual(await peers, []);
  await assert.rejects(me, { message: 'Error: không được' });
  channel.lost();
  await assert.rejects(summary, /gone/);
});

test('every registration hears every event, until it ends', async () => {
  const { talvero, channel, listens } = openPage();
  const heard: unknown[] = [];
  const listener = (payload: unknown) => heard.push(payload);
  assert.equal(talvero.onOpenChat(listener), undefined);
  talvero.onOpenChat(listener);
  assert.equal(listens(), 0);
  channel.receive({ stream: 'onOpenChat', payload: 'an' });
  assert.deepEqual(heard, ['an', 'an']);

  const end = channel.listen('fm.onChanged', listener);
  channel.listen('fm.onChanged', listener);
  end();
  end();
  channel.receive({ stream: 'fm.onChanged', payload: 'x' });
  assert.deepEqual(heard, ['an', 'an', 'x']);
  await new Promise(resolve => setTimeout(resolve));
  assert.equal(listens(), 1);
});
