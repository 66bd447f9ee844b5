import assert from 'node:assert/strict';
import { test } from 'node:test';
import { read, utils, write } from '@e965/xlsx';
import { readWorkbook } from './read-workbook.ts';

const ROW = ['Lương', '05/01/2026', '12.500', '0912', '7'];
const cellsOf = (bytes: Uint8Array) => {
  const book = readWorkbook(read, bytes, { dense: true });
  return book.Sheets[book.SheetNames[0]!]!['!data']![0]!.map(cell => cell.v);
};

for (const [what, text] of [
  ['web page', `<table><tr>${ROW.map(cell => `<td>${cell}</td>`).join('')}</tr></table>`],
  ['text', ROW.join('\t')],
] as const)
  test(`a ${what} that is called a workbook keeps what is written in it`, () =>
    assert.deepEqual(cellsOf(Buffer.from(text)), [...ROW.slice(0, 4), 7]));

test('a real workbook says by itself what its cells are', () => {
  const sheet = utils.aoa_to_sheet([['Ten', '7', 7]]);
  for (const bookType of ['biff8', 'biff2', 'xlml', 'ods'] as const) {
    const bytes = write({ SheetNames: ['A'], Sheets: { A: sheet } }, { type: 'buffer', bookType });
    assert.deepEqual(cellsOf(bytes), ['Ten', '7', 7], bookType);
  }
});
