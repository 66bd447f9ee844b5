import assert from 'node:assert/strict';
import { test } from 'node:test';
import { shellParts } from '../../../../test/kit/shell-parts.ts';

test('a notice holds what every desktop can show', () => {
  const { notices, shown } = shellParts();
  for (const [written, told] of [
    ['Dòng 1\nDòng 2', 'Dòng 1\nDòng 2'],
    ['a\u0000b\u0007c', 'abc'],
    ['Thiết kế\t45.000.000\n', 'Thiết kế 45.000.000\n'],
    ['x'.repeat(100_000), 'x'.repeat(300)],
    [`${'x'.repeat(299)}😀`, 'x'.repeat(299)],
  ] as const) {
    notices.raise({ title: written, body: written });
    const { title, body } = shown.at(-1)!;
    assert.deepEqual([title, body], [told, told]);
  }
});

test('a notice that the desktop refuses stops nothing', t => {
  const { notices, shown, flashes } = shellParts();
  const log = t.mock.method(console, 'error', () => {});
  shown.push = () => {
    throw new Error('the desktop shows no notices');
  };
  notices.raise({ title: 'An', body: 'Xin chào', flash: true });
  assert.deepEqual([log.mock.callCount(), flashes()], [1, 1]);
});
