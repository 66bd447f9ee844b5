import assert from 'node:assert/strict';
import { test } from 'node:test';
import { foldText } from './fold.ts';
import { subjectTokens } from './question.ts';
import { makeSnippet } from './snippet.ts';

test('folding keeps every sign in its place', () => {
  for (const [text, folded] of [
    ['Đường Nguyễn Huệ', 'duong nguyen hue'],
    ['ÇA Été ß İ ŉ 👋', undefined],
    [`${'x'.repeat(9000)}Ữ`, `${'x'.repeat(9000)}u`],
  ] as const) {
    assert.equal(foldText(text).length, text.length);
    if (folded) assert.equal(foldText(text), folded);
  }
});

test('single letters of a question don’t count, numbers do', () => {
  assert.deepEqual(subjectTokens('Hợp đồng số 5 hay a, hợp'), ['hop', 'dong', 'so', '5', 'hay']);
  assert.equal(subjectTokens(Array.from({ length: 20 }, (_, i) => `w${i}`).join(' ')).length, 16);
  assert.deepEqual(subjectTokens('Hợp đồng'.normalize('NFD')), ['hop', 'dong']);
});

test('a snippet shows what stands behind the words', () => {
  const text = `${'Hợp đồng thuê văn phòng. '.repeat(60)}Giá thuê mỗi tháng: 31.500.000 đồng.`;
  assert.match(makeSnippet(text, 'giá thuê mỗi tháng của hợp đồng').snippet, /31\.500\.000 đồng/);
});

test('a snippet goes back as far as there is room', () => {
  const text = `Số 017/2026 ${'hợp đồng thuê văn phòng '.repeat(8)}tại Đà Nẵng`;
  assert.equal(makeSnippet(text, 'da nang', 220).snippet, text);
});

test('a snippet shows where most of the words stand together', () => {
  const filler = 'lorem ipsum '.repeat(40);
  for (const [text, question, beginning, marked] of [
    ['Tiền cọc\n ba tháng', 'coc', 'Tiền cọc ba tháng', ['cọc']],
    [`${filler}Tiền cọc ${filler}`, 'coc tien', '… ', ['Tiền', 'cọc']],
    [`cọc ${filler}Tiền cọc ba tháng ${filler}`, 'tien coc thang', '… ', ['Tiền', 'cọc', 'tháng']],
    [filler, 'none', 'lorem', []],
    ['Thu của Yamato, doanh thu', 'thu yam', 'Thu', ['Thu', 'Yam', 'thu']],
    ['คำสั่งที่ ๕/๒๕๗๐ ลว.', '2570', 'คำ', ['๒๕๗๐']],
    ['Số 017/2026', '2026 01', 'Số', ['01', '2026']],
    ['Thứ ba, 13 tháng 1: thu 21 triệu, lỗ 1', 'thu quý 1', 'Thứ', ['1', 'thu', '1']],
    ['Lao động, nhân viên, hợp đồng thuê nhà', 'hợp đồng nhà', 'Lao', ['hợp', 'đồng', 'nhà']],
    ['Nhân viên ở nhàn', 'Thuê nhà', 'Nhân', ['nhà']],
  ] as const) {
    const { snippet, hl } = makeSnippet(text, question);
    assert.ok(snippet.startsWith(beginning) && snippet.length <= 244, snippet);
    assert.deepEqual(
      hl.map(([from, to]) => snippet.slice(from, to)),
      marked,
    );
  }
});
