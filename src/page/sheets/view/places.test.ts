/*
 * Checks that the choices of a list validation come out in the notation of the book's locale,
 * whether they are written in the rule or stand in cells.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { workbook } from '../../../../test/kit/workbook.ts';
import { openBook } from '../reader/book.ts';
import { listOf } from './places.ts';

test('the values that a cell may hold are written as in cells', async () => {
  const sheet = `<sheetData><row r="1"><c r="A1"><v>1250.5</v></c></row></sheetData><dataValidations>
    <dataValidation type="list" sqref="B1"><formula1>"0.5, 1,Mục 1.1"</formula1></dataValidation>
    <dataValidation type="list" sqref="C1"><formula1>$A$1:$A$2</formula1></dataValidation></dataValidations>`;
  const book = await openBook(await workbook({ sheet }), { locale: 'vi' });
  const loaded = await book.loadSheet(0);
  // Only whole numbers among the items change: "Mục 1.1" keeps its point. A2 is empty and adds no
  // item.
  assert.deepEqual(
    loaded.dv.map(validation => listOf(book, validation, loaded)),
    [['0,5', '1', 'Mục 1.1'], ['1250,5']],
  );
});
