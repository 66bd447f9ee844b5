/*
 * Reads the layout of a worksheet: default sizes, columns, protection and view. `readFrame` writes
 * them into the sheet that it is given, and `readView` builds the record of the view from its node
 * alone. Missing elements lead to defaults, and sizes and frozen panes are held within limits.
 */
import { bool, int, kid, kids, num, type XmlElement } from '../../../shared/office/xml-tree.ts';
import type { Sheet, ViewRecord } from '../types.ts';
import { LIM } from './limits.ts';
import { COLS, cellOf, sqrefRanges } from './references.ts';

type Node = XmlElement | undefined;
const clamp = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value));
/**
 * Undefined means that the file gives no size. A size of 0 stays 0, and a negative one becomes 0.
 */
function sizeIn(text: string | undefined, most: number): number | undefined {
  const size = num(text, undefined);
  return size && clamp(size, 0, most);
}

/** How the sheet is laid out and seen. */
export function readFrame(worksheet: Node, sheet: Sheet) {
  const format = kid(worksheet, 'sheetFormatPr')?.a;
  sheet.fmtPr = {
    defaultRowHeight: sizeIn(format?.get('defaultRowHeight'), LIM.rowHeight),
    defaultColWidth: sizeIn(format?.get('defaultColWidth'), LIM.columnWidth),
    baseColWidth: sizeIn(format?.get('baseColWidth'), LIM.columnWidth),
    zeroHeight: bool(format?.get('zeroHeight'), false),
    customHeight: bool(format?.get('customHeight'), false),
  };
  sheet.cols = kids(kid(worksheet, 'cols'), 'col')
    .slice(0, COLS)
    .map(({ a }) => {
      // The file counts columns from 1, the sheet from 0: 2 to 4 becomes 1 to 3. Without `max`,
      // the entry covers one column.
      const first = Math.max(1, int(a.get('min'), 1));
      // A hidden column counts as fixed, too; a custom width that is marked as best fit doesn't.
      const hidden = bool(a.get('hidden'), false);
      return {
        min: first - 1,
        max: Math.min(COLS, int(a.get('max'), first)) - 1,
        width: sizeIn(a.get('width'), LIM.columnWidth),
        isFixed: hidden || (bool(a.get('customWidth'), false) && !bool(a.get('bestFit'), false)),
        hidden,
        style: int(a.get('style'), 0),
      };
    })
    .sort((a, b) => a.min - b.min);
  sheet.isProtected = bool(kid(worksheet, 'sheetProtection')?.a.get('sheet'), false);
  sheet.view = readView(kid(kid(worksheet, 'sheetViews'), 'sheetView'));
}

export function readView(node: Node): ViewRecord {
  const a = node?.a;
  const pane = kid(node, 'pane')?.a;
  // A pane that is only split, not frozen, isn't kept.
  const frozen = pane?.get('state')?.startsWith('frozen') ? pane : undefined;
  // Each pane may have its own selection. The one of the active pane counts, or else the last.
  const selections = kids(node, 'selection');
  const selection =
    selections.find(({ a }) => a.get('pane') === pane?.get('activePane')) ?? selections.at(-1);
  // A zoom out of range isn't clamped but dropped: 500 gives 100, not 400.
  const zoom = int(a?.get('zoomScale'), 100);
  return {
    grid: bool(a?.get('showGridLines'), true),
    headers: bool(a?.get('showRowColHeaders'), true),
    zeros: bool(a?.get('showZeros'), true),
    zoom: zoom >= 10 && zoom <= 400 ? zoom : 100,
    fr: clamp(int(frozen?.get('ySplit'), 0), 0, 10_000),
    fc: clamp(int(frozen?.get('xSplit'), 0), 0, 1000),
    top: cellOf(a?.get('topLeftCell')),
    paneTop: cellOf(frozen?.get('topLeftCell')),
    active: cellOf(selection?.a.get('activeCell')),
    sqref: sqrefRanges(selection?.a.get('sqref'))[0] ?? null,
    rightToLeft: bool(a?.get('rightToLeft'), false),
  };
}
