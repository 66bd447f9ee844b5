/*
 * Turns the XML of a drawing into plain shapes in pixels, with a placement if it is anchored
 * instead of standing in the line. The size of the frame becomes the box of the outermost shape;
 * groups divide their box among their members and call the shape reader again, so nested groups
 * work by recursion. Form, fill, outline and text are read per shape, where a shape's own
 * properties go before those of its style. Colours come out as CSS text, with theme colours as
 * variables.
 */
import type { Xml } from '../xml.ts';
import { diagramText } from './diagram.ts';
import {
  type Box,
  type Drawing,
  ellipse,
  type Placement,
  type Position,
  polygon,
  rectangle,
  rounded,
  type Shape,
} from './shape.ts';

/**
 * An inch has 914400 of these units and 96 CSS pixels, which makes 9525 to a pixel.
 */
const EMU = 9525;
const px = (value: number | undefined) => (value ?? 0) / EMU;

/** The drawings of Word 2007 and later. `diagrams` has the pictures of diagrams by their ids. */
export function readDrawingMl(drawing: Xml, diagrams: ReadonlyMap<string, Xml>): Drawing | null {
  const frame = drawing.kid('inline') ?? drawing.kid('anchor');
  const extent = frame?.kid('extent');
  const data = frame?.kid('graphic/graphicData');
  if (!extent || !data) return null;
  const box = { x: 0, y: 0, width: px(extent.num('cx')), height: px(extent.num('cy')) };
  const alt = frame!.kid('docPr')?.attr('descr');
  // A diagram is only a reference here. If its stored drawing is known, that is read in its place;
  // if not, the reference itself becomes a picture with an id.
  const shapes = data
    .kids()
    .flatMap(node => readShape(diagrams.get((node.name === 'relIds' && node.attr('dm')) || '') ?? node, box));
  // `readPicture` sets no description, so each picture in the drawing gets that of the frame.
  for (const { picture } of shapes) if (picture) picture.alt ??= alt;
  return {
    width: box.width,
    height: box.height,
    shapes,
    placement: frame!.name === 'anchor' ? readPlacement(frame!) : undefined,
  };
}

function readPlacement(anchor: Xml): Placement {
  // Newer programs know a share of the page, as on Word's own covers; for the others it stands there as a length.
  const parts = anchor
    .kids()
    .flatMap(kid => (kid.name === 'AlternateContent' ? (kid.kid('Fallback')?.kids() ?? []) : [kid]));
  const position = (name: string, simple: string): Position => {
    const at = parts.find(part => part.name === name);
    // An attribute and a child share this name: the attribute says whether the child's coordinates
    // count, and then they win over everything else.
    const simplePos = anchor.says('simplePos') && anchor.kid('simplePos');
    if (simplePos) return { from: 'page', offset: px(simplePos.num(simple)) };
    // An alignment goes before an offset. The offset is text in EMU: 914400 gives 96 pixels.
    const align = at?.kid('align')?.text;
    const offset = Number(at?.kid('posOffset')?.text ?? 0);
    return { from: at?.attr('relativeFrom') ?? 'page', ...(align ? { align } : { offset: px(offset) }) };
  };
  // The kind of wrapping is the name of a child. Tight and through wrapping count as `square`
  // below, a missing one as `none`.
  const wrap = anchor.kids().find(({ name }) => name.startsWith('wrap'))?.name;
  // Taking off 2 ** 31 puts drawings behind the text below zero while they keep their order among
  // themselves; the layer ends up as a z-index.
  return {
    x: position('positionH', 'x'),
    y: position('positionV', 'y'),
    wrap: wrap === 'wrapTopAndBottom' ? 'topAndBottom' : !wrap || wrap === 'wrapNone' ? 'none' : 'square',
    layer: (anchor.num('relativeHeight') ?? 0) - (anchor.says('behindDoc') ? 2 ** 31 : 0),
  };
}

/** `box` is where the shape lies; a group shares it out among its own. */
function readShape(node: Xml, box: Box): Shape[] {
  switch (node.name) {
    case 'wgp':
    case 'grpSp':
    case 'spTree':
    case 'wpc':
      return readGroup(node, box);
    case 'pic':
      // A picture has no style to fall back on and loses its fill, but keeps an outline of its
      // own.
      return [{ ...readForm(node.kid('spPr'), undefined, box), fill: undefined, picture: readPicture(node) }];
    case 'wsp':
    case 'sp':
    case 'cxnSp': {
      const shape = readForm(node.kid('spPr'), node.kid('style'), box);
      const content = node.kid('txbx/txbxContent')?.inner;
      const body = node.kid('txBody');
      // Diagram shapes have their text properties inside the body and need converting; Word's text
      // boxes have them beside it, and their content is taken as it is.
      if (body) shape.text = { content: diagramText(body), ...readTextFrame(body.kid('bodyPr')) };
      else if (content !== undefined) shape.text = { content, ...readTextFrame(node.kid('bodyPr')) };
      if (shape.text) shape.text.color = readStyleColor(node.kid('style/fontRef'));
      return [shape];
    }
    case 'chart':
    case 'relIds':
      return [{ ...box, picture: { id: node.attr('id') ?? '' } }];
  }
  return [];
}

/**
 * The usual insets are 9.6 pixels at the sides and 4.8 above and below. Their order is left, top,
 * right, bottom, which `textFrame` relies on.
 */
function readTextFrame(body: Xml | undefined) {
  const inset = (name: string, usual: number) => px(body?.num(name) ?? usual);
  const anchor = body?.attr('anchor');
  return {
    insets: [inset('lIns', 91440), inset('tIns', 45720), inset('rIns', 91440), inset('bIns', 45720)] as [
      number,
      number,
      number,
      number,
    ],
    align: anchor === 'ctr' ? ('middle' as const) : anchor === 'b' ? ('bottom' as const) : ('top' as const),
    grows: !!body?.kid('spAutoFit'),
  };
}

/**
 * Members count in the group's own coordinates, which begin at `chOff` and are `chExt` large. If a
 * group 200 pixels wide has a `chExt` of 4000 and starts at 1000, a member at 3000 lands (3000 -
 * 1000) * 0.05 = 100 pixels from its left edge.
 */
function readGroup(group: Xml, box: Box): Shape[] {
  const xfrm = group.kid('grpSpPr/xfrm');
  const from = xfrm?.kid('chOff');
  const size = xfrm?.kid('chExt') ?? xfrm?.kid('ext');
  const [left, top] = [from?.num('x') ?? 0, from?.num('y') ?? 0];
  // A missing or zero size makes the scale 1 / EMU, so members then count in plain EMU.
  const scaleX = box.width / (size?.num('cx') || box.width * EMU);
  const scaleY = box.height / (size?.num('cy') || box.height * EMU);
  return group.kids().flatMap(kid => {
    // Shapes, groups and graphic frames keep their place in different children. The group's own
    // `grpSpPr` gets through here as well, but `readShape` answers nothing for it.
    const own = (kid.kid('spPr') ?? kid.kid('grpSpPr'))?.kid('xfrm') ?? kid.kid('xfrm');
    if (!own) return [];
    return readShape(kid, {
      x: box.x + ((own.kid('off')?.num('x') ?? 0) - left) * scaleX,
      y: box.y + ((own.kid('off')?.num('y') ?? 0) - top) * scaleY,
      width: (own.kid('ext')?.num('cx') ?? 0) * scaleX,
      height: (own.kid('ext')?.num('cy') ?? 0) * scaleY,
    });
  });
}

function readPicture(pic: Xml) {
  const fill = pic.kid('blipFill');
  const cut = fill?.kid('srcRect');
  // 25000 stands for a quarter of the side.
  const share = (side: string) => (cut?.num(side) ?? 0) / 100_000;
  return {
    id: fill?.kid('blip')?.attr('embed') ?? '',
    crop: cut && ([share('l'), share('t'), share('r'), share('b')] as [number, number, number, number]),
  };
}

/** Outline, colours and turn of a shape. */
function readForm(props: Xml | undefined, style: Xml | undefined, box: Box): Shape {
  const xfrm = props?.kid('xfrm');
  const stroke = props?.kid('ln');
  // An explicit `noFill` stops the style from bringing an outline back.
  const strokeColor = stroke?.kid('noFill')
    ? undefined
    : (readFill(stroke) ?? readStyleColor(style?.kid('lnRef')));
  const geometry = props?.kid('prstGeom')?.attr('prst') ?? 'rect';
  const isLine = LINE.test(geometry);
  const custom = props?.kid('custGeom/pathLst');
  // Turns come in 60000ths of a degree, so 5400000 is 90. An outline without a width gets 1 pixel,
  // and none is thinner than 0.75.
  return {
    ...box,
    rotate: (xfrm?.num('rot') ?? 0) / 60_000,
    flipX: !!xfrm?.says('flipH'),
    flipY: !!xfrm?.says('flipV'),
    path: custom ? customPath(custom, box) : presetPath(geometry, box),
    fill:
      isLine || props?.kid('noFill') ? undefined : (readFill(props) ?? readStyleColor(style?.kid('fillRef'))),
    line: strokeColor
      ? {
          color: strokeColor,
          width: Math.max(0.75, px(stroke?.num('w') ?? EMU)),
          dashed: !/^(solid)?$/.test(stroke?.kid('prstDash')?.attr('val') ?? ''),
        }
      : undefined,
  };
}

const LINE = /^line$|^(straight|bent|curved)Connector/;
/**
 * Points in hundredths of the box's width and height. Adjustments that a file makes to a preset
 * aren't read, and names that match nothing here or in `presetPath` become rectangles.
 */
const CORNERS: Record<string, string> = {
  triangle: '50 0, 100 100, 0 100',
  rtTriangle: '0 0, 100 100, 0 100',
  diamond: '50 0, 100 50, 50 100, 0 50',
  flowChartDecision: '50 0, 100 50, 50 100, 0 50',
  parallelogram: '25 0, 100 0, 75 100, 0 100',
  flowChartInputOutput: '25 0, 100 0, 75 100, 0 100',
  trapezoid: '25 0, 75 0, 100 100, 0 100',
  flowChartManualOperation: '0 0, 100 0, 80 100, 20 100',
  hexagon: '25 0, 75 0, 100 50, 75 100, 25 100, 0 50',
  homePlate: '0 0, 75 0, 100 50, 75 100, 0 100',
  chevron: '0 0, 75 0, 100 50, 75 100, 0 100, 25 50',
  rightArrow: '0 25, 60 25, 60 0, 100 50, 60 100, 60 75, 0 75',
  leftArrow: '100 25, 40 25, 40 0, 0 50, 40 100, 40 75, 100 75',
  downArrow: '25 0, 25 60, 0 60, 50 100, 100 60, 75 60, 75 0',
  upArrow: '25 100, 25 40, 0 40, 50 0, 100 40, 75 40, 75 100',
};

function presetPath(name: string, { width, height }: Box): string {
  if (LINE.test(name)) return `M0 0L${width} ${height}`;
  if (/^(ellipse|flowChartConnector|donut|pie)$/.test(name)) return ellipse(width, height);
  if (/^(round|flowChartAlternate|flowChartTerminator|wedgeRound)/.test(name))
    return rounded(width, height, name === 'flowChartTerminator' ? 0.5 : undefined);
  const corners = CORNERS[name];
  return corners ? polygon(width, height, corners) : rectangle(width, height);
}

const COMMANDS: Record<string, string> = { moveTo: 'M', lnTo: 'L', cubicBezTo: 'C', quadBezTo: 'Q' };

/** Points that are named instead of numbered would need the shape's formulas, which few files have. */
function customPath(list: Xml, { width, height }: Box): string {
  let path = '';
  for (const part of list.kids()) {
    const scaleX = width / (part.num('w') || width * EMU);
    const scaleY = height / (part.num('h') || height * EMU);
    // The current point, in the path's own units; it is scaled only when written. Arcs need it
    // because they don't name their end.
    let at = [0, 0];
    for (const step of part.kids()) {
      if (step.name === 'close') path += 'Z';
      if (step.name === 'arcTo') {
        const [rx, ry] = [step.num('wR') ?? 0, step.num('hR') ?? 0];
        const start = ((step.num('stAng') ?? 0) / 60_000) * (Math.PI / 180);
        const swing = ((step.num('swAng') ?? 0) / 60_000) * (Math.PI / 180);
        // The current point lies on the ellipse at the start angle, so the centre needn't be
        // known. From 100, 50 with both radii 50, start 0 and a swing of 90 degrees, the arc ends
        // at 50, 100.
        at = [
          at[0]! + rx * (Math.cos(start + swing) - Math.cos(start)),
          at[1]! + ry * (Math.sin(start + swing) - Math.sin(start)),
        ];
        // The two flags choose among the four arcs that SVG could draw: the long way for more than
        // half a turn, and clockwise for a positive swing, as y grows downwards.
        path += `A${rx * scaleX} ${ry * scaleY} 0 ${Math.abs(swing) > Math.PI ? 1 : 0} ${swing > 0 ? 1 : 0} ${at[0]! * scaleX} ${at[1]! * scaleY}`;
      }
      const command = COMMANDS[step.name];
      if (!command) continue;
      const points = step.kids().map(point => [point.num('x') ?? 0, point.num('y') ?? 0]);
      // A curve brings several points; the next step starts from the last.
      at = points.at(-1) ?? at;
      path += command + points.map(([x, y]) => `${x! * scaleX} ${y! * scaleY}`).join(' ');
    }
  }
  return path;
}

/** The colour of the first fill inside; null when there is none, so that the style decides. */
function readFill(parent: Xml | undefined): string | undefined {
  const solid = parent?.kid('solidFill');
  if (solid) return readColor(solid);
  const gradient = parent?.kid('gradFill');
  if (!gradient) return undefined;
  // An outline can't have a gradient of its own here, so the middle colour stands for it.
  const stops = gradient.kid('gsLst')?.kids() ?? [];
  // Of three stops it takes the second, and of two also the second.
  return stops.length ? readColor(stops[stops.length >> 1]!) : undefined;
}

/**
 * An index of 0 means that the style gives nothing, even if a colour stands inside.
 */
const readStyleColor = (ref: Xml | undefined) =>
  ref && ref.attr('idx') !== '0' ? readColor(ref) : undefined;

const SCHEME: Record<string, string> = { tx1: 'dk1', bg1: 'lt1', tx2: 'dk2', bg2: 'lt2' };

function readColor(parent: Xml): string | undefined {
  const color = parent.kids()[0];
  const value = color?.attr('val');
  // The value goes into CSS text unquoted, so anything but word characters drops the colour.
  if (!color || !value || !/^\w+$/.test(value)) return undefined;
  let css = value;
  if (color.name === 'srgbClr') css = `#${value}`;
  else if (color.name === 'schemeClr') css = `var(--docx-${SCHEME[value] ?? value}-color)`;
  else if (color.name === 'sysClr') css = `#${color.attr('lastClr') ?? '000'}`;
  // Each mix wraps the one before, so the order of changes in the file matters.
  const mix = (share: number, other: string) => {
    css = `color-mix(in srgb, ${css} ${Math.round(share * 100)}%, ${other})`;
  };
  for (const change of color.kids()) {
    // Both spellings give a share of 0.6: `60000` and `60%`.
    const share = (change.num('val') ?? 100_000) / (change.attr('val')?.endsWith('%') ? 100 : 100_000);
    if (change.name === 'lumMod' || change.name === 'shade') {
      // `lumOff` has no branch of its own; its presence turns the mix towards white. So `lumMod`
      // 40000 with `lumOff` 60000 gives 40% of the colour and the rest white.
      if (share < 1) mix(share, color.kid('lumOff')?.num('val') ? 'white' : 'black');
    } else if (change.name === 'tint') mix(share, 'white');
    else if (change.name === 'alpha') mix(share, 'transparent');
  }
  return css;
}
