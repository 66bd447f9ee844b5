/** A part of a template that is full of tags without an end, beside one of twice its size. */
import { performance } from 'node:perf_hooks';
import { scanXml, type TemplateKind } from '../../src/shared/office/placeholders.ts';

const SIZE = 300_000;

function timeOf(kind: TemplateKind, piece: string, size: number): number {
  const xml = piece.repeat(size / piece.length);
  const times = Array.from({ length: 15 }, () => {
    const start = performance.now();
    scanXml(xml, kind);
    return performance.now() - start;
  });
  return Math.min(...times);
}

for (const [kind, piece] of [
  ['xlsx', '<rPh>'],
  ['xlsx', '<si><t>{{'],
  ['docx', '<w:t>{{a'],
  ['docx', '<w:p><w:t>{{a</w:t>'],
] as const) {
  const once = timeOf(kind, piece, SIZE);
  const twice = timeOf(kind, piece, 2 * SIZE);
  console.log(
    `Scanning 300 kB of ${piece}`.padEnd(44),
    `${once.toFixed(1)} ms`.padStart(10),
    `   goal < 50 ms   twice as much takes ${(twice / once).toFixed(1)} times as long (goal: 2)`,
  );
}
