/*
 * Turns a workbook's style part into lists, and a cell format into one finished record.
 * `parseStyles` reads fonts, fills, borders and formats into lists that refer to each other by
 * position, so an entry that says nothing keeps its place as null. It writes to the shared `env`
 * on the way: the palette before any colour is resolved, the table styles and the default font
 * once their sources are read. `compileXf` then follows a format's numbers through those lists and
 * fills the gaps from `env.defaultFont` or fixed defaults.
 */
import { rgbHex } from '../../../shared/office/colors.ts';
import { oldVietnameseFont } from '../../../shared/office/old-vietnamese.ts';
import { bool, find, int, kid, kids, num, type XmlElement } from '../../../shared/office/xml-tree.ts';
import { isDateFmt } from '../numbers/codes.ts';
import { builtinFmt } from '../numbers/format-ids.ts';
import type { BookEnv, Border, BorderSide, CellStyle, DiffStyle, Fill, FontRecord } from '../types.ts';
import { INDEXED, mix, resolveColor } from './colors.ts';
import { LIM } from './limits.ts';

type Node = XmlElement | undefined;

/** Of each line its width and how CSS calls its kind. */
const LINES = new Map<string, [number, BorderSide['css']]>([
  ['thin', [1, 'solid']],
  ['hair', [1, 'dotted']],
  ['dotted', [1, 'dotted']],
  ['dashed', [1, 'dashed']],
  ['dashDot', [1, 'dashed']],
  ['dashDotDot', [1, 'dotted']],
  ['medium', [2, 'solid']],
  ['mediumDashed', [2, 'dashed']],
  ['mediumDashDot', [2, 'dashed']],
  ['mediumDashDotDot', [2, 'dashed']],
  ['slantDashDot', [2, 'dashed']],
  ['thick', [3, 'solid']],
  ['double', [3, 'double']],
]);

/** How much of the foreground a pattern shows; the others half. */
const DENSITY = new Map([
  ['gray0625', 0.0625],
  ['gray125', 0.125],
  ...['Gray', 'Horizontal', 'Vertical', 'Down', 'Up', 'Grid', 'Trellis'].map(
    name => [`light${name}`, 0.25] as [string, number],
  ),
  ['darkGray', 0.75],
  ['darkTrellis', 0.75],
]);

const valOf = (node: Node, name: string) => kid(node, name)?.a.get('val');

/** Of a cell's font, a piece of rich text or a differential format. Only what the file names is there. */
export function parseFontNode(node: Node, env: BookEnv): FontRecord | null {
  if (!node) return null;
  const font: FontRecord = {};
  // Rich text names its font in `rFont`, where cell fonts use `name`.
  const name = valOf(node, 'name') ?? valOf(node, 'rFont');
  const sz = num(valOf(node, 'sz'), undefined);
  const old = oldVietnameseFont(name ?? '');
  if (name !== undefined) font.name = old?.family ?? name;
  if (old) font.old = old;
  // A font size from the file can be any number; the cap keeps it within the tallest row.
  if (sz !== undefined) font.sz = Math.min(sz, LIM.rowHeight);
  for (const flag of ['b', 'i', 'strike'] as const) {
    const found = kid(node, flag);
    // The bare tag, as in `<b/>`, means true, and `<i val="0"/>` means false. Without the tag the
    // field stays undefined, so that a differential format can tell "not bold" from "says nothing
    // about bold".
    if (found) font[flag] = bool(found.a.get('val'), true);
  }
  const underline = kid(node, 'u');
  // `<u/>` without a value is a single underline, and `none` becomes the empty string, which
  // `compileXf` also uses for no underline.
  if (underline) font.u = (underline.a.get('val') ?? 'single').replace(/^none$/, '');
  const color = kid(node, 'color');
  // Null here means that a colour is named but can't be resolved, or is automatic.
  if (color) font.color = resolveColor(color, env);
  const vertAlign = valOf(node, 'vertAlign');
  if (vertAlign !== undefined) font.vertAlign = vertAlign;
  return font;
}

function parseFillNode(node: Node, env: BookEnv, isDifferential = false): Fill | null {
  const pattern = kid(node, 'patternFill');
  if (!pattern) return gradientFill(kid(node, 'gradientFill'), env);
  // A pattern without a type is solid in a differential format but no fill at all in a cell's own.
  const type = pattern.a.get('patternType') ?? (isDifferential ? 'solid' : 'none');
  if (type === 'none') return null;
  const front = kid(pattern, 'fgColor');
  const foreground = resolveColor(front, env);
  const background = resolveColor(kid(pattern, 'bgColor'), env);
  // Patterns are shown as one flat mixed colour. For `gray125` without colours, an eighth of black
  // over white gives `#DFDFDF`.
  if (type !== 'solid')
    return { bg: mix(foreground ?? '#000000', background ?? '#FFFFFF', DENSITY.get(type) ?? 0.5) };
  // Differential formats name the visible colour as the background.
  const bg = isDifferential ? (background ?? foreground) : front ? foreground : background;
  return bg ? { bg } : front?.a.get('indexed') === '64' ? { bg: '#FFFFFF' } : null;
}

function gradientFill(gradient: Node, env: BookEnv): Fill | null {
  // Runs even without a gradient, as `kids` then gives an empty list. Positions are held between 0
  // and 1, so the percentages stay between 0 and 100.
  const stops = kids(gradient, 'stop').map(stop => ({
    color: resolveColor(kid(stop, 'color'), env) ?? '#FFFFFF',
    place: Math.min(1, Math.max(0, num(stop.a.get('position'), 0))),
  }));
  if (!gradient || !stops.length) return null;
  const list = stops.map(({ color, place }) => `${color} ${Math.round(place * 100)}%`).join(', ');
  // In the file 0 degrees runs from left to right, which CSS calls 90deg; hence 90 becomes 180deg,
  // from top to bottom.
  const degree = Math.round(90 + num(gradient.a.get('degree'), 0));
  const css =
    gradient.a.get('type') === 'path' ? `radial-gradient(${list})` : `linear-gradient(${degree}deg, ${list})`;
  // The first stop's colour goes along as `bg`, so a gradient also has a plain colour like other
  // fills.
  return { bg: stops[0]!.color, css };
}

function parseBorderNode(node: Node, env: BookEnv): Border | null {
  if (!node) return null;
  const side = (...names: string[]): BorderSide | undefined => {
    // The first name that exists wins: `left` goes before `start` when a border has both.
    const found = names.map(name => kid(node, name)).find(Boolean);
    // A missing side, a missing style, `none` and an unknown style all find no line here, and the
    // side is then left out.
    const line = LINES.get(found?.a.get('style') ?? '');
    return line && { w: line[0], css: line[1], color: resolveColor(kid(found, 'color'), env) ?? '#000000' };
  };
  const border: Border = {};
  const sides = { l: side('left', 'start'), r: side('right', 'end'), t: side('top'), b: side('bottom') };
  for (const [name, found] of Object.entries(sides)) if (found) border[name as 'l'] = found;
  const [du, dd] = [bool(node.a.get('diagonalUp'), false), bool(node.a.get('diagonalDown'), false)];
  // A diagonal's style counts only when the border says which way it runs.
  const diagonal = du || dd ? side('diagonal') : undefined;
  if (diagonal) Object.assign(border, { d: diagonal, du, dd });
  // Null instead of an empty record, since `compileXf` takes any border that isn't null as a
  // reason to set `hasBox`.
  return Object.keys(border).length ? border : null;
}

/** A cell format: numbers of a font, a fill and so on. */
interface Xf {
  /**
   * Looked up by key in `numFmts`, then among the built-in formats. The three numbers below are
   * positions in lists.
   */
  numFmtId: number;
  fontId: number;
  fillId: number;
  borderId: number;
  quotePrefix: boolean;
  /**
   * Attributes as they stand in the file; `compileXf` gives them their defaults.
   */
  al: ReadonlyMap<string, string>;
  locked: boolean;
  hidden: boolean;
}

function parseXf(node: XmlElement): Xf {
  const id = (name: string) => int(node.a.get(name), 0);
  const protection = kid(node, 'protection')?.a;
  return {
    numFmtId: id('numFmtId'),
    fontId: id('fontId'),
    fillId: id('fillId'),
    borderId: id('borderId'),
    quotePrefix: bool(node.a.get('quotePrefix'), false),
    al: kid(node, 'alignment')?.a ?? new Map(),
    locked: bool(protection?.get('locked'), true),
    hidden: bool(protection?.get('hidden'), false),
  };
}

/** No spreadsheet program keeps longer ones, and applying them would take long. */
const LONGEST_CODE = 255;
/**
 * Null stands for a missing or overlong code. `parseStyles` makes it `General` in the workbook's
 * list, while a differential format keeps the null.
 */
function codeOf(a: ReadonlyMap<string, string> | undefined): string | null {
  const code = a?.get('formatCode');
  return code === undefined || code.length > LONGEST_CODE ? null : code;
}

export interface Styles {
  numFmts: Map<number, string>;
  fonts: (FontRecord | null)[];
  fills: (Fill | null)[];
  borders: (Border | null)[];
  /**
   * Positions in this list are the style numbers that cells carry, up to `LIM.styles`.
   */
  xfs: Xf[];
  dxfs: DiffStyle[];
}

/** Also puts the workbook's own palette, its table styles and its usual font into `env`. */
export function parseStyles(part: XmlElement | undefined, env: BookEnv): Styles {
  const root = find(part, 'styleSheet');
  // Newer programs write some twice: for themselves, and as all others know them. They count once.
  const list = (name: string, child: string) =>
    (kid(root, name)?.k ?? [])
      .flatMap(node => (node.n === 'AlternateContent' ? (kid(node, 'Fallback')?.k ?? []) : node))
      .filter(({ n }) => n === child)
      .slice(0, LIM.styles);
  // First of all, since fonts, fills and borders name its colours.
  const palette = kids(kid(kid(root, 'colors'), 'indexedColors'), 'rgbColor');
  // Goes over the usual palette, not the file's: entries that are missing or unreadable keep their
  // usual colour, and surplus ones are ignored. `INDEXED` itself isn't changed.
  if (palette.length) env.indexed = INDEXED.map((usual, i) => rgbHex(palette[i]?.a.get('rgb')) ?? usual);

  const styles: Styles = {
    numFmts: new Map(
      list('numFmts', 'numFmt').map(({ a }) => [int(a.get('numFmtId'), -1), codeOf(a) ?? 'General']),
    ),
    fonts: list('fonts', 'font').map(node => parseFontNode(node, env)),
    fills: list('fills', 'fill').map(node => parseFillNode(node, env)),
    borders: list('borders', 'border').map(node => parseBorderNode(node, env)),
    xfs: list('cellXfs', 'xf').map(parseXf),
    dxfs: list('dxfs', 'dxf').map(node => ({
      font: parseFontNode(kid(node, 'font'), env),
      fill: parseFillNode(kid(node, 'fill'), env, true),
      border: parseBorderNode(kid(node, 'border'), env),
      numFmt: codeOf(kid(node, 'numFmt')?.a),
    })),
  };
  // Must come after `styles.dxfs` is built, because table styles refer to its entries by position.
  for (const style of list('tableStyles', 'tableStyle')) {
    // An element without a `dxfId` gets −1, finds nothing and is dropped by the filter. Of two
    // elements with the same type the later one stays.
    const elements = kids(style, 'tableStyleElement')
      .map(({ a }) => [a.get('type') ?? '', styles.dxfs[int(a.get('dxfId'), -1)]] as const)
      .filter((entry): entry is [string, DiffStyle] => entry[1] !== undefined);
    if (style.a.has('name')) env.tableStyles.set(style.a.get('name')!, new Map(elements));
  }
  const first = styles.fonts[0];
  // Set only now that the fonts are read. Styles without a font of their own name or size take
  // these values in `compileXf`.
  env.defaultFont = {
    name: first?.name || env.defaultFont.name,
    sz: first?.sz ?? 11,
    color: first?.color ?? null,
  };
  return styles;
}

/**
 * The same style with another number format, one of the workbook or of `builtinFmt`. Its number is beyond those of the
 * workbook, which gets the style when it's saved.
 */
export const withFormat = (style: number, numFmtId: number): number =>
  (style % LIM.styles) + (numFmtId + 1) * LIM.styles;
/** The format is undefined for a style of the workbook itself. */
export const partsOfStyle = (style: number) => ({
  base: style % LIM.styles,
  numFmtId: style < LIM.styles ? undefined : Math.floor(style / LIM.styles) - 1,
});

/** All that a cell format says, in one record. */
export function compileXf(styles: Styles, env: BookEnv, index: number): CellStyle {
  // Undoes `withFormat`: style 5 with format 14 is 5 + 15 × `LIM.styles`, which splits into base 5
  // and format 15 − 1 = 14. The added 1 keeps format 0 apart from a plain style, which has no
  // format of its own here.
  const { base, ...own } = partsOfStyle(index);
  // A number beyond the list gets the first format, and a workbook without any gets undefined, so
  // each field below has a default.
  const xf = styles.xfs[base] ?? styles.xfs[0];
  const font = styles.fonts[xf?.fontId ?? 0] ?? styles.fonts[0];
  const fill = styles.fills[xf?.fillId ?? 0] ?? null;
  const border = styles.borders[xf?.borderId ?? 0] ?? null;
  // A format put on with `withFormat` goes before the one that the workbook's style names.
  const numFmtId = own.numFmtId ?? xf?.numFmtId ?? 0;
  // The workbook's own codes come first, so it can redefine a built-in number.
  const fmt = styles.numFmts.get(numFmtId) ?? builtinFmt(numFmtId);
  const al = xf?.al;
  return {
    font: {
      name: font?.name || env.defaultFont.name,
      sz: font?.sz ?? env.defaultFont.sz,
      b: font?.b ?? false,
      i: font?.i ?? false,
      u: font?.u ?? '',
      strike: font?.strike ?? false,
      color: font?.color ?? null,
      vertAlign: font?.vertAlign ?? '',
      ...(font?.old && { old: font.old }),
    },
    fill,
    border,
    h: al?.get('horizontal') ?? 'general',
    v: al?.get('vertical') ?? 'bottom',
    wrap: bool(al?.get('wrapText'), false),
    shrink: bool(al?.get('shrinkToFit'), false),
    indent: int(al?.get('indent'), 0),
    rot: int(al?.get('textRotation'), 0),
    fmt,
    numFmtId,
    isDate: isDateFmt(fmt),
    quotePrefix: xf?.quotePrefix ?? false,
    locked: xf?.locked ?? true,
    hiddenF: xf?.hidden ?? false,
    hasBox: Boolean(fill || border),
  };
}
