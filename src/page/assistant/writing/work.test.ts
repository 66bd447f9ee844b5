import assert from 'node:assert/strict';
import { test } from 'node:test';
import '../../../../test/kit/page-texts.ts';

const { looksLikeWork, workOf } = await import('./work.ts');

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

test('an answer is taken only when it is a task or an event', () => {
  const task = { type: 'task', title: 'Nộp báo cáo', at: '2026-10-17T09:00', assignee: null };
  for (const [answer, work] of [
    [JSON.stringify({ ...task, title: ' Nộp báo cáo ' }), task],
    [`\`\`\`json\n${JSON.stringify(task)}\n\`\`\``, task],
    [JSON.stringify({ ...task, at: 5, assignee: {} }), { ...task, at: null }],
    ['{"type":"none","title":"x"}', null],
    ['{"type":"task","title":" "}', null],
    ['Không có gì', null],
  ] as const)
    assert.deepEqual(workOf(answer), work, answer);
});
