/*
 * Builds two small metafiles byte by byte, has a browser page draw them, and compares a pixel from
 * either half of the picture. Both hold a damaged record before the shape, which must not keep the
 * shape from appearing. The same EMF then serves with many oversized bitmaps added, and cut off
 * before anything is drawn.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { withoutBrowser } from '../../../../test/kit/browser.ts';
import { openDemo } from '../../../../test/kit/demo.ts';

declare const ui: any;

const words = (...values: number[]) => [...new Uint8Array(Int16Array.from(values).buffer)];
const longs = (...values: number[]) => [...new Uint8Array(Uint32Array.from(values).buffer)];
const RED = 0x0000ff;

/** A red left half in a field of 200 to 100, and a record that ends too early. */
const emfRecord = (type: number, ...content: number[]) => [...longs(type, content.length + 8), ...content];
const EMF = [
  ...emfRecord(1, ...longs(0, 0, 199, 99, 0, 0, 20_000, 10_000, 0x464d4520, 0x10000, 0, 0, 0, 0, 0, 0)),
  ...longs(200, 100, 200, 100, 0),
];
// `emfRecord` counted 72 bytes, but the 20 with the device's size belong to the header as well.
// With 92 the next record is found where it starts.
EMF.splice(4, 4, ...longs(EMF.length));
EMF.push(
  ...emfRecord(39, ...longs(1, 0, RED, 0)),
  ...emfRecord(37, ...longs(1)),
  ...emfRecord(37, ...longs(0x80000008)), // no pen
  ...emfRecord(86, ...longs(0, 0, 0, 0, 9999)),
  ...emfRecord(86, ...longs(0, 0, 0, 0, 4), ...words(0, 0, 100, 0, 100, 100, 0, 100)),
  ...emfRecord(14),
);

/**
 * Here the size counts units of 16 bits, including the six bytes of size and type.
 */
const wmfRecord = (type: number, ...content: number[]) => [
  ...longs((content.length + 6) / 2),
  ...words(type),
  ...content,
];
const WMF = [
  ...[...longs(0x9ac6cdd7), ...words(0, 0, 0, 200, 100, 96, 0, 0, 0)],
  ...[...words(1, 9, 0x300), ...longs(0), ...words(2), ...longs(0), ...words(0)],
  ...wmfRecord(0x2fa, ...words(5, 0, 0), ...longs(0)),
  ...wmfRecord(0x2fc, ...words(0), ...longs(RED), ...words(0)),
  ...[...wmfRecord(0x12d, ...words(0)), ...wmfRecord(0x12d, ...words(1))],
  ...wmfRecord(0x324, ...words(9999)),
  ...wmfRecord(0x41b, ...words(100, 100, 0, 0)),
  ...wmfRecord(0),
];

test('metafiles become pictures', { skip: withoutBrowser }, async t => {
  const page = await openDemo(t, ['viewer/metafile/metafile.ts']);
  for (const [name, bytes] of Object.entries({ EMF, WMF })) {
    const colors = await page.evaluate(async bytes => {
      const picture = await createImageBitmap(await ui.drawMetafile(Uint8Array.from(bytes), 40, 20));
      const canvas = new OffscreenCanvas(picture.width, picture.height).getContext('2d')!;
      canvas.drawImage(picture, 0, 0);
      // The picture is 80 by 40, twice the size asked for, and red up to x = 40: 10 lies in the
      // red half, 70 in the white one.
      return [10, 70].map(x => [...canvas.getImageData(x, 20, 1, 1).data.slice(0, 3)]);
    }, bytes);
    assert.deepEqual(
      colors,
      [
        [255, 0, 0],
        [255, 255, 255],
      ],
      name,
    );
  }
  // Each of these would take 144 MB.
  const empty = emfRecord(
    114,
    ...longs(...Array(19).fill(0), 108, 40, 148, 0, 6000, 6000),
    ...longs(40, 6000, 6000),
    ...words(1, 32),
    ...longs(...Array(6).fill(0)),
  );
  // The last 8 bytes are the end record, behind which nothing would be read. The bitmaps stay
  // below the limit of pixels, and are refused because they have no bits.
  const bytes = [...EMF.slice(0, EMF.length - 8), ...Array(300).fill(empty).flat()];
  assert.ok(await page.evaluate(bytes => ui.drawMetafile(Uint8Array.from(bytes), 40, 20), bytes));

  // 120 bytes reach just past the record that makes the brush, so no shape is drawn.
  const nothing = await page.evaluate(
    bytes => ui.drawMetafile(Uint8Array.from(bytes), 40, 20),
    EMF.slice(0, 120),
  );
  assert.equal(nothing, null);
});
