import assert from 'node:assert/strict';
import { test } from 'node:test';
import { BYTES_AT_ONCE, createFrameReader, toFrames } from './wire.ts';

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
  for (const frames of [toFrames(sent), toFrames(sent, BYTES_AT_ONCE)]) {
    let received: any;
    const read = createFrameReader(message => {
      received = message;
    });
    for (const frame of frames) {
      assert.equal(received, undefined, 'delivered before its last block');
      // The network hands bytes over at any place of a larger buffer.
      read(typeof frame === 'string' ? frame : Buffer.concat([Buffer.alloc(3), frame]).subarray(3));
    }
    const [{ pcm }, text, long, empty, ...rest] = received.args;
    assert.deepEqual(pcm, new Float32Array([0.5, -1]));
    assert.equal(Buffer.from(text).toString(), 'xin chào');
    assert.equal(Buffer.from(long).toString('latin1', 3 * 2 ** 20), 'end');
    assert.equal(empty.length, 0);
    assert.deepEqual(rest, [null, 'x', { a: [] }]);
  }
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
