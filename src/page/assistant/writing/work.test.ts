import assert from 'node:assert/strict';
import { test } from 'node:test';
import '../../../../test/kit/page-texts.ts';

const { looksLikeWork } = await import('./work.ts');

test('only what may tell of work is shown to the AI', () => {
  for (const [text, isWork] of [
    ['9h họp', false], // too short
    ['Mai 9h họp phòng nhé', true],
    ['Mai 9h ho\u0323p pho\u0300ng nhe\u0301', true],
    ['nộp báo cáo', true],
    ['See you at 3 pm', true],
    ['พรุ่งนี้ประชุมที่ห้องใหญ่', true],
    ['Cảm ơn em nhiều nha', false],
    [`họp ${'a'.repeat(2_000)}`, false],
  ] as const)
    assert.equal(looksLikeWork(text), isWork, text.slice(0, 40));
});
