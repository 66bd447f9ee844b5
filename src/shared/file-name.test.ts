import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sanitizeFileName, sanitizeFolderName, shortName } from './file-name.ts';

const long = 'a'.repeat(300);

test('a file name from outside becomes one plain name', () => {
  for (const [name, safe] of [
    ['Báo cáo quý 3.pdf', 'Báo cáo quý 3.pdf'],
    ['Bảng lương.xlsx'.normalize('NFD'), 'Bảng lương.xlsx'],
    ['../../etc/passwd', 'passwd'],
    ['C:\\Windows\\a:b*?"<>|\u0001.txt', 'a_b_______.txt'],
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
    [`${'.'.repeat(200)}${long}`, 'file'],
    // From a colleague who would have the program stand still for hours.
    [`a${' '.repeat(1_000_000)}b.pdf`, `a${' '.repeat(195)}.pdf`],
  ] as const)
    assert.equal(sanitizeFileName(name), safe, JSON.stringify(name));
});

test('a chat name becomes a folder name', () => {
  for (const [name, safe] of [
    ['Phòng Kế toán – Tài chính', 'Phòng Kế toán – Tài chính'],
    ['Q1/Q2: báo cáo?', 'Q1_Q2_ báo cáo_'],
    ['CON', 'CON_'],
    ['com0', 'com0'],
    ['..', 'Chat'],
    ['  ', 'Chat'],
    ['a'.repeat(100), 'a'.repeat(80)],
    [`${'a'.repeat(79)} b`, 'a'.repeat(79)],
  ] as const)
    assert.equal(sanitizeFolderName(name), safe, name);
});

test('a long name loses its middle, so that nobody takes a program for a document', () => {
  assert.equal(shortName('Báo cáo quý 3.pdf', 30), 'Báo cáo quý 3.pdf');
  const name = `Hợp đồng thuê văn phòng.pdf${' '.repeat(60)}.exe`;
  assert.equal(shortName(name, 30), 'Hợp đồng thuê v…          .exe');
  assert.doesNotThrow(() => encodeURI(shortName(`${'😀'.repeat(40)}.exe`, 30)), 'no half characters');
});
