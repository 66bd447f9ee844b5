import assert from 'node:assert/strict';
import { linkSync, readdirSync, rmSync } from 'node:fs';
import { test } from 'node:test';
import { namesIn, openLibrary } from '../../../test/kit/library.ts';

const trashItem = async (path: string) => rmSync(path);

test('the last copy of a document never goes to the trash', async t => {
  const twins = { 'a.txt': 'same', 'b.txt': 'same', 'c.txt': 'other' };
  const { library, documents, path, put } = openLibrary(t, twins, { trashItem });
  await library.findDuplicates();
  const trash = async (...names: string[]) => {
    const moved = await library.trash(names.map(path));
    assert.ok(moved.ok);
    return moved.failed.map(failed => [failed.path, failed.error, failed.message]);
  };
  assert.deepEqual(await trash('a.txt', 'b.txt'), [[path('a.txt'), 'denied', 'lastCopy']]);
  assert.deepEqual(namesIn(documents, await library.scan()), ['a.txt', 'c.txt']);
  assert.deepEqual(await trash('a.txt', 'c.txt'), [[path('a.txt'), 'denied', 'lastCopy']]);

  // The first of the pair is gone already, so the other one is what has to stay.
  put('b.txt', 'same');
  rmSync(path('a.txt'));
  assert.deepEqual(await trash('a.txt', 'b.txt'), [
    [path('a.txt'), 'notFound', undefined],
    [path('b.txt'), 'denied', 'lastCopy'],
  ]);
  await library.findDuplicates();
  assert.deepEqual(await trash('b.txt'), []);
  for (const paths of ['b.txt', Array(5001).fill('')]) {
    const refused = await library.trash(paths);
    assert.equal(refused.ok || refused.error, 'invalid');
  }
});

test('a document that the system puts into no bin stays, and the user is told why', async t => {
  const trashItem = () => Promise.reject(new Error('Failed to perform delete operation'));
  const { library, documents, path } = openLibrary(t, { 'a.txt': 'x' }, { trashItem });
  const moved = await library.trash([path('a.txt')]);
  assert.deepEqual(moved.ok && moved.failed, [{ path: path('a.txt'), error: 'noBin', message: undefined }]);
  assert.deepEqual(namesIn(documents, await library.scan()), ['a.txt']);
});

test('of two that are put into the trash at once, one copy stays', async t => {
  const { library, documents, path } = openLibrary(t, { 'a.txt': 'same', 'b.txt': 'same' }, { trashItem });
  await library.findDuplicates();
  await Promise.all([library.trash([path('a.txt')]), library.trash([path('b.txt')])]);
  assert.equal(readdirSync(documents).length, 1);
});

test('a document that is listed under two paths is no copy of itself', async t => {
  const { library, path } = openLibrary(t, { 'a.txt': 'same' });
  linkSync(path('a.txt'), path('b.txt'));
  assert.deepEqual(await library.findDuplicates(), { groups: [], reclaimable: 0 });
});
