import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type BackEnd, openTwoBackEnds, peerNamed } from './kit/back-end.ts';
import { eventually } from './kit/eventually.ts';
import { withoutNetwork } from './kit/network.ts';

test('everything arrives in the end, once and in order', { skip: withoutNetwork }, async t => {
  const [an, binh] = await openTwoBackEnds(t);
  const { deviceId: binhId } = await peerNamed(an, 'Bình');
  const { deviceId: anId } = await peerNamed(binh, 'An');

  const written = new Map<BackEnd, string[]>([
    [an, []],
    [binh, []],
  ]);
  const write = (from: BackEnd, text: string) => {
    written.get(from)!.push(text);
    return from.talvero.send(from === an ? binhId : anId, text);
  };
  const received = async (by: BackEnd) => {
    const { items } = await by.talvero.getMessages(by === an ? binhId : anId);
    return items.filter(message => !message.out).map(message => message.text);
  };
  const arrived = (at: BackEnd, text: string) =>
    eventually(async () => assert.ok((await received(at)).includes(text), `${text} is still to come`));

  await write(an, 'một');
  await write(binh, 'hai');
  await Promise.all([arrived(binh, 'một'), arrived(an, 'hai')]);

  binh.computer.changeAddress('10.77.0.99');
  // Nobody acknowledges what belongs to a call, so it mustn't go into the old connection.
  const rings: string[] = [];
  const answers = new Set<boolean>();
  an.talvero.onCallSignal(({ callId }) => rings.push(callId));
  await eventually(async () => {
    answers.add(await binh.talvero.sendCallSignal(anId, { type: 'CALL_OFFER', callId: 'c1', sdp: '' }));
    assert.ok(rings.length);
  });
  assert.ok(!answers.has(false), 'nobody is told that An is out of reach');
  await write(an, 'ba');
  await write(binh, 'bốn');
  await Promise.all([arrived(binh, 'ba'), arrived(an, 'bốn')]);

  await binh.kill();
  await write(an, 'năm');
  await write(an, 'sáu');
  await binh.start();
  await arrived(binh, 'sáu');

  an.computer.pullCable();
  await write(binh, 'bảy');
  await peerNamed(binh, 'An', false);
  await write(binh, 'tám');
  an.computer.plugCable();
  await arrived(an, 'tám');

  assert.deepEqual(await received(binh), written.get(an));
  assert.deepEqual(await received(an), written.get(binh));
});

test('a colleague who went home later was last seen when this program ended', {
  skip: withoutNetwork,
}, async t => {
  const [an, binh] = await openTwoBackEnds(t);
  const metAt = Date.now();
  await an.quit();
  await binh.quit();
  await an.start();
  const { lastSeen } = await peerNamed(an, 'Bình', false);
  assert.ok(lastSeen >= metAt, `${metAt - lastSeen} ms before`);
});
