import assert from 'node:assert/strict';
import { test } from 'node:test';
import '../../../../test/kit/page-texts.ts';

const { reasonOf } = await import('./files.ts');

test('a failed download is told in words, whatever the transport puts in front of its code', () => {
  for (const prefix of ['Error: ', "Error invoking remote method 'acceptFile': Error: "])
    assert.equal(reasonOf(new Error(`${prefix}notFound`)), 'File not found');
  assert.equal(reasonOf(new Error('Error: the back end is gone')), "That didn't work. Please try again.");
});
