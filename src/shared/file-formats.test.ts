import assert from 'node:assert/strict';
import { test } from 'node:test';
import { categoryOf } from './file-formats.ts';

for (const [name, category] of [
  ['Report.DOCX', 'doc'],
  ['data.csv', 'sheet'],
  ['notes.md', 'text'],
  ['.docx', 'doc'],
  ['backup.tar.gz', undefined],
  ['README', undefined],
  ['name.', undefined],
  ['old.pdf\\file', undefined],
] as const)
  test(`${name} is ${category ?? 'no office document'}`, () => assert.equal(categoryOf(name), category));
