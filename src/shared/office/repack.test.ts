import assert from 'node:assert/strict';
import { test } from 'node:test';
import { constants, deflateRawSync, inflateRawSync } from 'node:zlib';
import { createRandom } from '../../../test/kit/random.ts';
import { crc32 } from './crc32.ts';
import { openPart, repack, type Splice, SplicedBytes } from './repack.ts';
import { pack } from './zip.ts';

const { random } = createRandom(5);

/** Rows much alike, with stretches between them that can't be compressed. */
function longPart(): Uint8Array {
  const pieces: Buffer[] = [];
  for (let r = 1; r < 12_000; r++) {
    pieces.push(Buffer.from(`<row r="${r}"><c r="A${r}"><v>${random(1e9)}</v></c></row>`));
    if (r % 5000 === 0) pieces.push(Buffer.from(Array.from({ length: 70_000 }, () => random(256))));
  }
  return new Uint8Array(Buffer.concat(pieces));
}

test('a changed part unpacks to what it should, however it was packed and wherever it changed', async () => {
  const bytes = longPart();
  const splice = (start: number, removed: number, added: number): Splice => ({
    start,
    end: start + removed,
    content: new Uint8Array(Buffer.from('mới'.repeat(added))),
  });
  const { length } = bytes;
  for (const [how, options] of [
    ['usual', {}],
    ['with codes that are known beforehand', { strategy: constants.Z_FIXED }],
    ['not compressed', { level: 0 }],
  ] as const)
    for (const [where, ...splices] of [
      ['nowhere'],
      ['at the beginning', splice(0, 5, 0)],
      ['at the end', splice(length, 0, 3)],
      ['in the middle', splice(length >> 1, 100, 40)],
      ['all over', ...Array.from({ length: 9 }, (_, i) => splice(i * 70_001, i % 3, random(90)))],
    ] as const) {
      const packed = new Uint8Array(deflateRawSync(bytes, options));
      const entry = {
        ...(await pack({ name: 'sheet.xml' }, 'x')),
        packed,
        isFolder: false,
        isEncrypted: false,
      };
      const part = openPart(entry, 1e9);
      assert.ok(Buffer.from(part.bytes).equals(bytes), how);
      assert.throws(() => openPart(entry, 100_000), /damaged/); // it declares less than it holds
      const content = new SplicedBytes(part.bytes, splices);
      const wanted = Buffer.concat([...content]);
      const changed = await repack(entry, part.blocks, content);
      const what = `${how}, changed ${where}`;
      assert.ok(inflateRawSync(changed.packed).equals(wanted), what);
      assert.deepEqual([changed.size, changed.crc], [wanted.length, crc32(wanted)], what);
      assert.ok(changed.packed.length < packed.length * 1.01 + 2000, what);
    }
});
