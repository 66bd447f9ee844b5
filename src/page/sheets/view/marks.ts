import { html } from '../../ui/html.ts';
import { render } from '../../ui/render.ts';
import { isSame } from '../reader/references.ts';
import type { Range } from '../types.ts';
import type { DrawnPane } from './drawn-pane.ts';
import { type Box, isHidden, type Plan } from './plan.ts';
import type { Selection } from './selection.ts';
import { type Shown, validationAt, wholeCell } from './shown.ts';

/** Marks are no longer than what is seen of them. */
const BEYOND = 20;

/** Shows in a pane what is selected, and what was copied. */
export function drawMarks(pane: DrawnPane, shown: Shown, { range, active }: Selection, copied: Range | null) {
  const { plan } = shown;
  if (isHidden(pane.pane)) return;
  const cell = wholeCell(shown, active);
  const [whole, own] = [plan.box(range), plan.box(cell)];
  const isSingle = isSame(range, cell);
  // A wide line lies on the grid's and below it: right above stand the dots of "ạ".
  const mark = (classes: string, box: Box, line = 2) => {
    const seen = near(box, pane, plan);
    return html`<div class="xr-sel ${classes}" style="inset-inline-start:${seen.x - 1}px;top:${seen.y - 1}px;width:${seen.width + 1}px;height:${seen.height + line}px"></div>`;
  };
  const { x, y } = pane.origin;
  const size = Math.max(14, Math.round(17 * plan.zoom));
  const validation = validationAt(shown, active);
  render(
    pane.marks,
    html`
      ${!isSingle && html`${tinted(near(whole, pane, plan), { x: own.x - x, y: own.y - y, width: own.width, height: own.height })}${mark('xr-rg', whole, 1)}`}
      ${mark('xr-ac', own)}
      ${copied && mark('xr-cp', plan.box(copied))}
      <div class="xr-hd" style="inset-inline-start:${whole.x + whole.width - x - 4}px;top:${whole.y + whole.height - y - 4}px"></div>
      ${
        validation?.type === 'list' &&
        !validation.noDrop &&
        html`<div class="xr-dd" data-list style="inset-inline-start:${own.x + own.width - x + 1}px;top:${own.y + own.height - y - size}px;width:${size}px;height:${size}px"></div>`
      }`,
  );
}

/** The part of a box that can be seen in a pane, in the pane's own coordinates. */
function near(box: Box, { pane, range, origin }: DrawnPane, plan: Plan): Box {
  const seen = plan.box(range ?? pane.span);
  const cut = (start: number, length: number, from: number, room: number) => {
    const first = Math.max(start, from - BEYOND);
    return [first, Math.max(0, Math.min(start + length, from + room + BEYOND) - first)] as const;
  };
  const [x, width] = cut(box.x, box.width, seen.x, seen.width);
  const [y, height] = cut(box.y, box.height, seen.y, seen.height);
  return { x: x - origin.x, y: y - origin.y, width, height };
}

/** The tint leaves out the active cell. */
function tinted(area: Box, hole: Box) {
  const [left, top] = [hole.x - area.x, hole.y - area.y];
  const [right, bottom] = [left + hole.width, top + hole.height];
  const points = [
    ...['0 0', '100% 0', '100% 100%', '0 100%', '0 0'],
    ...[`${left}px ${top}px`, `${left}px ${bottom}px`, `${right}px ${bottom}px`, `${right}px ${top}px`],
    `${left}px ${top}px`,
  ];
  return html`<div class="xr-sel xr-tint" style="inset-inline-start:${area.x}px;top:${area.y}px;width:${area.width}px;height:${area.height}px;clip-path:polygon(evenodd,${points.join()})"></div>`;
}
