import { type Html, html } from '../../ui/html.ts';
import { append } from '../../ui/render.ts';
import { cellKey, inRange } from '../reader/references.ts';
import type { Border, BorderSide, ConditionalLook, Range } from '../types.ts';
import { drawContent, type Own } from './content.ts';
import { marginOf } from './fit.ts';
import { stronger } from './looks.ts';
import { isEmpty, type Shown, wholeCell } from './shown.ts';

/** What a cell is drawn on. */
export interface Ground {
  /** The place of the sheet that is 0. */
  x: number;
  /** Letters have it, and are black, unless something else is said. */
  font: string;
}

/** A cell as it is drawn. What differs from another one is easily told. */
export interface Cell {
  classes: string;
  look: string;
  title: string;
  /** Most hold nothing but a text. */
  text: string;
  marks: Html;
}
const NOTHING = html``;

/**
 * The cell in its row, or all that is merged with it, whose first one it is. Null when the empty grid says as much. Each
 * further element or rule costs time, and hundreds of cells are drawn at once.
 */
export function drawCell(shown: Shown, r: number, c: number, ground: Ground): Cell | null {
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
  const hasText = !isEmpty(shown, r, c, at);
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
    isHead: !!table?.bold,
    color: table?.color,
    ...box,
    left: dl - width(edges.l),
    top: dt - width(edges.t),
    endEdge: width(edges.r),
    bottomEdge: width(edges.b),
  };
  let background = condition?.bar ? dataBar(condition.bar, own, sheet.view.rightToLeft, plan.zoom) : '';
  const color = typeof fill === 'string' ? fill : (fill?.css ?? fill?.bg);
  if (color) background += `${background && ','}${color}`;
  else if (isMerged && sheet.view.grid)
    background += `${background && ','}${paper(edges, sheet.view.rightToLeft)}`;

  let look = `inset-inline-start:${box.x - ground.x - dl}px;width:${box.width + dl}px;height:${box.height + dt}px`;
  if (dt) look += `;top:${-dt}px`;
  if (diagonal) look += ';isolation:isolate'; // what lies on the fill lies under the text
  if (background) look += `;background:${background}`;
  for (const side of EACH_SIDE) {
    const edge = edges[side];
    if (edge) look += `;${SIDES[side]}:${width(edge)}px ${edge.css} ${edge.color}`;
  }
  let classes = 'xr-c';
  const content = hasText || condition?.icon ? drawContent(shown, own, ground) : null;
  if (content) {
    classes += content.classes;
    look += content.look;
  }
  if (typed !== undefined) classes += ' xr-ed';
  const marks =
    diagonal || content?.mark || comment || hasFilter
      ? html`${diagonal && diagonals({ d: diagonal, du, dd }, plan.zoom)}${content?.mark}${comment && commentMark(edges.r, plan.zoom)}${hasFilter && filterButton(plan.zoom)}`
      : NOTHING;
  const link = sheet.links.get(cellKey(r, c));
  if (link) classes += ' xr-link';
  const title = link ? [link.tooltip, link.target || link.location].filter(Boolean).join('\n') : '';
  return { classes, look, title, text: content?.text ?? '', marks };
}

export const cellHtml = ({ classes, look, title, text, marks }: Cell): Html =>
  html`<div class="${classes}" style="${look}"${title && html` title="${title}"`}>${text}${marks}</div>`;

/** Makes the element of one cell that of another. Much is mostly the same, above all down a column. */
export function reshape(element: HTMLElement, old: Cell, { classes, look, title, text, marks }: Cell) {
  if (classes !== old.classes) element.className = classes;
  if (look !== old.look) element.style.cssText = look;
  if (title !== old.title) element.title = title;
  if (marks.text !== old.marks.text || !text !== !old.text) {
    element.textContent = '';
    append(element, html`${text}${marks}`);
  } else if (text !== old.text) (element.firstChild as Text).data = text;
}

/** Merged cells have no grid lines inside them, but keep the one at their end and the one below. */
const paper = ({ r, b }: Border, isBackwards: boolean) =>
  `linear-gradient(#fff,#fff) ${isBackwards ? 'right' : 'left'} top/calc(100% - ${r ? 0 : 1}px) calc(100% - ${b ? 0 : 1}px) no-repeat`;

const isFilterHead = (filter: Range | null, r: number, c: number) =>
  !!filter && r === filter.r0 && inRange(filter, r, c);

const EACH_SIDE = ['l', 'r', 't', 'b'] as const;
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

function diagonals({ d, du, dd }: Border & { d: BorderSide }, zoom: number): Html {
  const line = (from: string, to: string) =>
    html`<line x1="0" y1="${from}" x2="100%" y2="${to}" stroke="${d.color}" stroke-width="${edgeWidth(d, zoom)}"/>`;
  return html`<svg class="xr-dg">${du && line('100%', '0')}${dd && line('0', '100%')}</svg>`;
}

function dataBar(
  { pct, start: from = 0, isNegative, color }: NonNullable<ConditionalLook['bar']>,
  own: Own,
  isBackwards: boolean,
  zoom: number,
) {
  const p = marginOf(zoom);
  const room = own.width - 1 - 2 * p;
  const width = Math.max(0, Math.round(pct * room));
  const height = Math.max(0, own.height - 1 - 2 * p);
  const [start, end] = isBackwards ? ['right', 'left'] : ['left', 'right'];
  const colors = `linear-gradient(to ${isNegative ? start : end},${color},color-mix(in srgb,${color} 30%,#fff))`;
  return `${colors} ${start} ${own.left + p + Math.round(from * room)}px top ${own.top + p}px/${width}px ${height}px no-repeat`;
}

const commentMark = (edge: BorderSide | undefined, zoom: number) =>
  html`<i class="xr-cm" style="inset-inline-end:${edge ? 0 : 1}px;border-width:${Math.max(3, Math.round(5 * zoom))}px"></i>`;

function filterButton(zoom: number): Html {
  const size = Math.max(10, Math.round(15 * zoom));
  return html`<i class="xr-fb" style="width:${size}px;height:${size}px;--arrow:${Math.max(3, Math.round(size / 4))}px"></i>`;
}
