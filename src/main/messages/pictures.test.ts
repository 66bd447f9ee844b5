import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createCanvas, loadImage } from '@napi-rs/canvas';
import { blackPng } from '../../../test/kit/black-png.ts';
import { temporaryFolder } from '../../../test/kit/temporary-folder.ts';
import { pictureSize } from '../picture-size.ts';
import { cropToAvatarDataUrl, makeThumbnail } from './pictures.ts';

/** Red on the left, blue on the right, and a transparent strip on top. */
function picture(width: number, height: number) {
  const canvas = createCanvas(width, height);
  const context = canvas.getContext('2d');
  context.fillStyle = '#f00';
  context.fillRect(0, height / 4, width / 2, height);
  context.fillStyle = '#00f';
  context.fillRect(width / 2, height / 4, width / 2, height);
  return canvas;
}
const onDisk = (bytes: Uint8Array) => {
  const folder = temporaryFolder();
  writeFileSync(join(folder, 'picture'), bytes);
  return join(folder, 'picture');
};
/** What was made of a picture: its size, and the colours at the given places. */
async function drawn(dataUrl: string | null, ...places: [number, number][]) {
  const image = await loadImage(dataUrl!);
  const canvas = createCanvas(image.width, image.height);
  const context = canvas.getContext('2d');
  context.drawImage(image, 0, 0);
  const colour = ([x, y]: [number, number]) =>
    [...context.getImageData(x, y, 1, 1).data.subarray(0, 3)].map(part => Math.round(part / 51)).join('');
  return [image.width, image.height, ...places.map(colour)];
}

test('every format tells its size before it is decoded', async () => {
  const canvas = picture(300, 200);
  // Its head says 10 × 10, but a browser draws the first frame, which stands behind two colours and a comment.
  const gif = Buffer.from('4749463839610a000a00800000000000ffffff21fe012c002c000000002c01c80000', 'hex');
  const bmp = Buffer.from('424d000000000000000000000000280000002c01000038ffffff', 'hex');
  const lossless = Buffer.from(
    '52494646000000005745425056503 84c000000002f2bc1310000'.replace(' ', ''),
    'hex',
  );
  // A reader that looks for a length behind its first mark finds another size in the comment.
  const marked = Buffer.alloc(66_000, 0xff);
  marked.write('ffd8ff01ffe0ffff', 'hex');
  marked.write('ffc0001108000a000a', 65_508, 'hex');
  marked.write('ffc000110800c8012c', 65_541, 'hex');
  const extended = Buffer.from('5249464600000000574542505650385800000000000000002b0100c70000', 'hex');
  for (const [format, bytes] of Object.entries({
    png: canvas.toBuffer('image/png'),
    jpeg: canvas.toBuffer('image/jpeg'),
    webp: await canvas.encode('webp', 80),
    gif,
    bmp,
    lossless,
    extended,
    marked,
  }))
    assert.deepEqual(pictureSize(bytes), { width: 300, height: 200 }, format);
  for (const bytes of ['', '\x89PNG', '\xff\xd8\xff\xe0', '\xff\xd8\xff\xff\xff\xff', '<svg/>'])
    assert.equal(pictureSize(Buffer.from(bytes, 'latin1')), null, bytes);
});

test('a preview is 320 wide, an avatar the centre square; what is transparent turns light grey', async () => {
  const path = onDisk(picture(800, 400).toBuffer('image/png'));
  assert.deepEqual(await drawn(await makeThumbnail(path), [10, 100], [310, 100], [10, 10]), [
    320,
    160,
    '500',
    '005',
    '444',
  ]);
  assert.deepEqual(await drawn(await cropToAvatarDataUrl(path), [2, 100], [126, 100]), [
    128,
    128,
    '500',
    '005',
  ]);
});

test('a picture that claims too much is not decoded', async () => {
  for (const [why, bytes] of [
    ['81 million pixels in 12 kB', blackPng(9000)],
    ['a preview of 320 times 320,000', picture(1, 1000).toBuffer('image/png')],
    ['no picture', Buffer.from('text')],
  ] as const)
    assert.equal(await makeThumbnail(onDisk(bytes)), null, why);
  assert.equal(await makeThumbnail('/no/such/file'), null);
  assert(await makeThumbnail(onDisk(blackPng(1000))));
});
