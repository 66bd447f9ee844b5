import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sanitizeFileName } from './file-name.ts';

const long = 'a'.repeat(300);
for (const [name, safe] of [
  ['Báo cáo quý 3.pdf', 'Báo cáo quý 3.pdf'],
  ['Bảng lương.xlsx'.normalize('NFD'), 'Bảng lương.xlsx'],
  ['../../etc/passwd', 'passwd'],
  ['C:\\Windows\\a:b*?"<>|\u0001.txt', 'a_b______.txt'],
  ['invoice\u202efdp.exe', 'invoicefdp.exe'],
  [' report. . ', 'report'],
  ['..\u00a0', 'file'],
  ['folder/', 'file'],
  [undefined, 'file'],
  ['nul.tar.gz', '_nul.tar.gz'],
  ['Com¹ .log', '_Com¹ .log'],
  ['CONSOLE.txt', 'CONSOLE.txt'],
  [`${long}.docx`, `${'a'.repeat(195)}.docx`],
  [`${long}.${'b'.repeat(16)}`, 'a'.repeat(200)],
  [`${'a'.repeat(199)}😀`, 'a'.repeat(199)],
] as const)
  test(`the file name ${JSON.stringify(name)?.slice(0, 40)} becomes safe`, () =>
    assert.equal(sanitizeFileName(name), safe));
