/*
 * Finds where the drawings of a sheet lie at the plan's zoom, and turns them one by one into HTML.
 * The boxes are measured from the beginning of the sheet's cells and kept for each plan, so
 * drawing again at the same zoom needs no new geometry. Only when an object is drawn is the origin
 * taken off its box, which lets one box serve panes with different origins. What has no picture to
 * show gets a placeholder with an icon and captions.
 */
import { keptAt } from '../../../shared/maps.ts';
import { isDrawable } from '../../../shared/office/chart/chart.ts';
import type { ChartData } from '../../../shared/office/chart/data.ts';
import type { TextKey } from '../../../shared/texts.ts';
import { type Html, html } from '../../ui/html.ts';
import { type IconName, icon } from '../../ui/icons.ts';
import { t } from '../../ui/texts.ts';
import { chartPicture } from '../../viewer/chart-picture.ts';
import type { AnchorCell, CellRef, Drawing } from '../types.ts';
import { pointsToPx } from './fonts.ts';
import type { Box, Plan } from './plan.ts';
import type { Shown } from './shown.ts';

/** A picture, chart or shape at its place on the sheet. */
interface Placed {
  drawing: Drawing;
  box: Box;
  /** The cell that it's anchored to. */
  cell: CellRef;
}

/** They change with every plan, so also with the zoom. */
const places = new WeakMap<Plan, Placed[]>();

export const placeObjects = ({ sheet, plan }: Shown): Placed[] =>
  keptAt(places, plan, () =>
    sheet.drawings.map(drawing => {
      const { anchor } = drawing;
      // A drawing that is placed absolutely, or has no first cell, counts as anchored to the first
      // cell of the sheet.
      const { r, c } = (anchor.kind !== 'abs' && anchor.from) || { r: 0, c: 0 };
      return { drawing, box: boxOf(drawing, plan), cell: { r, c } };
    }),
  );

function boxOf({ anchor, sub }: Drawing, { geometry, zoom }: Plan): Box {
  const { colX, rowY, C, R, defColPx, defRowPx } = geometry;
  // Anchors may lie behind the last known edge; each further row or column then counts with the
  // usual size. With 10 columns of 64 px, column 12 begins at 640 + 2 × 64 = 768.
  const edge = (edges: Float64Array, count: number, usual: number, index: number) =>
    edges[Math.min(index, count)]! + Math.max(0, index - count) * usual;
  const place = ({ r, c, ro, co }: AnchorCell) => ({
    x: edge(colX, C, defColPx, c) + co,
    y: edge(rowY, R, defRowPx, r) + ro,
  });
  let [x, y, width, height] = [0, 0, 0, 0];
  if (anchor.kind === 'abs') [x, y] = [anchor.x, anchor.y];
  else if (anchor.from) ({ x, y } = place(anchor.from));
  // Only the kind "two" gets its size from a second cell. All of this is in pixels at 100 %; the
  // zoom comes last.
  if (anchor.kind !== 'two') [width, height] = [anchor.w, anchor.h];
  else if (anchor.to) {
    const end = place(anchor.to);
    [width, height] = [end.x - x, end.y - y];
  }
  // The fractions refer to the whole box, so the place must be moved before the size shrinks: x
  // 100 and width 200 with fx 0.25 and fw 0.5 give x 150 and width 100.
  if (sub) {
    [x, y] = [x + sub.fx * width, y + sub.fy * height];
    [width, height] = [width * sub.fw, height * sub.fh];
  }
  return {
    x: x * zoom,
    y: y * zoom,
    width: Math.max(1, width * zoom),
    height: Math.max(1, height * zoom),
  };
}

export function drawObject(shown: Shown, { drawing, box }: Placed, origin: { x: number; y: number }): Html {
  const { zoom } = shown.plan;
  const place = `inset-inline-start:${box.x - origin.x}px;top:${box.y - origin.y}px;width:${box.width}px;height:${box.height}px`;
  // The place ends without a semicolon, so a look must begin with one.
  const object = (content: Html, title = '', look = '', classes = '') =>
    html`<div class="xr-obj ${classes}" style="${place}${look}" title="${title}">${content}</div>`;
  switch (drawing.kind) {
    case 'pic': {
      const { src, name } = drawing;
      if (!src) return object(placeholder('image', [name || t('fm.xr.image')]), name);
      return object(html`<img src="${src}" alt="${name}" draggable="false" decoding="async">`, name);
    }
    case 'chart': {
      const name = drawing.title || drawing.name;
      const title = name ? `${t('fm.xr.chart')}: ${name}` : t('fm.xr.chart');
      const chart = shown.charts.putInto(drawing);
      return object(drawChart(chart, drawing.name, box, shown.book.env.theme, zoom), title);
    }
    case 'frame':
      return object(placeholder('layers', [t('fm.xr.shape')]));
  }
  const { text, fill, line, geom, conn } = drawing;
  // A level line has a box 1 px high, less than its stroke, so what stands out must stay visible.
  if (conn || /line|connector/i.test(geom))
    return object(
      html`<svg class="xr-line"><line x2="100%" y2="100%" stroke="${line ?? '#4472C4'}" stroke-width="1.5"/></svg>`,
      '',
      ';overflow:visible',
    );
  const look = [
    `font-size:${pointsToPx(11) * zoom}px`,
    fill && `background:${fill}`,
    line && `border:1px solid ${line}`,
    /ellipse/i.test(geom)
      ? 'border-radius:50%'
      : /round/i.test(geom) && `border-radius:${Math.round(8 * zoom)}px`,
    fill && isDark(fill) && 'color:#fff',
  ];
  return object(html`${text}`, '', `;${look.filter(Boolean).join(';')}`, 'xr-shape');
}

function isDark(color: string): boolean {
  // Colors not written as #RRGGBB count as white, thus not dark. #4472C4 gives about 110, below
  // 140, so its text turns white.
  const [, ...parts] = /^#(..)(..)(..)$/.exec(color) ?? [];
  const [r = 255, g = 255, b = 255] = parts.map(part => Number.parseInt(part, 16));
  return 0.299 * r + 0.587 * g + 0.114 * b < 140;
}

const placeholder = (sign: IconName, captions: string[]): Html =>
  html`<div class="xr-ph">${icon(sign)}${captions.map(caption => html`<span>${caption}</span>`)}</div>`;

/** The chart, or a note of its kind where it can't be drawn. */
function drawChart(chart: ChartData, name: string, box: Box, theme: string[], zoom: number): Html {
  const { chartType, title } = chart;
  if (isDrawable(chart)) return chartPicture(chart, box.width, box.height, theme, zoom);
  const kind = chartType && t(`fm.xr.ct.${chartType}` satisfies TextKey);
  const captions = [title || name || t('fm.xr.chart'), ...(kind ? [t('fm.xr.chartType', { x: kind })] : [])];
  return placeholder('chart-bar-big', captions);
}
