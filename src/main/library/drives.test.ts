import assert from 'node:assert/strict';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import promises from 'node:fs/promises';
import { basename, join } from 'node:path';
import { mock, test } from 'node:test';
import { temporaryFolder } from '../../../test/kit/temporary-folder.ts';

const failure = (code: string) => Object.assign(new Error(code), { code });

/** A USB drive, which knows no links. */
const link = async () => {
  throw failure('EPERM');
};
/** A scanner has opened every new file, and keeps it. */
const rm = async () => {
  throw failure('EBUSY');
};

mock.module('node:fs/promises', { namedExports: { ...promises, link, rm } });
const { createFirstFree } = await import('./new-files.ts');

test('a new document takes no other’s place on a drive without links, and is there though a scanner holds it', async () => {
  const folder = temporaryFolder();
  writeFileSync(join(folder, 'a.txt'), 'old');
  const paths = ['a.txt', 'b.txt', 'c.txt'].map(name => join(folder, name));
  const made = await Promise.all(['1', '2', '3'].map(text => createFirstFree(paths, Buffer.from(text))));
  assert.deepEqual(made.map(path => path && basename(path)).sort(), ['b.txt', 'c.txt', null]);
  assert.deepEqual(
    readdirSync(folder).filter(name => !name.startsWith('.')),
    ['a.txt', 'b.txt', 'c.txt'],
  );
  assert.equal(readFileSync(paths[0]!, 'utf8'), 'old');
  for (const [at, path] of made.entries()) if (path) assert.equal(readFileSync(path, 'utf8'), `${at + 1}`);
});
