import assert from 'node:assert/strict';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../../../test/kit/temporary-folder.ts';
import { createPassages } from './passages.ts';

const OWNER = { id: '00000000000000aa', at: 7 };

test('the texts of a document come back as they were, and only all of them', async () => {
  const folder = join(temporaryFolder(), 't');
  const passages = createPassages(folder);
  const texts = ['"', '","', '\\', 'Đà\nNẵng', '","\\"]}', '"a",', ',', '\\",', 'a'];
  await passages.write(OWNER, texts);
  const path = join(folder, `${OWNER.id}.json`);
  assert.deepEqual(JSON.parse(readFileSync(path, 'utf8')), { v: 1, ...OWNER, texts });
  const read = await passages.read({ ...OWNER, n: texts.length });
  assert.deepEqual(read, texts);

  for (const other of [{ n: texts.length - 1 }, { at: 8 }, { id: '00000000000000bb' }])
    assert.equal(await passages.read({ ...OWNER, n: texts.length, ...other }), null);
  writeFileSync(path, JSON.stringify({ v: 1, id: OWNER.id, texts: ['a'] })); // as the first versions did
  assert.deepEqual(await passages.read({ ...OWNER, n: 1 }), ['a']);
  for (const content of [
    '',
    '{',
    JSON.stringify({ v: 1, ...OWNER, id: 'b', texts: ['a'] }),
    `${JSON.stringify({ v: 1, ...OWNER }).slice(0, -1)},"texts":["a`,
  ]) {
    writeFileSync(path, content);
    assert.equal(await passages.read({ ...OWNER, n: 1 }), null, content);
  }
  writeFileSync(join(folder, 'left.json.tmp'), '');
  await passages.keepOnly(id => id === OWNER.id);
  assert.deepEqual(readdirSync(folder), [`${OWNER.id}.json`]);
});
