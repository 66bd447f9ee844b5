/*
 * Turns the drawing of a worksheet or chartsheet into a flat list of pictures, charts, shapes and
 * other frames. `loadDrawing` goes through the anchors and hands the children of each to
 * `collectShape`, which descends into groups and pushes what it finds into one shared array.
 * Everything is awaited in turn, so the list keeps the order of the file. An item in a group also
 * carries its place as fractions of the outermost group, because the anchor tells only where that
 * group lies.
 */
import { NO_CHART, readChart } from '../../../shared/office/chart/data.ts';
import { schemeOrRgb } from '../../../shared/office/theme.ts';
import { bool, find, findAll, kid, num, type XmlElement } from '../../../shared/office/xml-tree.ts';
import { chartFmt } from '../numbers/codes.ts';
import { formatNumber } from '../numbers/format.ts';
import type { Anchor, AnchorCell, Drawing } from '../types.ts';
import type { OpenBook } from './book.ts';
import { LIM } from './limits.ts';
import type { Relationships } from './package.ts';
import { pictureSource } from './pictures.ts';

type Node = XmlElement | undefined;

/** EMU, the unit of drawings. */
const EMU_PX = 9525;
/**
 * 952500 EMU are 100 pixels.
 */
const px = (value: string | undefined) => num(value, 0) / EMU_PX;

/** Pictures, charts and shapes of a drawing part, in their order. */
export async function loadDrawing(book: OpenBook, path: string): Promise<Drawing[]> {
  const tree = await book.pkg.tree(path);
  const rels = await book.pkg.rels(path);
  const found: Drawing[] = [];
  // Without a root there is nothing to walk, and the list stays empty.
  for (const node of (find(tree, 'wsDr') ?? tree)?.k ?? []) {
    if (found.length >= LIM.drawings) break;
    const anchor = anchorPos(node);
    // Children such as `from` and `to` are passed on as well; they match no kind in `collectShape`
    // and add nothing.
    if (anchor)
      for (const item of node.k) await collectShape(item, { anchor, group: null, found, rels, book });
  }
  return found;
}

/**
 * A chartsheet has no cells, only a reference to a drawing: its id leads through the relationships
 * to the part that `loadDrawing` reads.
 */
export async function loadChartsheet(book: OpenBook, path: string): Promise<Drawing[]> {
  const drawing = find(await book.pkg.tree(path), 'drawing');
  const own = drawing && (await book.pkg.rels(path)).get(drawing.a.get('id') ?? '')?.path;
  return own ? loadDrawing(book, own) : [];
}

/**
 * Null for a node that isn't one of the three kinds of anchor, which makes `loadDrawing` skip it.
 */
function anchorPos(node: XmlElement): Anchor | null {
  const cell = (name: string): AnchorCell | null => {
    const place = kid(node, name);
    const value = (part: string) => num(kid(place, part)?.t, 0);
    // A missing corner stays null, so it can't be confused with the first cell, whose column and
    // row are 0.
    return place
      ? { c: value('col'), co: value('colOff') / EMU_PX, r: value('row'), ro: value('rowOff') / EMU_PX }
      : null;
  };
  const extent = kid(node, 'ext')?.a;
  const size = { w: px(extent?.get('cx')), h: px(extent?.get('cy')) };
  const place = kid(node, 'pos')?.a;
  if (node.n === 'twoCellAnchor') return { kind: 'two', from: cell('from'), to: cell('to') };
  if (node.n === 'oneCellAnchor') return { kind: 'one', from: cell('from'), ...size };
  return node.n === 'absoluteAnchor'
    ? { kind: 'abs', x: px(place?.get('x')), y: px(place?.get('y')), ...size }
    : null;
}

/**
 * In the units of the file, not in pixels: only ratios of boxes are used, so the unit cancels out.
 */
interface Box {
  x: number;
  y: number;
  w: number;
  h: number;
}
/** Where a group lies, and the coordinates that its members have for the same area. */
interface Group {
  /**
   * In the coordinates of the group around this one, if there is one.
   */
  box: Box;
  inner: Box;
  outer: Group | null;
}
/**
 * Handed down through the groups. Copies differ in `group` alone and share the array `found`, so
 * members at any depth land in the same list.
 */
interface Surroundings {
  anchor: Anchor;
  group: Group | null;
  found: Drawing[];
  rels: Relationships;
  book: OpenBook;
}

/**
 * Returns early for a hidden item, so a hidden group takes its members with it.
 */
async function collectShape(item: XmlElement, around: Surroundings): Promise<void> {
  // The element with the name differs by kind, as `nvPicPr` or `nvSpPr`, hence the search by
  // prefix.
  const about = kid(
    item.k.find(({ n }) => n.startsWith('nv')),
    'cNvPr',
  )?.a;
  if (bool(about?.get('hidden'), false)) return;
  if (item.n === 'grpSp') {
    // A group without a complete transform is passed over: its members are placed as if they stood
    // in the group around it.
    const group = groupOf(kid(kid(item, 'grpSpPr'), 'xfrm'), around.group) ?? around.group;
    for (const member of item.k) await collectShape(member, { ...around, group });
    return;
  }
  const { anchor, rels, book } = around;
  // A graphic frame has its transform directly, the other kinds have it in `spPr`.
  const sub = placeInGroup(kid(item, 'xfrm') ?? kid(kid(item, 'spPr'), 'xfrm'), around.group);
  const placed = sub ? { anchor, sub } : { anchor };
  const name = about?.get('name') ?? '';
  if (item.n === 'pic') {
    const path = rels.get(find(item, 'blip')?.a.get('embed') ?? '')?.path;
    const src = path ? await pictureSource(book.pkg, path, sizeOf(kid(item, 'spPr'))) : null;
    around.found.push({ ...placed, kind: 'pic', name: about?.get('descr') || name, src });
  } else if (item.n === 'graphicFrame') {
    const chart = find(item, 'chart');
    if (chart) around.found.push({ ...placed, kind: 'chart', name, ...(await chartOf(chart, rels, book)) });
    else around.found.push({ ...placed, kind: 'frame', name });
  } else if (item.n === 'sp' || item.n === 'cxnSp')
    around.found.push({ ...placed, kind: 'shape', ...readShape(item, book) });
}

/** In pixels; cells may give the object another one. */
function sizeOf(look: Node) {
  const size = kid(kid(look, 'xfrm'), 'ext')?.a;
  // `px` gives 0 for a missing size, so `||` is needed here to reach the usual one.
  return { width: px(size?.get('cx')) || 400, height: px(size?.get('cy')) || 300 };
}

/**
 * Null unless both place and size are there. `least` replaces a size of 0: groups pass 1, since
 * their inner size is a divisor, and items pass 0, so that a level line keeps its height of 0.
 */
function boxOf(transform: Node, offset: string, extent: string, least: number): Box | null {
  const [place, size] = [kid(transform, offset)?.a, kid(transform, extent)?.a];
  return place && size
    ? {
        x: num(place.get('x'), 0),
        y: num(place.get('y'), 0),
        w: num(size.get('cx'), 0) || least,
        h: num(size.get('cy'), 0) || least,
      }
    : null;
}

function groupOf(transform: Node, outer: Group | null): Group | null {
  const box = boxOf(transform, 'off', 'ext', 1);
  const inner = boxOf(transform, 'chOff', 'chExt', 1);
  return box && inner && { box, inner, outer };
}

/** As fractions of the outermost group, whose place the anchor gives. */
function placeInGroup(transform: Node, group: Group | null) {
  const own = group && boxOf(transform, 'off', 'ext', 0);
  if (!own) return undefined;
  let { x, y, w, h } = own;
  let outermost = group.box;
  // From the innermost group outwards: each turn changes the coordinates of a group's members into
  // those in which the group itself is placed.
  for (let at: Group | null = group; at; at = at.outer) {
    const { box, inner } = at;
    const [wide, high] = [box.w / inner.w, box.h / inner.h];
    // With a box at x 100, 200 wide, and an inner area at x 0, 400 wide, a member at x 100, 80
    // wide, comes to x 150, 40 wide. If no other group is around, that makes `fx` 0.25 and `fw`
    // 0.2.
    [x, y, w, h] = [box.x + (x - inner.x) * wide, box.y + (y - inner.y) * high, w * wide, h * high];
    outermost = box;
  }
  return {
    fx: (x - outermost.x) / outermost.w,
    fy: (y - outermost.y) / outermost.h,
    fw: w / outermost.w,
    fh: h / outermost.h,
  };
}

async function chartOf(chart: XmlElement, rels: Relationships, book: OpenBook) {
  const path = rels.get(chart.a.get('id') ?? '')?.path ?? '';
  // A frame without its chart still shows where one is.
  const part = await book.pkg.tree(path, LIM.chart).catch(() => undefined);
  const { env } = book;
  const asText = (value: number, code: string) => formatNumber(value, chartFmt(code), env);
  return part ? readChart(part, env.theme, asText) : NO_CHART;
}

function readShape(item: XmlElement, { env }: OpenBook) {
  const conn = item.n === 'cxnSp';
  const look = kid(item, 'spPr');
  const outline = kid(look, 'ln');
  // Runs of a paragraph are joined without a gap, paragraphs with a line break.
  const text = [...findAll(find(item, 'txBody'), 'p')]
    .map(paragraph => [...findAll(paragraph, 't')].map(({ t }) => t).join(''))
    .join('\n')
    .trim();
  let fill = kid(look, 'noFill') ? null : schemeOrRgb(kid(look, 'solidFill'), env.theme);
  let line: string | null = null;
  // A connector whose outline names no usable colour is drawn black, as it would otherwise vanish;
  // other shapes then have no line.
  if (outline && !kid(outline, 'noFill'))
    line = schemeOrRgb(kid(outline, 'solidFill'), env.theme) ?? (conn ? '#000000' : null);
  // The style is asked only when the shape has no fill, line or text of its own. A connector takes
  // just the line from it.
  if (!fill && !line && !text) {
    // Unless the shape says that it has none.
    const style = kid(item, 'style');
    if (!conn && !kid(look, 'noFill')) fill = schemeOrRgb(kid(style, 'fillRef'), env.theme);
    if (!kid(outline, 'noFill')) line = schemeOrRgb(kid(style, 'lnRef'), env.theme);
  }
  return { text, fill, line, geom: kid(look, 'prstGeom')?.a.get('prst') ?? '', conn };
}
