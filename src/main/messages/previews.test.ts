import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createCanvas } from '@napi-rs/canvas';
import { temporaryFolder } from '../../../test/kit/temporary-folder.ts';
import { pictureSize } from '../picture-size.ts';
import { createPreviews, drawable } from './previews.ts';

test('the timeline shows pictures in the size of its cards, and nobody decodes a giant', async () => {
  const folder = temporaryFolder();
  const previews = createPreviews(join(folder, 'previews'));
  const save = (name: string, bytes: Buffer) => {
    writeFileSync(join(folder, name), bytes);
    return join(folder, name);
  };
  const photo = save('photo.jpg', createCanvas(4000, 3000).toBuffer('image/jpeg'));
  mkdirSync(join(folder, 'previews'));
  utimesSync(save('previews/old.jpg', Buffer.from('')), 1, 1);
  const [preview, again] = await Promise.all([previews.of(photo), previews.of(photo)]);
  assert.deepEqual(pictureSize(readFileSync(preview!.path)), { width: 720, height: 540 });
  assert.deepEqual(again, preview);
  assert.deepEqual(await previews.of(photo), preview);
  assert.equal(readdirSync(join(folder, 'previews')).length, 1, 'the one of long ago is gone');

  const small = save('small.png', createCanvas(300, 200).toBuffer('image/png'));
  assert.deepEqual(await previews.of(small), { path: small, type: 'image/png' });

  // 16,000 × 16,000 points, of which the header alone is needed to see it.
  const giant = save('giant.png', createCanvas(1, 1).toBuffer('image/png'));
  const bytes = readFileSync(giant);
  bytes.writeUInt32BE(16_000, 16);
  bytes.writeUInt32BE(16_000, 20);
  writeFileSync(giant, bytes);
  for (const path of [giant, save('text.png', Buffer.from('text')), join(folder, 'none.png')])
    assert.deepEqual([await previews.of(path), await drawable(path)], [null, null], path);
});
