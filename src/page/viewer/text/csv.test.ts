import assert from 'node:assert/strict';
import { test } from 'node:test';
import { detectDelimiter, parseCsv, serializeCsv } from './csv.ts';
import { createCsvTable } from './csv-table.ts';

test('the delimiter is the one that parts most lines alike', () => {
  for (const [text, delimiter] of [
    ['a;b;c\n1,5;2;3\n4;5;6', ';'],
    ['a\tb\n1\t2\n', '\t'],
    ['a|b\n1|2', '|'],
    ['a,b;c\n1,2;3', ','], // a tie goes to the comma
    ['Rice;12,5;3', ';'], // decimals have a comma
    ['An, Bình;12,5\nChi;3', ';'],
    ['1,2,3\n4,5,6', ','],
    ['1,2\n3,\n', ','],
    ['no delimiter at all', ','],
    ['"a;b;c;d",x\n"e;f;g;h",y', ','], // within quotes it doesn't count
    ['a;b\nc\nd\n', ','], // too few lines
    ['a;b\nc\n', ';'], // half of them will do
  ] as const)
    assert.equal(detectDelimiter(text), delimiter, JSON.stringify(text));
});

test('every text is written again as it was read', () => {
  for (const [text, values] of [
    ['', []],
    ['a,b\n', [['a', 'b']]],
    ['a,\n', [['a', '']]],
    ['a,', [['a', '']]],
    ['a\n\nb', [['a'], [''], ['b']]],
    ['"say ""hi""","two\nlines","a,b"', [['say "hi"', 'two\nlines', 'a,b']]],
    ['"a"b,c', [['ab', 'c']]],
    ['x,"never closed\n1,2', [['x', 'never closed\n1,2']]],
    [' "a" ,b', [[' "a" ', 'b']]],
  ] as const) {
    const { rows, trailing } = parseCsv(text, ',');
    assert.deepEqual(
      rows.map(row => row.map(cell => cell.v)),
      values,
    );
    assert.equal(serializeCsv(rows, trailing, ','), text);
  }
});

function editable(source: string) {
  const table = createCsvTable(source);
  const model = table.model(
    () => true,
    () => {},
  );
  return { table, model };
}

test('an edit changes its own cell and nothing else', () => {
  const source = '"Họ tên","Số"\n"An","1,0"\nBình,"2"\n';
  const { table, model } = editable(source);
  model.commit(2, 0, 'Bình, "Tổ 2"');
  assert.equal(table.text(), '"Họ tên","Số"\n"An","1,0"\n"Bình, ""Tổ 2""","2"\n');
  model.commit(2, 0, 'Bình');
  assert.equal(table.isEdited(), false);
  assert.equal(table.text(), source);

  model.commit(4, 1, 'mới');
  assert.equal(table.text(), `${source}\n,mới\n`);
  model.commit(2, 3, 'x');
  for (const [r, c] of [
    [4, 1],
    [2, 3],
  ] as const)
    model.commit(r, c, '');
  assert.equal(table.isEdited(), false);
  assert.equal(table.text(), source);
});

test('a cell that is edited while the table is written stays an edit', () => {
  const { table, model } = editable('a,b\nc,d');
  model.commit(0, 0, 'first');
  model.commit(1, 1, 'kept');
  table.beginWrite();
  const written = table.text();
  model.commit(0, 0, 'second');
  model.commit(2, 0, 'row');
  table.endWrite(written);
  assert.equal(table.isEdited(), true);
  assert.equal(table.text(), 'second,b\nc,kept\nrow');
  assert.equal(model.cls(1, 1), '');

  // Taking back what was written is an edit as well.
  model.commit(1, 1, 'd');
  table.beginWrite();
  table.endWrite(table.text());
  assert.equal(table.isEdited(), false);
  assert.equal(table.text(), 'second,b\nc,d\nrow');
});
