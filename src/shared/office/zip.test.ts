import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { crc32 } from './crc32.ts';
import { buildPackage, openZip, pack, rewrite, type ZipError } from './zip.ts';

const bytes = (text: string) => new TextEncoder().encode(text);
const two = async () =>
  buildPackage([
    await pack({ name: 'word/document.xml' }, 'Xin chào'.repeat(1000)),
    await pack({ name: 'ảnh/' }, ''),
    await pack({ name: 'ảnh/một.bin' }, bytes('abc')),
  ]);

test('what was packed comes back, also under another letter case', async () => {
  const zip = openZip(await two());
  assert.deepEqual(
    zip.entries.map(entry => [entry.name, entry.isFolder]),
    [
      ['word/document.xml', false],
      ['ảnh/', true],
      ['ảnh/một.bin', false],
    ],
  );
  assert.equal(await zip.text(zip.entry('Word/Document.XML')!), 'Xin chào'.repeat(1000));
  assert.equal(zip.entry('ảnh/'), undefined);
  assert.equal(crc32(bytes('123456789')), 0xcbf43926);
});

test('a changed part leaves every other one as it lay there', async () => {
  const before = openZip(await two());
  const after = openZip(
    await rewrite(
      before,
      new Map([
        ['word/document.xml', 'mới'],
        ['ảnh/', null],
      ]),
    ),
  );
  assert.equal(await after.text(after.entry('word/document.xml')!), 'mới');
  assert.equal(after.entries.length, 2);
  assert.deepEqual(after.entry('ảnh/một.bin')!.packed, before.entry('ảnh/một.bin')!.packed);
});

test('packages from elsewhere open: with data descriptors, something in front, a comment behind', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'zip-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const path = join(folder, 'a.zip');
  // Python's writer puts sizes behind the content when it can't seek.
  const script = `
import sys, zipfile
class Pipe:
    def write(self, data): return sys.stdout.buffer.write(data)
    def flush(self): pass
with zipfile.ZipFile(Pipe(), 'w', zipfile.ZIP_DEFLATED) as z:
    z.comment = b'PK'
    with z.open('long.xml', 'w', force_zip64=True) as f: f.write(b'x' * 100000)
    z.writestr(zipfile.ZipInfo('stored.txt'), 'plain')
`;
  let packed: Buffer;
  try {
    packed = execFileSync('python3', ['-c', script]);
  } catch {
    return t.skip('Python is not installed');
  }
  writeFileSync(path, Buffer.concat([Buffer.from('in front'), packed]));
  const zip = openZip(readFileSync(path));
  assert.equal((await zip.text(zip.entry('long.xml')!)).length, 100_000);
  assert.equal(await zip.text(zip.entry('stored.txt')!), 'plain');
});

test('sizes are bounded, also where the package lies about them', async () => {
  const part = await pack({ name: 'bomb' }, new Uint8Array(1_000_000));
  const fault = (code: string) => (error: ZipError) => error.code === code;
  const honest = openZip(buildPackage([part]));
  await assert.rejects(honest.bytes(honest.entries[0]!, 999_999), fault('tooBig'));
  const liar = openZip(buildPackage([{ ...part, size: 5 }]), 1_500_000);
  await assert.rejects(liar.bytes(liar.entries[0]!, 100_000), fault('zipLimit'));
  assert.ok(liar.used < 500_000, 'it stopped early');
  await liar.bytes(liar.entries[0]!);
  await assert.rejects(liar.bytes(liar.entries[0]!), fault('zipLimit'));
});

test('damaged packages are refused with a word', async () => {
  const whole = await two();
  const at = whole.length - 22;
  for (const broken of [
    new Uint8Array(),
    bytes('not a package at all, only some text'),
    whole.subarray(0, whole.length - 30),
    whole.with(at + 16, 99),
    whole.with(at + 10, 200),
  ])
    assert.throws(() => openZip(broken), { code: 'damaged' });
  const torn = whole.slice();
  torn.fill(255, 60, 80);
  const zip = openZip(torn);
  await assert.rejects(zip.bytes(zip.entries[0]!), { code: 'damaged' });
});
