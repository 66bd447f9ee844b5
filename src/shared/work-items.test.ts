import assert from 'node:assert/strict';
import { test } from 'node:test';
import { looksLikeWork, parseWorkItems } from './work-items.ts';

const item = (title: string, more = {}) => ({ type: 'task', title, at: null, assignee: null, ...more });

for (const [what, answer, items] of [
  [
    'a block of code',
    '```json\n{"items":[{"type":"task","title":" Send\\n the  plan "}]}\n```',
    [item('Send the plan')],
  ],
  ['a list with a sentence before it', 'Here: [{"type":"task","title":"Pay"}]', [item('Pay')]],
  ['an object between sentences', 'Sure! {"items":[{"type":"task","title":"Pay"}]} Done.', [item('Pay')]],
  ['no end', '{"items":[{"type":"task","title":"Pay"},{"type":"task","title":"Se …', [item('Pay')]],
  ['nothing but one object', '```json\n{"type":"task","title":" Pay "}\n```', [item('Pay')]],
  ['no JSON', 'There are none.', null],
  ['an empty list', '{"items":[]}', []],
  [
    'things that are none',
    JSON.stringify([null, 1, { type: 'none', title: 'x' }, { type: 'task', title: ' ' }, { type: 'task' }]),
    [],
  ],
  [
    'the same twice, and an event of that name',
    JSON.stringify(['task', 'task', 'event'].map((type, i) => ({ type, title: i ? 'pay' : 'Pay' }))),
    [item('Pay'), item('pay', { type: 'event' })],
  ],
  [
    'times and names',
    JSON.stringify(
      [
        '2026-03-05T09:30:00Z',
        '2026-03-05',
        '2026-03-05 14:00',
        '2026-03-05T00:00',
        'tomorrow',
        '2026-13-45',
        '2026-02-30',
        7,
      ].map((at, i) => ({ type: 'task', title: `${i}`, at, assignee: i ? ' ' : ' Lan ' })),
    ),
    ['2026-03-05T09:30', '2026-03-05', '2026-03-05T14:00', '2026-03-05', null, null, null, null].map(
      (at, i) => item(`${i}`, { at, assignee: i ? null : 'Lan' }),
    ),
  ],
  [
    'more than anybody reads',
    JSON.stringify({ items: Array.from({ length: 12 }, (_, i) => ({ type: 'task', title: `${i}` })) }),
    Array.from({ length: 8 }, (_, i) => item(`${i}`)),
  ],
] as const)
  test(`tasks and events are read from an answer with ${what}`, () =>
    assert.deepEqual(parseWorkItems(answer), items));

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
