import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SHARE_EXTS } from '../../shared/file-formats.ts';
import { cleanLabel, hiddenSegment, relTooLarge, safeLocalName, validateRel, validSegment } from './names.ts';

test('a name passes only when it means the same on every system', () => {
  for (const name of ['Báo cáo quý 3.docx', 'a'.repeat(255), 'CONSOLE.txt', 'a b', '.hidden', '日本.pdf'])
    assert(validSegment(name), name);
  for (const name of [
    ...['', '.', '..', 'a/b', 'a\\b', 'C:', 'a?', 'a\0b', 'a\u007f', 'a\u202efdp.exe', '\ufeffa'],
    ...['CON', 'con.txt', 'con .txt', 'COM0', 'COM¹.pdf', 'CONIN$', 'a.', 'a ', ' a', 'é'.normalize('NFD')],
    ...['a'.repeat(256), undefined, 7, ['a']],
  ])
    assert(!validSegment(name), JSON.stringify(name));
});

test('hidden, temporary and system names are kept back', () => {
  for (const name of ['.git', '~$offer.docx', '$RECYCLE.BIN', 'Thumbs.db', 'desktop.ini', 'node_modules'])
    assert(hiddenSegment(name), name);
  for (const name of ['Windows', 'AppData']) assert(hiddenSegment(name), name);
  for (const name of ['Windows 11.pdf', 'offer.docx']) assert(!hiddenSegment(name), name);
});

test('a path leads down from the shared folder, and nowhere else', () => {
  assert.deepEqual(validateRel(''), []);
  assert.deepEqual(validateRel('Hợp đồng/2026/a.pdf'), ['Hợp đồng', '2026', 'a.pdf']);
  for (const path of [
    '/a',
    'a//b',
    'a/',
    'a/./b',
    '../a',
    'a/../../b',
    '.git/a.txt',
    'a\\..\\b',
    'C:/a',
    null,
  ])
    assert.equal(validateRel(path), null, `${path}`);
  const levels = (count: number) => Array(count).fill('a').join('/');
  assert.equal(validateRel(levels(16))?.length, 16);
  for (const path of [levels(17), 'a'.repeat(1025), undefined, {}]) {
    assert(relTooLarge(path));
    assert.equal(validateRel(path), null);
  }
  assert(!relTooLarge('..'));
});

test('only documents are fetched, under a safe name of the same kind', () => {
  assert(SHARE_EXTS.has('pdf') && !SHARE_EXTS.has('json'));
  for (const [name, safe] of [
    ['a/b.pdf', 'b.pdf'],
    ['CON.docx', '_CON.docx'],
    ['report.exe', null],
    ['report', null],
    ['.hidden.pdf', null],
    ['~$lock.docx', null],
    ['', null],
    [7, null],
  ] as const)
    assert.equal(safeLocalName(name), safe, `${name}`);
});

test('a label is one short line', () => {
  for (const [label, fallback, clean] of [
    ['a\tb', '', 'a b'],
    [' \u202e ', 'Hợp đồng', 'Hợp đồng'],
    [null, 'a\u202eb', 'ab'],
    [null, '', 'Share'],
    ['a'.repeat(70), '', 'a'.repeat(60)],
    [`${'a'.repeat(59)} b`, '', 'a'.repeat(59)],
  ] as const)
    assert.equal(cleanLabel(label, fallback), clean);
});
