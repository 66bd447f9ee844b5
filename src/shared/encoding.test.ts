import assert from 'node:assert/strict';
import { test } from 'node:test';
import { effort } from '../../test/kit/process-costs.ts';
import { decodeText } from './encoding.ts';

const hex = (text: string) => Uint8Array.from(Buffer.from(text, 'hex'));
const wide = (text: string, size: 2 | 4, isLittle: boolean) =>
  Uint8Array.from(
    [...text].flatMap(sign => {
      const bytes = Array.from({ length: size }, (_, i) => (sign.codePointAt(0)! >> (8 * i)) & 255);
      return isLittle ? bytes : bytes.reverse();
    }),
  );

for (const [why, data, text] of [
  ['UTF-16 with its mark', wide('\ufeffTên,Số', 2, true), 'Tên,Số'],
  ['UTF-16 without a mark', wide('Ngày,Số tiền\r\n01,500', 2, true), 'Ngày,Số tiền\n01,500'],
  ['UTF-16 of the other order', wide('Ngày,Số tiền', 2, false), 'Ngày,Số tiền'],
  ['UTF-32', wide('Tên,Số', 4, true), 'Tên,Số'],
  [
    'UTF-8 with a broken sign',
    hex('c4916fcc81e1bb87c3a1c3a0c3a2c3aac3b4c3b3c3b2c3a3c3b5ff'),
    'đóệáàâêôóòãõ\ufffd',
  ],
  [
    'Vietnamese of old spreadsheets',
    hex('4e67fdf5cc69206ce2f270206269ead2753a20f061de206b79ec'),
    'Người lập biểu: đã ký',
  ],
  [
    'Portuguese of old spreadsheets',
    hex('52656c6174f372696f206465207369747561e7e36f'),
    'Relatório de situação',
  ],
  ['Thai of old spreadsheets', hex('c3d2c2a7d2b9a1d2c3bbc3d0aad8c1'), 'รายงานการประชุม'],
  ['Russian', hex('cff0e8e2e5f22c20e2f1e5ec20f1eef2f0f3e4ede8eae0ec'), 'Привет, всем сотрудникам'],
  ['Japanese', hex('a5b3a5f3a5bda1bca5eb'), 'コンソール'],
  ['Japanese names', hex('96bc914f2c944e97ee0a8db293a191be98592c3330'), '名前,年齢\n佐藤太郎,30'],
  ['French', hex('72e970e974e9746974696f6e'), 'répététition'],
] as const)
  test(`reads ${why}`, () => assert.equal(decodeText(data).normalize(), text.normalize()));

test('a picture that is called a text is decoded in time', () => {
  assert.ok(effort(() => decodeText(new Uint8Array(200_000).fill(0xff))) < 5000);
});
