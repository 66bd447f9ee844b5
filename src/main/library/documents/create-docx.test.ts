import assert from 'node:assert/strict';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../../../test/kit/temporary-folder.ts';
import type { FmFile } from '../../../shared/bridge/library.ts';
import { openZip } from '../../../shared/office/zip.ts';
import { checkRecv } from '../gate.ts';
import { createNewFiles } from '../new-files.ts';
import { createDocxWriter } from './create-docx.ts';
import { itemsToBlocks } from './doc-items.ts';

test('cells find their table, row and column again', () => {
  const cell = (text: string, ...cell: number[]) => ({ text, cell }) as never;
  for (const [why, items, blocks] of [
    [
      'two items of one cell',
      [cell('a', 0, 0, 0), cell('b', 0, 0, 0)],
      [{ t: 'table', rows: [[['a', 'b']]] }],
    ],
    ['a cell far from the others', [cell('a', 5, 9999, 1)], [{ t: 'table', rows: [[[''], ['a']]] }]],
    [
      'text between cells of one table number',
      [cell('a', 0, 1, 0), 'b', cell('c', 0, 0, 0), cell('d', 1, 0, 0)],
      [
        { t: 'table', rows: [[['a']]] },
        { t: 'p', text: 'b' },
        { t: 'table', rows: [[['c']]] },
        { t: 'table', rows: [[['d']]] },
      ],
    ],
    [
      'a short row',
      [cell('a', 0, 1, 1), cell('b', 0, 0, 0)],
      [
        {
          t: 'table',
          rows: [
            [['b'], ['']],
            [[''], ['a']],
          ],
        },
      ],
    ],
    [
      'a heading',
      [{ text: 'a', h: 2 }, { text: 'b' }],
      [
        { t: 'p', text: 'a', h: 2 },
        { t: 'p', text: 'b' },
      ],
    ],
  ] as const)
    assert.deepEqual([...itemsToBlocks(items)], blocks, why);
});

test('edited text of an old document becomes a new one beside it, and only valid text', async () => {
  const folder = temporaryFolder();
  const source = join(folder, 'Kế hoạch.doc');
  for (const name of ['Kế hoạch.doc', 'x.docx']) writeFileSync(join(folder, name), 'old');
  const { writeBeside } = createNewFiles({ toFile: path => ({ path }) as FmFile, add: () => {} });
  const createDocx = createDocxWriter({ check: checkRecv, writeBeside, editedSuffix: () => '(edited)' });
  const long = 'x'.repeat(5_242_880);

  for (const [error, path, items, extras] of [
    ['invalid', source, 'text', null],
    ['invalid', source, [null], null],
    ['invalid', source, [{ text: 'a', h: 4 }], null],
    ['invalid', source, [{ text: 'a', cell: [0, 0] }], null],
    ['invalid', source, [{ text: 'a', cell: [0, 0, 64] }], null],
    ['invalid', source, [{ text: 'a', cell: [0, 10_000, 0] }], null],
    ['invalid', source, ['a'], { header: Array(201).fill('') }],
    ['invalid', source, ['a'], { footer: ['x'.repeat(10_000)] }],
    ['tooBig', source, [long, { text: 'x' }], null],
    ['denied', join(folder, 'x.docx'), ['a'], null],
  ] as const)
    assert.deepEqual(await createDocx(path, items, extras), { ok: false, error });
  assert.equal(readdirSync(folder).length, 2);

  for (const name of ['Kế hoạch (edited).docx', 'Kế hoạch (edited) (2).docx']) {
    const result = await createDocx(source, [{ text: 'Mới', h: 1 }, long.slice(3)], { header: ['Đầu'] });
    assert.ok(result.ok && result.file.path === join(folder, name));
  }
  const zip = openZip(readFileSync(join(folder, 'Kế hoạch (edited).docx')));
  assert.match(await zip.text(zip.entry('word/header1.xml')!), /Đầu/);
  assert.equal(readFileSync(source, 'utf8'), 'old');
});
