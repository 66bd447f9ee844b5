import { type Html, html } from '../../ui/html.ts';
import { cellKey, inRange } from '../reader/references.ts';
import { type Border, type BorderSide, CELL, type ConditionalLook, type Range } from '../types.ts';
import { drawContent, marginOf, type Own } from './content.ts';
import { stronger } from './looks.ts';
import { type Shown, wholeCell } from './shown.ts';

/** What a cell is drawn on. */
export interface Ground {
  /** The place of the sheet that is 0. */
  x: number;
  /** The columns that its text may reach. */
  span: Range;
  /** Letters have it, and are black, unless something else is said. */
  font: string;
}

/**
 * The cell in its row, or all that is merged with it, whose first one it is. Null when the empty grid says as much. Each
 * further element or rule costs time, and hundreds of cells are drawn at once.
 */
export function drawCell(shown: Shown, r: number, c: number, ground: Ground): Html | null {
  const { sheet, looks, plan } = shown;
  const at = sheet.cells.find(r, c);
  const typed = shown.typed(r, c);
  const style = looks.style(r, c, at);
  const condition = looks.condition(r, c);
  const table = looks.table(r, c);
  const comment = sheet.comments.has(cellKey(r, c));
  const hasFilter = !!table?.filterBtn || isFilterHead(sheet.autoFilter, r, c);
  const area = wholeCell(shown, { r, c });
  const isMerged = area.r1 > area.r0 || area.c1 > area.c0;
  const hasText = typed === undefined ? at >= 0 && sheet.cells.type(at) !== CELL.empty : typed !== '';
  const isConditional =
    condition && (condition.fill || condition.border || condition.scale || condition.bar || condition.icon);
  const hasTableLook = table && (table.fill || table.borderB || table.borderT);
  if (!(hasText || style.hasBox || isConditional || hasTableLook || comment || hasFilter || isMerged))
    return null;
  const box = plan.box(area);
  if (box.width <= 0 || box.height <= 0) return null;

  const edges = edgesOf(shown, area);
  const width = (side: BorderSide | undefined) => edgeWidth(side, plan.zoom);
  // The first column and row have the edge before them on the line of the one before.
  const [dl, dt] = [edges.l ? 1 : 0, edges.t ? 1 : 0];
  const fill = condition?.scale ?? condition?.fill ?? style.fill ?? table?.fill;
  const { d: diagonal, du, dd } = looks.borders(r, c);
  const own: Own = {
    r,
    c,
    at,
    style,
    condition,
    isMerged,
    hasFilter,
    isBold: !!table?.bold,
    color: table?.color,
    ...box,
    left: dl - width(edges.l),
    top: dt - width(edges.t),
    endEdge: width(edges.r),
    bottomEdge: width(edges.b),
  };
  const background = [
    condition?.bar && dataBar(condition.bar, own, sheet.view.rightToLeft, plan.zoom),
    typeof fill === 'string' ? fill : (fill?.css ?? fill?.bg),
    !fill && isMerged && sheet.view.grid && paper(edges, sheet.view.rightToLeft),
  ].filter(Boolean);
  const look = [
    // What lies on the fill lies under the text.
    diagonal && 'isolation:isolate',
    `inset-inline-start:${box.x - ground.x - dl}px`,
    dt && `top:${-dt}px`,
    `width:${box.width + dl}px;height:${box.height + dt}px`,
    background.length > 0 && `background:${background.join()}`,
    ...(['l', 'r', 't', 'b'] as const).map(
      side => edges[side] && `${SIDES[side]}:${width(edges[side])}px ${edges[side].css} ${edges[side].color}`,
    ),
  ];
  const content = hasText || condition?.icon ? drawContent(shown, own, ground) : null;
  const link = sheet.links.get(cellKey(r, c));
  const title = link && [link.tooltip, link.target || link.location].filter(Boolean).join('\n');
  const classes = ['xr-c', content?.classes, typed !== undefined && 'xr-ed', link && 'xr-link'];
  return html`<div class="${classes.filter(Boolean).join(' ')}" style="${[...look, ...(content?.look ?? [])].filter(Boolean).join(';')}"${
    title && html` title="${title}"`
  }>${diagonals({ d: diagonal, du, dd }, plan.zoom)}${content?.markup}${comment && commentMark(edges.r, plan.zoom)}${hasFilter && filterButton(plan.zoom)}</div>`;
}

/** Merged cells have no grid lines inside them, but keep the one at their end and the one below. */
const paper = ({ r, b }: Border, isBackwards: boolean) =>
  `linear-gradient(#fff,#fff) ${isBackwards ? 'right' : 'left'} top/calc(100% - ${r ? 0 : 1}px) calc(100% - ${b ? 0 : 1}px) no-repeat`;

const isFilterHead = (filter: Range | null, r: number, c: number) =>
  !!filter && r === filter.r0 && inRange(filter, r, c);

const SIDES = {
  l: 'border-inline-start',
  r: 'border-inline-end',
  t: 'border-top',
  b: 'border-bottom',
};

/** Each line is drawn once: by the cell at its left or above it, if that one draws anything. */
function edgesOf({ looks, plan, sheet }: Shown, { r0, c0, r1, c1 }: Range): Border {
  const own = looks.borders(r0, c0);
  const [left, right] = [plan.columnBefore(c0), plan.columnBehind(c1)];
  const [above, below] = [plan.rowAbove(r0), plan.rowBelow(r1)];
  const draws = (r: number, c: number) => looks.hasBox(r, c) && !sheet.merges.at(r, c);
  const last = { r: c1 > c0 ? looks.borders(r0, c1).r : own.r, b: r1 > r0 ? looks.borders(r1, c0).b : own.b };
  // A neighbour draws its own line beside a cell that draws none, and a wide one would be seen twice.
  const edges: Border = draws(r0, c0)
    ? { r: stronger(last.r, looks.borders(r0, right).l), b: stronger(last.b, looks.borders(below, c0).t) }
    : last;
  if (own.l && !draws(r0, left)) edges.l = own.l;
  if (own.t && !draws(above, c0)) edges.t = own.t;
  return edges;
}

function edgeWidth(side: BorderSide | undefined, zoom: number): number {
  if (!side) return 0;
  const width = Math.max(1, Math.round(side.w * Math.min(1.5, Math.max(0.75, zoom))));
  return side.css === 'double' ? Math.max(3, width) : width;
}

function diagonals({ d, du, dd }: Border, zoom: number): Html | false {
  if (!d) return false;
  const line = (from: string, to: string) =>
    html`<line x1="0" y1="${from}" x2="100%" y2="${to}" stroke="${d.color}" stroke-width="${edgeWidth(d, zoom)}"/>`;
  return html`<svg class="xr-dg">${du && line('100%', '0')}${dd && line('0', '100%')}</svg>`;
}

function dataBar(
  { pct, color }: NonNullable<ConditionalLook['bar']>,
  own: Own,
  isBackwards: boolean,
  zoom: number,
) {
  const p = marginOf(zoom);
  const width = Math.max(0, Math.round(pct * (own.width - 1 - 2 * p)));
  const height = Math.max(0, own.height - 1 - 2 * p);
  const [start, end] = isBackwards ? ['right', 'left'] : ['left', 'right'];
  const colors = `linear-gradient(to ${end},${color},color-mix(in srgb,${color} 30%,#fff))`;
  return `${colors} ${start} ${own.left + p}px top ${own.top + p}px/${width}px ${height}px no-repeat`;
}

const commentMark = (edge: BorderSide | undefined, zoom: number) =>
  html`<i class="xr-cm" style="inset-inline-end:${edge ? 0 : 1}px;border-width:${Math.max(3, Math.round(5 * zoom))}px"></i>`;

function filterButton(zoom: number): Html {
  const size = Math.max(10, Math.round(15 * zoom));
  return html`<i class="xr-fb" style="width:${size}px;height:${size}px;--arrow:${Math.max(3, Math.round(size / 4))}px"></i>`;
}
