import assert from 'node:assert/strict';
import { closeSync, openSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../../test/kit/temporary-folder.ts';
import { JsonReader } from './json-reader.ts';

const file = join(temporaryFolder(), 'file');
function read<T>(pieceBytes: number, work: (reader: JsonReader) => T): T {
  const opened = openSync(file, 'r');
  try {
    return work(new JsonReader(opened, pieceBytes));
  } finally {
    closeSync(opened);
  }
}

test('a file that is read in pieces says the same, wherever they end', () => {
  const records = ['a', 'b\\"},{"id":"', 'Ánh 👋'].map((id, i) => ({
    id,
    checklist: [{ id: '1' }, { id }],
    i,
  }));
  const content = { list: records, none: [], number: -12.5e3, '"]}': 'x\\', nothing: null, yes: true };
  writeFileSync(file, ` ${JSON.stringify(content, null, 1)}\n${JSON.stringify(content)} `);
  for (let pieceBytes = 1; pieceBytes < 200; pieceBytes += 1 + (pieceBytes >> 3))
    for (const runBytes of [1, 60, 1000])
      read(pieceBytes, reader => {
        for (let twice = 0; twice < 2; twice++) {
          const found: Record<string, unknown> = {};
          for (const key of reader.members())
            if (key !== 'list' && key !== 'none') found[key] = reader.value();
            else
              found[key] = [...reader.runs(runBytes)].flatMap(({ json, items }) => {
                assert.deepEqual(JSON.parse(`[${json}]`), items);
                return items;
              });
          assert.deepEqual(found, content);
        }
        reader.end();
      });
});

test('a file that ends too early, or says more than one thing, is refused', () => {
  for (const content of [
    '',
    '{"a":[1,2',
    '{"a":"b',
    '{"a":1',
    '{"a" 1}',
    '{"a":1}}',
    '{1:2}',
    '{"a":[1 2]}',
  ]) {
    writeFileSync(file, content);
    const readAll = (reader: JsonReader) => {
      for (const _ of reader.members()) reader.value();
      reader.end();
    };
    for (const pieceBytes of [1, 3, 100])
      assert.throws(() => read(pieceBytes, readAll), SyntaxError, content);
  }
});
