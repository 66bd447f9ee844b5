import assert from 'node:assert/strict';
import { join } from 'node:path';
import test from 'node:test';
import { DocumentList } from './document-list.ts';
import { createRecords } from './records.ts';

test('a list that has seen many documents come and go still knows each', () => {
  const { complete, toFile } = createRecords(() => []);
  const list = new DocumentList(complete, 300);
  const top = join('/', 'Hồ sơ');
  const file = (at: number, name = `Báo cáo ${at}.txt`) =>
    toFile(join(top, `Phòng ${at % 7}`, name), 'documents', { size: at, mtimeMs: at / 7 });
  let expected: ReturnType<typeof file>[] = [];
  let reader = { files: list[Symbol.iterator](), staying: [] as string[] };

  for (let at = 0; at < 2_000; at++) {
    list.put(file(at));
    expected.push(file(at));
    if (at < 100) continue;
    const old = file(at - 100);
    if (at % 50 === 0) {
      const renamed = file(at - 100, `Đã ký ${at}.txt`);
      list.rename(old.id, renamed);
      expected = expected.map(known => (known.id === old.id ? renamed : known));
    } else {
      list.delete(old.id);
      expected = expected.filter(({ id }) => id !== old.id);
    }
    if (at % 250 !== 249) continue;

    assert.deepEqual(list.files, expected);
    assert.deepEqual(list.get(expected[0]!.id), expected[0]);
    assert.equal(list.get(old.id), undefined);
    assert.equal(list.below(top).length, list.size);
    const inFolder = expected.filter(({ dir }) => dir === join(top, 'Phòng 3'));
    assert.deepEqual(
      list.below(join(top, 'Phòng 3')),
      inFolder.map(({ id }) => id),
    );

    // Whoever is going through the list meanwhile misses none that stays.
    const read = new Set([...reader.files].map(({ id }) => id));
    assert.ok(reader.staying.every(id => read.has(id)));
    const staying = expected.filter(({ name }) => name.startsWith('Đã ký')).map(({ id }) => id);
    reader = { files: list[Symbol.iterator](), staying: staying.slice(1) };
    reader.files.next();
  }
});
