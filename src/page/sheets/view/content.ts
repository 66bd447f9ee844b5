import { type Html, html } from '../../ui/html.ts';
import type { BookEnv, CellStyle, ConditionalLook, TextRun } from '../types.ts';
import type { Ground } from './cell.ts';
import { type CellText, cellText } from './cell-text.ts';
import { type Align, type Fitted, fit, marginOf } from './fit.ts';
import { cssFont, family, pointsToPx } from './fonts.ts';
import { iconGlyph } from './icon-glyph.ts';
import type { Shown } from './shown.ts';

/** A cell with all that decides its text. */
export interface Own {
  r: number;
  c: number;
  at: number;
  style: CellStyle;
  condition: ConditionalLook | null;
  isMerged: boolean;
  hasFilter: boolean;
  /** What its table says. */
  isHead: boolean;
  color: string | undefined;
  width: number;
  height: number;
  /** Where the cell begins, from inside the edges of its box. */
  left: number;
  top: number;
  /** How wide the lines at its end and below it are. */
  endEdge: number;
  bottomEdge: number;
}

/** In one line, letters are this much higher than their size. */
const LINE = 1.2;
/** Rows that are no higher than this were made for letters without accents. */
const TIGHT = 1.3;
const BLACK = '#000000';

/** The letters of most cells. The others say how theirs differ. */
export function usualFont({ book, plan }: Shown): string {
  const { name, sz } = book.env.defaultFont;
  return cssFont({ name, b: false, i: false }, pointsToPx(sz) * plan.zoom);
}
export const fontLook = (font: string): string => `font:${font.replace('px ', `px/${LINE} `)}`;

/** The text of a cell, with the sign that a condition puts before it. */
export function drawContent(shown: Shown, own: Own, ground: Ground) {
  const { zoom } = shown.plan;
  const { style, condition } = own;
  const found = cellText(shown, own, style, condition);
  const { font } = style;
  const look = {
    name: font.name,
    b: condition?.font?.b ?? (font.b || own.isHead),
    i: condition?.font?.i ?? font.i,
  };
  const px = pointsToPx(font.sz) * zoom;
  const css = cssFont(look, px);
  const p = marginOf(zoom);
  const indent = Math.round(style.indent * 9 * zoom);
  const iconRoom = condition?.icon ? Math.round(1.1 * px) : 0;
  const buttonRoom = own.hasFilter ? Math.round(15 * zoom) : 0;
  const room = own.width - 1 - 2 * p - indent - iconRoom - buttonRoom;
  const icon = condition?.icon && iconMark(condition.icon, own, px, zoom);
  if (!found.text) return { text: '', mark: icon, look: '', classes: '' };

  const isSpread = isSpreadOut(style.h) || isSpreadOut(style.v);
  const wraps = (style.wrap || isSpread) && !style.rot && found.value === null;
  const isBackwards = shown.sheet.view.rightToLeft;
  const align = alignOf(found, style, isBackwards);
  const runs = style.h === 'fill' ? null : found.runs;
  // Along the columns: what lies before and behind the cell.
  const along = align === 'center' || !isBackwards ? align : align === 'left' ? 'right' : 'left';
  const whole: Fitted = {
    text: wraps
      ? found.text.slice(0, MOST_WRAPPED)
      : found.text.slice(0, MOST_LETTERS).replace(/\r?\n/g, ' '),
    size: px,
    spacing: 0,
    margin: p,
    spill: { l: 0, r: 0 },
    isLong: false,
  };
  const { text, size, spacing, margin, spill, isLong } =
    wraps || style.rot
      ? whole
      : fit(whole, shown, own, { value: found.value, runs, look, room, along, indent });
  // Vietnamese capitals need all the room that there is above a line, as "Ổ" does.
  const isTight = !wraps && !style.rot && !UPRIGHT[style.v] && own.height < px * TIGHT;
  const isHigh = wraps || px * (isTight ? 1 : LINE) > own.height - own.top - own.bottomEdge;
  const isWide = spill.l + spill.r > 0;

  // A centred text keeps its middle in the middle of its own cell, however far it may reach to each side.
  const uneven = along === 'center' ? spill.l - spill.r : 0;
  const before = margin + (along === 'left' ? indent : 0) + iconRoom + Math.max(0, uneven);
  const behind = p + (along === 'right' ? indent : 0) + buttonRoom + Math.max(0, -uneven);
  // A piece of rich text can't take away a line that all of it has.
  const lines = decoration(condition?.font?.u ?? font.u, condition?.font?.strike ?? font.strike);
  const color = condition?.font?.color ?? found.color ?? colorOf(own, shown.book.env);
  const ownFont = size === px ? css : cssFont(look, size);
  let letters = ownFont === ground.font ? '' : `;${fontLook(ownFont)}`;
  if (color !== BLACK) letters += `;color:${color}`;
  if (isTight) letters += ';line-height:1';
  if (spacing) letters += `;letter-spacing:${spacing.toFixed(2)}px`;
  if (wraps) letters += `;text-align:${isSpread ? 'justify' : align}`;
  if (!runs && lines) letters += `;${lines}`;
  const upright = style.rot ? 'center' : (UPRIGHT[style.v] ?? 'end');
  const inBox = `justify-content:${upright};align-items:${wraps ? 'stretch' : SIDES[along]}`;
  // Most cells hold their text by themselves, and it ends where they do.
  if (!isWide && !style.rot && !runs && !isBackwards && !BACKWARDS.test(text)) {
    const above = Math.max(0, own.top);
    const below = Math.max(0, 1 - own.bottomEdge);
    const start = Math.max(0, before + own.left);
    const end = Math.max(0, behind + 1 - own.endEdge);
    const isBox = isHigh || (isLong && along !== 'left');
    const inside = isBox ? inBox : `align-content:${upright};text-align:${along}`;
    return {
      text,
      mark: icon,
      look: `;padding:${above}px ${end}px ${below}px ${start}px;${inside}${letters}`,
      classes: ` xr-x${isHigh || isLong ? ' xr-cut' : ''}${isBox ? ' xr-box' : ''}${wraps ? ' xr-w' : ''}`,
    };
  }
  const place = [
    `inset-inline-start:${own.left - spill.l}px;top:${own.top}px`,
    `width:${own.width + spill.l + spill.r - 1}px;height:${Math.max(0, own.height - 1)}px`,
    `padding-inline:${before}px ${behind}px;${inBox}`,
    isWide && !coversFill(shown, own, spill) && `background:${paper(spill.l, own.width, isBackwards)}`,
  ];
  const content = runs ? drawRuns(runs, { font, lines, zoom, wraps }) : text;
  if (style.rot) letters += `;${rotation(style.rot)}`;
  return {
    text: '',
    mark: html`${icon}<div class="xr-x xr-cut xr-box xr-t ${wraps && 'xr-w'}" style="${styleOf(place)}"><div style="${letters.slice(1)}">${content}</div></div>`,
    look: '',
    classes: isWide ? ' xr-ov' : '',
  };
}

/**
 * Files mostly say that letters are black when nobody has coloured them. The colour that a table gives them goes before
 * that, since its head may be dark.
 */
function colorOf({ style: { font }, color: ofTable }: Own, { defaultFont }: BookEnv): string {
  const isColored = font.color !== defaultFont.color;
  const [first, second] = isColored ? [font.color, ofTable] : [ofTable, font.color];
  return first ?? second ?? BLACK;
}

const isSpreadOut = (side: string) => side === 'justify' || side === 'distributed';
const styleOf = (rules: (string | false | 0 | null | undefined)[]) => rules.filter(Boolean).join(';');

/** Of scripts that are written from right to left. */
const BACKWARDS = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufeff]/;

/** More letters than a window shows in one line, and in the largest cell. */
const MOST_LETTERS = 4096;
const MOST_WRAPPED = 32_768;

const SIDES = { left: 'start', center: 'center', right: 'end' };
const UPRIGHT: Record<string, string> = {
  top: 'start',
  center: 'center',
  justify: 'center',
  distributed: 'center',
};

function alignOf({ kind }: CellText, { h, rot }: CellStyle, isBackwards: boolean): Align {
  if (rot) return 'center';
  if (h === 'left' || h === 'right' || h === 'center') return h;
  if (h === 'centerContinuous') return 'center';
  if (h === 'general') {
    if (kind === 'number') return 'right';
    if (kind === 'other') return 'center';
  }
  return isBackwards ? 'right' : 'left';
}

function coversFill({ looks, plan }: Shown, { r, c }: Own, spill: { l: number; r: number }): boolean {
  const hasFill = (k: number) => {
    const condition = looks.condition(r, k);
    return !!(looks.style(r, k).fill || condition?.fill || condition?.scale);
  };
  for (let k = c + 1, covered = 0; covered < spill.r && k < plan.C; covered += plan.width(k++))
    if (hasFill(k)) return true;
  for (let k = c - 1, covered = 0; covered < spill.l && k >= 0; covered += plan.width(k--))
    if (hasFill(k)) return true;
  return false;
}

/** No grid lines show under a text outside its own cell. */
const paper = (before: number, width: number, isBackwards: boolean) =>
  `linear-gradient(to ${isBackwards ? 'left' : 'right'},#fff ${before}px,transparent ${before}px ${before + width - 1}px,#fff ${before + width - 1}px)`;

function decoration(u?: string, strike?: boolean): string | false {
  if (!u && !strike) return false;
  const lines = [u && 'underline', strike && 'line-through'].filter(Boolean);
  return `text-decoration:${lines.join(' ')}${/double/i.test(u ?? '') ? ' double' : ''}`;
}

const rotation = (rot: number) =>
  rot === 255
    ? 'writing-mode:vertical-lr;text-orientation:upright'
    : `rotate:${rot > 90 ? rot - 90 : -rot}deg`;

function drawRuns(
  runs: TextRun[],
  {
    font,
    lines,
    zoom,
    wraps,
  }: Pick<CellStyle, 'font'> & { lines: string | false; zoom: number; wraps: boolean },
): Html[] {
  return runs.map(({ t, f }) => {
    const raised = /super|sub/.exec((f ?? font).vertAlign ?? '')?.[0];
    const own = f
      ? [
          (f.name || f.sz) && `font-family:${family(f.name ?? font.name)}`,
          f.sz && `font-size:${(pointsToPx(f.sz) * zoom * (raised ? 0.75 : 1)).toFixed(2)}px`,
          `font-weight:${f.b ? 'bold' : 'normal'};font-style:${f.i ? 'italic' : 'normal'}`,
          f.color && `color:${f.color}`,
          decoration(f.u, f.strike),
        ]
      : [lines, raised && 'font-size:75%'];
    const look = styleOf([...own, raised && `vertical-align:${raised}`]);
    return html`<span style="${look}">${wraps ? t : t.replace(/\r?\n/g, ' ')}</span>`;
  });
}

function iconMark(
  { set, idx, n }: NonNullable<ConditionalLook['icon']>,
  own: Own,
  px: number,
  zoom: number,
): Html {
  const { sign, color, turn, opacity } = iconGlyph(set, idx, n);
  const p = marginOf(zoom);
  const { v } = own.style;
  const place =
    v === 'top'
      ? `top:${own.top + p}px`
      : v === 'center'
        ? `top:${own.top + (own.height - px) / 2}px`
        : `bottom:${Math.max(1, Math.round(3 * zoom))}px`;
  const look = [
    `inset-inline-start:${own.left + p}px;${place};font-size:${Math.round(0.95 * px)}px;color:${color}`,
    turn && `rotate:${turn}deg`,
    opacity && `opacity:${opacity}`,
  ];
  return html`<i class="xr-ic" style="${styleOf(look)}">${sign}</i>`;
}
