import assert from 'node:assert/strict';
import { test } from 'node:test';
import { peerFolderName } from './downloads.ts';
import { checkEntry, checkListRes, checkSharesRes, checkStatRes, okCursor } from './replies.ts';

const share = (number: number, changes = {}) => ({
  id: `s_${String(number).padStart(8, '0')}`,
  label: `Tủ ${number}`,
  kind: 'folder',
  ...changes,
});

test('of the offered shares ten sound ones are shown, the others counted', () => {
  const shares = Array.from({ length: 12 }, (_, i) => share(i));
  assert.deepEqual(checkSharesRes({ shares }), { shares: shares.slice(0, 10), hidden: 2 });
  const odd = [share(1), share(1), share(2, { kind: 'drive' }), share(3, { id: 's_1' }), null, 'x'];
  assert.deepEqual(checkSharesRes({ shares: odd }), { shares: [share(1)], hidden: 5 });
  assert.equal(checkSharesRes({ shares: [share(1, { label: '\u202e' })] })!.shares[0]!.label, 's_00000001');
  for (const shares of [undefined, {}, Array(1_001).fill(share(1))])
    assert.equal(checkSharesRes({ shares }), null);
});

test('an entry is shown only if it can be kept under its own name', () => {
  const file = { n: 'Báo cáo.PDF', t: 'f', s: 5, m: 1_000 };
  assert.deepEqual(checkEntry(file), { name: file.n, kind: 'file', ext: 'pdf', size: 5, mtimeMs: 1_000 });
  assert.deepEqual(checkEntry({ ...file, s: 209_715_201 })!.big, true);
  assert.deepEqual(checkEntry({ n: 'Hợp đồng', t: 'd', s: 'x' }), { name: 'Hợp đồng', kind: 'dir' });
  for (const changes of [
    ...['setup.exe', '.hidden.txt', '../a.pdf', 'CON.pdf', 'a\u202efdp.pdf', `${'a'.repeat(250)}.pdf`, 7].map(
      n => ({ n }),
    ),
    ...[{ t: 'l' }, { s: -1 }, { s: 1.5 }, { m: '1' }, { big: 1 }, { big: false }],
  ])
    assert.equal(checkEntry({ ...file, ...changes }), null, JSON.stringify(changes));
  assert.equal(checkEntry(null), null);
});

test('a page never leads back, and one name stands for one file', () => {
  const entries = ['Report.docx', 'report.docx', 'notes.exe'].map(n => ({ n, t: 'f' }));
  const page = checkListRes({ entries, next: '0200' }, 0)!;
  assert.deepEqual(
    [page.entries.map(({ name }) => name), page.hidden, page.next],
    [['Report.docx'], 2, '200'],
  );
  assert.deepEqual(checkListRes({ entries: [], next: '10000' }, 200), {
    entries: [],
    hidden: 0,
    truncated: true,
  });
  for (const changes of [
    ...[{ next: '200' }, { next: '12345678' }, { next: 400 }, { truncated: 1 }],
    ...[{ entries: {} }, { entries: Array(501).fill({}) }],
  ])
    assert.equal(checkListRes({ entries: [], ...changes }, 200), null, JSON.stringify(changes).slice(0, 80));
  assert.deepEqual([undefined, null, '', '0', '9999'].map(okCursor), [0, 0, 0, 0, 9_999]);
  for (const cursor of ['10000', 'abc', '-1', 5]) assert.equal(okCursor(cursor), null);
});

test('what a file holds is told by numbers and a checksum', () => {
  const content = { size: 0, mtimeMs: 1, sha256: 'a1'.repeat(32) };
  assert.deepEqual(checkStatRes({ ...content, more: 1 }), content);
  for (const changes of [{ size: -1 }, { mtimeMs: 0.5 }, { sha256: 'A1'.repeat(32) }, { sha256: ['a1'] }])
    assert.equal(checkStatRes({ ...content, ...changes }), null);
});

test('a colleague may be called anything and still gets a folder', () => {
  for (const [name, folder] of [
    ['Nguyễn Thị Lan Anh', 'Nguyễn Thị Lan Anh'],
    ['../../An', 'An'],
    ['CON', '_CON'],
    ['...', 'id-1'],
    [undefined, 'id-1'],
    ['.hidden', '_.hidden'],
    ['Windows', '_Windows'],
    [`${'a'.repeat(58)} .b`, 'a'.repeat(58)],
  ] as const)
    assert.equal(peerFolderName(name, 'id-1'), folder, name);
});
