import assert from 'node:assert/strict';
import { test } from 'node:test';
import { oldVietnameseFont } from './old-vietnamese.ts';

for (const [font, stored, read] of [
  ['.VnTimeH', 'S¾c lÖnh', 'SẮC LỆNH'],
  ['.VnTime', 'Céng hoµ x· héi chñ nghÜa ViÖt Nam', 'Cộng hoà xã hội chủ nghĩa Việt Nam'],
  ['.VnTime', 'đã gõ lại – “tốt”', 'đã gõ lại – “tốt”'],
  ['VNI-Times', 'Coäng hoøa xaõ hoäi chuû nghóa Vieät Nam', 'Cộng hòa xã hội chủ nghĩa Việt Nam'],
  ['VNI-Helve', 'ÑÖÔØNG NGUYEÃN HUEÄ, Lyù Töï Troïng', 'ĐƯỜNG NGUYỄN HUỆ, Lý Tự Trọng'],
] as const)
  test(`${font}: ${read}`, () => assert.equal(oldVietnameseFont(font)?.decode(stored), read));

test('other fonts hold Unicode', () => assert.equal(oldVietnameseFont('Times New Roman'), null));
