import assert from 'node:assert/strict';
import { test } from 'node:test';
import { notationOf } from './notation.ts';

test('what can be read in one way only tells how a copied list is written', () => {
  for (const [list, ...decimals] of [
    ['385.125\n1.250.000', ','],
    ['385,125\n1,250.5', '.'],
    ['385.125 đ\n(12,5)', ','],
    ['1,125\n12.34', '.'],
    ['1.250.000\n1,250,000', undefined],
    ['12,5\n12.34', undefined],
    ['12,500\n1.000\n2,375\n0,5', ','],
    // Sections have points everywhere, and some amounts have only two decimals.
    ['1.1\t385.125\n1.2\t1,125', undefined, undefined],
    ['12.34\t385.125', undefined, undefined],
    // No telephone or day does.
    ['098.765.4321\t385,000\n090.123.4560\t412,125', '.', '.'],
    ['05.01.2027\t0,500\t45,000\n06.01.2030\t1,500\t67,125', ',', ',', '.'],
    // Where both signs stand before three digits, the rounder amounts have groups.
    ['1,125\t385.125\n2,375\t45.000', ',', ','],
    ['3.125\t900,000\n410.500\t48,000', '.', '.'],
    ['410,500\t48.000', ',', ','],
    ['3.125\n410.5', '.'],
    ['12,5\t385.125\n12.34\t45.000', undefined, ','],
    ['92.500 ₫\n385.000đ\n420,000', undefined],
    // With one sign, a round amount speaks for its own column, and so does half a kilo.
    ['0.500\t45.000\n1.500\t67.125', '.', ','],
    ['12,500\t12,500\n0,5\t3,250', ',', '.'],
    ['12.5\t2.375\n0.75\t1.125', '.', '.'],
  ] as const) {
    const rows = list.split('\n').map(row => row.split('\t'));
    assert.deepEqual(
      notationOf(rows, '').map(({ decimal }) => decimal),
      decimals,
      list,
    );
  }
});
