import assert from 'node:assert/strict';
import { test } from 'node:test';
import { editsOf } from '../../../../test/kit/cell-edits.ts';
import { afterMove } from '../formula/moved.ts';
import { cellKey, decodeCell, decodeRange, refOf } from '../reader/references.ts';
import type { Book } from '../types.ts';
import { followersOf } from './cut.ts';

const SHEETS = ['Quỹ', 'Tổng hợp'];
const book = {
  sheets: SHEETS.map(name => ({ name })),
  definedNames: [{ name: 'Thuế', local: -1, ref: 'Quỹ!$H$1' }],
} as Book;

/** A cell, with its sheet unless that's the first one. */
function placeAt(text: string) {
  const [ref, sheet] = text.split('!').reverse() as [string, string?];
  return { sheet: sheet ? SHEETS.indexOf(sheet) : 0, ...decodeCell(ref) };
}
const moveOf = (from: string, to: string) => ({ sheet: 0, area: decodeRange(from)!, to: placeAt(to) });

/** What other formulas are after a move, and which of them lose something. */
function followed(from: string, to: string, formulas: Record<string, string>) {
  const places = Object.entries(formulas).map(([ref, text]) => ({ ...placeAt(ref), text }));
  const edits = editsOf({
    source: sheet => ({
      value: () => ({ t: 'z', v: null }),
      formula: (r, c) =>
        places.find(place => place.sheet === sheet && cellKey(place.r, place.c) === cellKey(r, c))?.text ??
        '',
      format: () => 'General',
      arrayRange: () => null,
      isLocked: r => r === 98,
    }),
  });
  const { followers, left } = followersOf(moveOf(from, to), places, edits, book);
  return [
    ...followers.map(({ r, c, edit }) => `${refOf(r, c)} ${edit.raw}`),
    ...left.map(({ r, c }) => `${refOf(r, c)} ?`),
  ].join(', ');
}

test('formulas follow cells that are moved, or it is known which lose them', () => {
  for (const [why, from, to, formulas, expected] of [
    [
      'what reads a total goes with it, in other sheets, too',
      ...(['A12:F12', 'A14'] as const),
      { G2: 'D12*2', 'Tổng hợp!B2': 'SUM(Quỹ!$D$12,B5)', 'Tổng hợp!B3': 'D12' },
      'G2 =D14*2, B2 =SUM(Quỹ!$D$14;B5)',
    ],
    ['a whole column is read where it is now', 'D4:D11', 'H4', { D12: 'SUM(D4:D11)' }, 'D12 =SUM(H4:H11)'],
    [
      'a list with a new row in its middle is longer',
      'A8:F11',
      'A9',
      { G1: 'SUM(D4:D11)' },
      'G1 =SUM(D4:D12)',
    ],
    ['and shorter without one', 'A8:F11', 'A7', { G1: 'SUM(D4:D11)' }, 'G1 =SUM(D4:D10)'],
    ['within a list nothing changes', 'D5', 'D7', { D12: 'SUM(D4:D11)' }, ''],
    ['a total that loses an amount is named', 'D11', 'D13', { D12: 'SUM(D4:D11)', D20: 'SUM(D:D)' }, 'D12 ?'],
    ['so is one that reads it by a name', 'H1', 'H3', { D12: 'D4*Thuế' }, 'D12 ?'],
    ['and one that nobody may change', 'D5', 'E5', { C99: 'D5' }, 'C99 ?'],
    ['each row reads its own amounts', 'C5', 'C6', { D5: 'B5*C5', D6: 'B6*C6', D7: 'SUM(D2:D6)' }, ''],
    ['no amount counts twice', 'C5', 'C6', { D7: 'C5+C6' }, ''],
    ['what is overwritten reads nothing any more', 'C5', 'C6', { C6: 'C5' }, ''],
    [
      'another sheet',
      'D5:D6',
      'Tổng hợp!A1',
      { E1: 'SUM(D5:D6)', 'Tổng hợp!B1': 'Quỹ!D6' },
      "E1 =SUM('Tổng hợp'!A1:A2), B1 =A2",
    ],
  ] as const)
    assert.equal(followed(from, to, formulas), expected, why);
});

test('a formula that is moved reads on what it has read', () => {
  for (const [formula, from, to, expected] of [
    ['F10+D11-E11', 'A11:F11', 'A13', 'F10+D13-E13'],
    ['F10+D11*Kho!A1', 'A11:F11', 'Tổng hợp!A1', 'Quỹ!F10+D1*Kho!A1'],
    ['"D11"&D11', 'A11:F11', 'A13', '"D11"&D13'],
  ] as const) {
    const move = moveOf(from, to);
    assert.equal(afterMove(formula, move, book, 0, move.to.sheet), expected);
  }
});
