import assert from 'node:assert/strict';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../../test/kit/temporary-folder.ts';
import { createPassages } from './passages.ts';

const ID = '00000000000000aa';

test('the texts of a document come back as they were, and only all of them', async () => {
  const folder = join(temporaryFolder(), 't');
  const passages = createPassages(folder);
  const texts = ['"', '","', '\\', 'Đà\nNẵng', '","\\"]}', 'a'];
  await passages.write(ID, texts);
  const path = join(folder, `${ID}.json`);
  assert.deepEqual(JSON.parse(readFileSync(path, 'utf8')), { v: 1, id: ID, texts });
  const read = await passages.read(ID, texts.length);
  assert.deepEqual(
    texts.map((_, i) => read!.at(i)),
    texts,
  );

  assert.equal(await passages.read(ID, texts.length - 1), null);
  assert.equal(await passages.read('00000000000000bb', 1), null);
  for (const content of [
    '',
    '{',
    JSON.stringify({ v: 1, id: 'b', texts: ['a'] }),
    `{"v":1,"id":"${ID}","texts":["a`,
  ]) {
    passages.forget();
    writeFileSync(path, content);
    assert.equal(await passages.read(ID, 1), null, content);
  }
  writeFileSync(join(folder, 'left.json.tmp'), '');
  await passages.keepOnly(id => id === ID);
  assert.deepEqual(readdirSync(folder), [`${ID}.json`]);
});
