/*
 * Turns a tree of VML into the `Drawing` that `shape.ts` describes, with everything measured in
 * pixels. The first known shape gives the size and, if its position is absolute, the placement.
 * From there `readShape` and `readGroup` call each other down through nested groups, handing each
 * member a box already counted from the corner of the whole drawing. So the result is one flat
 * list in the order of the source, without any groups.
 */
import { toPx } from '../lengths.ts';
import type { Xml } from '../xml.ts';
import {
  type Box,
  type Drawing,
  ellipse,
  type Placement,
  rectangle,
  rounded,
  type Shape,
  type TextBox,
} from './shape.ts';

type Style = Map<string, string>;
const readStyle = (node: Xml): Style =>
  new Map(
    (node.attr('style') ?? '').split(';').map(pair => {
      // Only the first colon divides, so a value may hold more of them.
      const colon = pair.indexOf(':');
      return [pair.slice(0, colon).trim().toLowerCase(), pair.slice(colon + 1).trim()] as const;
    }),
  );

/**
 * The anchors matter: a `shapetype`, which only defines a shape, must not match.
 */
const SHAPES = /^(shape|rect|roundrect|oval|line|polyline|group|image)$/;

/** The drawings of older versions of Word, which also stand for embedded objects. */
export function readVml(pict: Xml): Drawing | null {
  const top = pict.kids().find(kid => SHAPES.test(kid.name));
  if (!top) return null;
  const style = readStyle(top);
  const line = top.name === 'line' ? lineBox(top, (x, y) => [toPx(x), toPx(y)]) : undefined;
  const width = line?.width || toPx(style.get('width'));
  const height = line?.height || toPx(style.get('height'));
  const shapes = readShape(top, { x: 0, y: 0, width, height }, line?.path);
  const placement = style.get('position') === 'absolute' ? readPlacement(top, style) : undefined;
  // The shapes start at 0, so the distance of a line's ends from the origin has to move the whole
  // drawing instead.
  if (placement && line) {
    placement.x.offset = (placement.x.offset ?? 0) + line.x;
    placement.y.offset = (placement.y.offset ?? 0) + line.y;
  }
  return { width, height, shapes, placement };
}

function readPlacement(shape: Xml, style: Style): Placement {
  const side = (name: string, margin: string, edge: string, usual: string) => {
    const align = style.get(`mso-position-${name}`);
    const from = style.get(`mso-position-${name}-relative`) ?? usual;
    // A named side wins over distances; "absolute" says that the distances count.
    if (align && align !== 'absolute') return { from, align };
    return { from, offset: toPx(style.get(margin)) + toPx(style.get(edge)) };
  };
  const wrap = shape.kid('wrap')?.attr('type');
  // Without a type of wrapping the text ignores the drawing; a type with no counterpart here, such
  // as "tight", becomes "square".
  return {
    x: side('horizontal', 'margin-left', 'left', 'column'),
    y: side('vertical', 'margin-top', 'top', 'paragraph'),
    wrap: wrap === 'topAndBottom' ? wrap : wrap && wrap !== 'none' ? 'square' : 'none',
    layer: toPx(style.get('z-index')),
  };
}

/** A line has two ends in place of a box. */
function lineBox(line: Xml, place: (x?: string, y?: string) => [number, number]) {
  const end = (name: string) => place(...((line.attr(name) ?? '0,0').split(',') as [string, string]));
  const [[x1, y1], [x2, y2]] = [end('from'), end('to')];
  // The ends may come in any order. From 30,10 to 10,50 the box lies at 10,10 and measures 20 by
  // 40, and the path is "M20 0L0 40".
  const [x, y] = [Math.min(x1, x2), Math.min(y1, y2)];
  const path = `M${x1 - x} ${y1 - y}L${x2 - x} ${y2 - y}`;
  // A level or upright line still gets one pixel of thickness; with 0, `readVml` would take the
  // size from the style.
  return { x, y, width: Math.max(1, Math.abs(x2 - x1)), height: Math.max(1, Math.abs(y2 - y1)), path };
}

function readShape(node: Xml, box: Box, linePath?: string): Shape[] {
  if (node.name === 'group') return readGroup(node, box);
  const style = readStyle(node);
  const flip = style.get('flip') ?? '';
  const shape: Shape = {
    ...box,
    rotate: Number.parseFloat(style.get('rotation') ?? '0') || 0,
    flipX: flip.includes('x'),
    flipY: flip.includes('y'),
    path: linePath || outline(node, box),
    ...readColors(node),
    text: readText(node, style),
  };
  // `readText` leaves the colour of letters empty, and it is set here, while the shape's own fill
  // is still known. An opacity of "32768f" gives 50%. Then fill and line go, so that only the
  // letters are seen.
  if (shape.text?.letters) {
    const fill = node.kid('fill');
    // Of a gradient the second colour: many begin with white.
    const solid = color(fill?.attr('color2'), shape.fill ?? 'black');
    // A watermark lets the text be read.
    const opacity = fill?.attr('opacity') ? fraction(fill.attr('opacity')) : 1;
    shape.text.letters.color = `color-mix(in srgb, ${solid} ${100 * opacity}%, transparent)`;
    shape.fill = shape.line = undefined;
  }
  const image = node.kid('imagedata');
  if (image) {
    const cut = (side: string) => fraction(image.attr(`crop${side}`));
    shape.picture = {
      id: image.attr('id') ?? '',
      alt: node.attr('alt') ?? image.attr('title'),
      crop: [cut('left'), cut('top'), cut('right'), cut('bottom')],
    };
    shape.fill = undefined;
  }
  return [shape];
}

/** "6554f" counts 65536ths. */
const fraction = (text: string | undefined) =>
  text?.endsWith('f') ? Number.parseFloat(text) / 65_536 : Number(text) || 0;

function readGroup(group: Xml, box: Box): Shape[] {
  // Zero counts as missing too, which keeps the scale from dividing by 0.
  const pair = (name: string, usual: number) =>
    (group.attr(name) ?? '').split(',').map(part => Number.parseFloat(part) || usual) as [number, number?];
  const [left, top = 0] = pair('coordorigin', 0);
  // A single number holds for both directions.
  const [across, down = across] = pair('coordsize', 1000);
  const [scaleX, scaleY] = [box.width / across, box.height / down];
  return group.kids().flatMap(kid => {
    if (!SHAPES.test(kid.name)) return [];
    const place = (x?: string, y?: string): [number, number] => [toPx(x) * scaleX, toPx(y) * scaleY];
    // The origin is scaled like the members, so the two can be subtracted. In a group 200 pixels
    // wide with 1000 units across, an origin of 100 and a left of 300 give 60 - 20 = 40 pixels
    // from the group's edge.
    const from = place(String(left), String(top));
    if (kid.name === 'line') {
      // The ends are scaled before the box is made, so the least size of 1 is in pixels, not in
      // units of the group.
      const line = lineBox(kid, place);
      return readShape(kid, { ...line, x: box.x + line.x - from[0], y: box.y + line.y - from[1] }, line.path);
    }
    const style = readStyle(kid);
    const [x, y] = place(style.get('left'), style.get('top'));
    const [width, height] = place(style.get('width'), style.get('height'));
    return readShape(kid, { x: box.x + x - from[0], y: box.y + y - from[1], width, height });
  });
}

/** Numbers of the built-in shapes that aren't rectangles. */
const BUILT_IN: Record<string, (width: number, height: number) => string> = {
  2: rounded,
  3: ellipse,
  20: (width, height) => `M0 0L${width} ${height}`,
  32: (width, height) => `M0 0L${width} ${height}`,
};
/**
 * "#_x0000_t75" gives "75"; without a type the empty text finds no entry in `BUILT_IN`, and
 * `outline` falls back to a rectangle.
 */
const builtIn = (node: Xml) => /_t(\d+)$/.exec(node.attr('type') ?? '')?.[1] ?? '';

function outline(node: Xml, { width, height }: Box): string {
  if (node.name === 'oval') return ellipse(width, height);
  // A missing or zero size of the corners becomes 0.2 of the shorter side.
  if (node.name === 'roundrect') return rounded(width, height, fraction(node.attr('arcsize')) || 0.2);
  return (BUILT_IN[builtIn(node)] ?? rectangle)(width, height);
}

/**
 * A missing value isn't off: fill and line are there unless something denies them.
 */
const isOff = (value: string | undefined) => /^(f|false|0)$/.test(value ?? '');
/** Colours may carry their place in a palette behind them. */
const color = (text: string | undefined, usual: string) => {
  // "#4472c4 [3204]" becomes "#4472c4". What is neither hexadecimal nor a plain word gives way to
  // the usual colour, as the result is put into CSS.
  const name = (text ?? '').replace(/\s*\[.*$/, '').trim();
  return /^(#[\da-f]{3,8}|[a-z]+)$/i.test(name) ? name : usual;
};

function readColors(node: Xml): Pick<Shape, 'fill' | 'line'> {
  const type = builtIn(node);
  const isBare = node.name === 'image' || type === '75' || !!node.kid('imagedata');
  const isLine = node.name === 'line' || type === '20' || type === '32';
  const stroke = node.kid('stroke');
  // Pictures turn the rule around: they get a line only if `stroked` is written out.
  const isStroked =
    !isOff(node.attr('stroked')) && !isOff(stroke?.attr('on')) && (!isBare || node.attr('stroked'));
  const isFilled = !isLine && !isBare && !isOff(node.attr('filled')) && !isOff(node.kid('fill')?.attr('on'));
  return {
    fill: isFilled ? color(node.attr('fillcolor'), 'white') : undefined,
    line: isStroked
      ? {
          color: color(node.attr('strokecolor'), 'black'),
          width: Math.max(0.75, toPx(node.attr('strokeweight'), 1)),
          dashed: !/^(solid)?$/.test(stroke?.attr('dashstyle') ?? ''),
        }
      : undefined,
  };
}

function readText(node: Xml, style: Style): TextBox | undefined {
  const frame = { insets: [9.6, 4.8, 9.6, 4.8] as TextBox['insets'], align: 'top' as TextBox['align'] };
  const letters = node.kid('textpath');
  // Letters go before a text box. They carry no `content`, so `Drawings` makes no table for them.
  if (letters?.attr('string'))
    return {
      ...frame,
      insets: [0, 0, 0, 0],
      align: 'middle',
      letters: { text: letters.attr('string')!, color: '' },
    };
  const box = node.kid('textbox');
  const content = box?.kid('txbxContent')?.inner;
  // Empty content still counts as a text box; only a missing one means that the shape has no text.
  if (content === undefined) return undefined;
  const insets = (box!.attr('inset') ?? '').split(',');
  frame.insets = frame.insets.map((usual, i) => toPx(insets[i], usual)) as TextBox['insets'];
  const anchor = style.get('v-text-anchor') ?? '';
  // Compound values count by the word in them, so "middle-center" is "middle"; all others stay at
  // the top.
  if (/middle|bottom/.test(anchor)) frame.align = anchor.includes('middle') ? 'middle' : 'bottom';
  return { ...frame, content, grows: readStyle(box!).get('mso-fit-shape-to-text') === 't' };
}
