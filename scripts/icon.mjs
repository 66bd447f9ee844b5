// Draws the application's icon from the mark: white on a tile of ink, so that it shows on every taskbar.
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createCanvas, Path2D } from '@napi-rs/canvas';

const INK = '#204c96';
const SIZES = [16, 20, 24, 32, 40, 48, 64, 128, 256];
const mark = new Path2D(/ d="([^"]+)"/.exec(readFileSync('assets/mark.svg', 'utf8'))[1]);

function draw(size) {
  const canvas = createCanvas(size, size);
  const pen = canvas.getContext('2d');
  const margin = size < 64 ? 0 : size / 16; // small ones need every pixel
  const tile = size - 2 * margin;
  pen.fillStyle = INK;
  pen.beginPath();
  pen.roundRect(margin, margin, tile, tile, tile * 0.22);
  pen.fill();
  pen.fillStyle = '#ffffff';
  const scale = (tile * 0.72) / 24; // the mark lies on a grid of 24
  pen.translate((size - 24 * scale) / 2, (size - 24 * scale) / 2);
  pen.scale(scale, scale);
  pen.fill(mark);
  return canvas.toBuffer('image/png');
}

/** A Windows icon: a directory of 16 bytes for each size, then the pictures. */
function icon(pictures) {
  const head = Buffer.alloc(6 + 16 * pictures.length);
  head.writeUInt16LE(1, 2);
  head.writeUInt16LE(pictures.length, 4);
  let offset = head.length;
  pictures.forEach((picture, i) => {
    const entry = 6 + 16 * i;
    head.writeUInt8(SIZES[i] % 256, entry); // 0 stands for 256
    head.writeUInt8(SIZES[i] % 256, entry + 1);
    head.writeUInt16LE(1, entry + 4);
    head.writeUInt16LE(32, entry + 6);
    head.writeUInt32LE(picture.length, entry + 8);
    head.writeUInt32LE(offset, entry + 12);
    offset += picture.length;
  });
  return Buffer.concat([head, ...pictures]);
}

export function drawIcons(folder) {
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'icon.png'), draw(512));
  writeFileSync(join(folder, 'icon.ico'), icon(SIZES.map(draw)));
}
