/** What formulas read after cells were moved. */
import { isRange, parseA1Ref, stringifyA1Ref, type Token, tokenize, tokenTypes } from '@borgar/fx/xlsx';
import { decodeRange, inRange, touches } from '../reader/references.ts';
import type { Book, CellRef, Range } from '../types.ts';
import { indexOfSheet, namedFormula } from './names.ts';

export interface Place {
  sheet: number;
  area: Range;
}
/** Cells that go elsewhere together. */
export interface Move extends Place {
  /** Where the first of them goes. */
  to: CellRef & { sheet: number };
}

export const stepOf = ({ area, to }: Move) => ({ dr: to.r - area.r0, dc: to.c - area.c0 });
export const isWithin = (a: Range, b: Range) => inRange(b, a.r0, a.c0) && inRange(b, a.r1, a.c1);

export function shifted({ r0, c0, r1, c1 }: Range, move: Move): Place {
  const { dr, dc } = stepOf(move);
  return { sheet: move.to.sheet, area: { r0: r0 + dr, c0: c0 + dc, r1: r1 + dr, c1: c1 + dc } };
}

/** A range whose last rows go down by one is longer then, as long as none gets in between. */
function ends(first: number, last: number, from: number, to: number, step: number): [number, number] {
  const [isFirst, isLast] = [from <= first, to >= last];
  const count = isFirst ? to - first + 1 : last - from + 1;
  const by = count >= Math.abs(step) ? step : 0;
  return [isFirst ? first + by : first, isLast ? last + by : last];
}

/** Where a place lies after a move. */
function placeAfter(place: Place, move: Move): Place {
  const { sheet, area } = place;
  const from = move.area;
  if (sheet !== move.sheet || !touches(area, from)) return place;
  if (isWithin(area, from)) return shifted(area, move);
  const { dr, dc } = stepOf(move);
  const { r0, c0, r1, c1 } = area;
  const isAcross = !dc && from.c0 <= c0 && from.c1 >= c1 && (from.r0 <= r0 || from.r1 >= r1);
  const isAlong = !dr && from.r0 <= r0 && from.r1 >= r1 && (from.c0 <= c0 || from.c1 >= c1);
  if (sheet !== move.to.sheet || !(isAcross || isAlong)) return place;
  const [top, bottom] = isAcross ? ends(r0, r1, from.r0, from.r1, dr) : [r0, r1];
  const [left, right] = isAlong ? ends(c0, c1, from.c0, from.c1, dc) : [c0, c1];
  return { sheet, area: { r0: top, c0: left, r1: bottom, c1: right } };
}

type Names = Pick<Book, 'sheets' | 'definedNames'>;

/** A place in a formula of a sheet; null for names, and for other workbooks. */
function placeIn(token: Token, sheet: number, book: Names) {
  const found = isRange(token) ? parseA1Ref(token.value) : undefined;
  const area = found && decodeRange(token.value);
  if (!area || !('range' in found) || found.workbookName) return null;
  const { sheetName, range } = found;
  const place: Place = { sheet: sheetName ? indexOfSheet(book, sheetName) : sheet, area };
  return place.sheet < 0 ? null : { place, range, isNamed: !!sheetName };
}

/** Also those that names stand for. */
export const placesIn = (formula: string, sheet: number, book: Names): Place[] =>
  tokenize(formula).flatMap(token => {
    const isName = token.type === tokenTypes.REF_NAMED;
    const meant = isName && namedFormula(book.definedNames, token.value, sheet);
    return (meant ? tokenize(meant) : [token]).flatMap(token => placeIn(token, sheet, book)?.place ?? []);
  });

/** A formula that goes on with what it has read. It may stand in another sheet now, too. */
export const afterMove = (formula: string, move: Move, book: Names, sheet: number, now = sheet): string =>
  tokenize(formula)
    .map(token => {
      const found = placeIn(token, sheet, book);
      const after = found && placeAfter(found.place, move);
      const isSame = after === found?.place;
      if (!after || (isSame && (found.isNamed || now === sheet))) return token.value;
      const { r0: top, c0: left, r1: bottom, c1: right } = after.area;
      return stringifyA1Ref({
        sheetName: after.sheet === now ? '' : book.sheets[after.sheet]!.name,
        range: isSame ? found.range : { ...found.range, top, left, bottom, right },
      });
    })
    .join('');
