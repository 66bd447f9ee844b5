/*
 * Checks voiceLength against a short real recording and altered copies of it. Added blocks must
 * lengthen the result whatever time they claim, and a cut file must give less. Kinds of file or
 * packing that the function does not accept must give 0.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { voiceLength } from './voice-length.ts';

/** Half a second of silence, as Chromium records it. */
const RECORDED = Buffer.from(
  `GkXfo59ChoEBQveBAULygQRC84EIQoKEd2VibUKHgQRChYECGFOAZwEAAAAAAAFoEU2bdLlNu4tTq4QVSalmU6yBbk27i1OrhBZUrmtTrIGTTbuLU6uE
H0O2dVOsgddNu4xTq4QcU7trU6yCAVbsrgAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAVSalmoCrXsYMPQkBEiYRD
0ZcrTYCGQ2hyb21lV0GGQ2hyb21lFlSua7+uvdeBAXPFh4+nz/8NdICDgQKGhkFfT1BVU2Oik09wdXNIZWFkAQEAAIC7AAAAAADhjbWERzuAAJ+BAWJk
gSAfQ7Z1AQAAAAAAAHPngQCjjIEAAID7A//+//7//qOMgQA7gPsD//7//v/+o4yBAHaA+wP//v/+//6jjIEAtID7A//+//7//qOMgQDvgPsD//7//v/+
o4yBASqA+wP//v/+//6jjIEBaID7A//+//7//qOMgQGjgPsD//7//v/+HFO7a427i7OBALeG94EB8YHX`,
  'base64',
);

test('the length of a recording is that of its packets', () => {
  assert.equal(voiceLength(RECORDED), 0.48);
  // Blocks that all claim to stand at the beginning.
  const block = RECORDED.subarray(RECORDED.indexOf('a38c8100', 'hex')).subarray(0, 14);
  assert.equal(voiceLength(Buffer.concat([RECORDED, ...Array(3_000).fill(block)])), 180.48);
  assert.equal(voiceLength(RECORDED.subarray(0, -100)) < 0.48, true);

  const changed = (from: string, to: string) =>
    Buffer.from(RECORDED.toString('latin1').replace(from, to), 'latin1');
  // The first two hold no known part and count nothing. The others name another codec, 8 channels
  // where 2 are the most, and a block flagged as holding several packets.
  for (const other of [
    Buffer.from('fLaC'),
    Buffer.alloc(50),
    changed('A_OPUS', 'A_FLAC'),
    changed('OpusHead\x01\x01', 'OpusHead\x01\x08'),
    changed('\xa3\x8c\x81\x00\x00\x80', '\xa3\x8c\x81\x00\x00\x86'),
  ])
    assert.equal(voiceLength(other), 0);
});
