import '../../../test/kit/page-texts.ts';
import assert from 'node:assert/strict';
import { test } from 'node:test';

const { failureText, fmtSize } = await import('./cards.ts');
const { canEdit, canView, editAs, extOf } = await import('./formats.ts');

test('sizes have three digits', () => {
  for (const [bytes, text] of [
    [undefined, '0 B'],
    [1023, '1023 B'],
    [1536, '1.50 KB'],
    [10_240, '10.0 KB'],
    [1_048_575, '1024 KB'],
    [1_048_576, '1.00 MB'],
    [123_456_789, '118 MB'],
  ] as const)
    assert.equal(fmtSize(bytes), text);
});

test('what can be done with a file shows in its extension, however that is written', () => {
  const file = (name: string, ext?: string) => ({ name, ext, path: '' });
  assert.equal(extOf(file('x', '.PDF')), 'pdf');
  assert.equal(extOf(file('notes')), '');
  const facts = (name: string) => [canView(file(name)), canEdit(file(name)), editAs(file(name))];
  assert.deepEqual(facts('a.v2.CSV'), [true, true, null]);
  assert.deepEqual(facts('a.doc'), [true, true, 'docx']);
  assert.deepEqual(facts('a.ods'), [true, true, 'xlsx']);
  assert.deepEqual(facts('a.rtf'), [false, true, 'docx']);
  assert.deepEqual(facts('a.pdf'), [true, false, null]);
  assert.deepEqual(facts('a.odp'), [false, false, null]);
});

test('a failure is told in words', () => {
  const file = { name: 'a.txt', path: '', size: 2048 };
  assert.equal(failureText({ fvMessage: 'as it is' }, file), 'as it is');
  assert.equal(failureText({ ok: false, error: 'notFound' }, file), 'File not found');
  assert.match(failureText({ ok: false, error: 'tooBig' }, file), /2\.00 KB/);
  assert.equal(failureText({ ok: false, error: 'failed', message: 'EIO' }, file), 'Could not complete: EIO');
  assert.match(
    failureText({ ok: false, error: 'failed', message: 'ENOSPC: no space' }, file),
    /not enough room/i,
  );
  assert.match(failureText({ ok: false, error: 'conflict' }, file), /changed elsewhere/);
  assert.match(failureText({ ok: false, error: 'failed' }, file), /didn't work/);
  assert.equal(failureText(new Error('broken'), file), 'Could not complete: broken');
});
