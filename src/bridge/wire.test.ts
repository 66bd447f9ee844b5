import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createFrameReader, toFrames } from './wire.ts';

test('byte blocks come back in their places and as their kind', () => {
  const sent = {
    id: 1,
    args: [
      { pcm: new Float32Array([0.5, -1]) },
      Buffer.from('xin chào'),
      Buffer.concat([Buffer.alloc(3 * 2 ** 20), Buffer.from('end')]),
      new Uint8Array(0),
      null,
      'x',
      { __proto__: null, a: [] },
    ],
  };
  let received: any;
  const read = createFrameReader(message => {
    received = message;
  });
  for (const frame of toFrames(sent)) {
    assert.equal(received, undefined, 'delivered before its last block');
    // The network hands bytes over at any place of a larger buffer.
    read(typeof frame === 'string' ? frame : Buffer.concat([Buffer.alloc(3), frame]).subarray(3));
  }
  assert.deepEqual(received.args[0].pcm, new Float32Array([0.5, -1]));
  assert.equal(Buffer.from(received.args[1]).toString(), 'xin chào');
  assert.equal(Buffer.from(received.args[2]).toString('latin1', 3 * 2 ** 20), 'end');
  assert.deepEqual(received.args.slice(3), [new Uint8Array(0), null, 'x', { a: [] }]);
});

for (const [why, ...frames] of [
  ['no JSON', '{'],
  ['no message', '{"message":1}'],
  ['bytes that nothing announced', new Uint8Array(1)],
  [
    'text where bytes were announced',
    '{"message":{"a":null},"blocks":[["bytes","1","a"]]}',
    '{"message":{}}',
  ],
  ['bytes without a place', '{"message":{},"blocks":[["bytes","1","a"]]}', new Uint8Array(1)],
  ['bytes for a prototype', '{"message":{},"blocks":[["bytes","1","__proto__","x"]]}', new Uint8Array(1)],
  ['more bytes than announced', '{"message":{"a":null},"blocks":[["bytes","1","a"]]}', new Uint8Array(2)],
  ['half a sample', '{"message":{"a":null},"blocks":[["samples","3","a"]]}', new Uint8Array(3)],
] as const)
  test(`refuses ${why}`, () => {
    const read = createFrameReader(() => assert.ok(why.startsWith('text'), 'delivered'));
    assert.throws(() => frames.forEach(read));
  });
