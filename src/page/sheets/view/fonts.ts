/** Letters on the sheet: their fonts come from files, their widths decide what fits a cell. */
import { keptAt } from '../../../shared/maps.ts';
import type { CellStyle } from '../types.ts';

const FALLBACK = '"Calibri","Carlito","Segoe UI",Arial,sans-serif';
const MOST_LETTERS = 64;
const families = new Map<string, string>();

/** A list of fonts for CSS. The name comes from a file, so nothing of it may end the list. */
export const family = (name: string): string =>
  keptAt(families, name, () => {
    const safe = name
      .replace(/["'\\;{}<>()]/g, '')
      .trim()
      .slice(0, MOST_LETTERS);
    return safe ? `"${safe}",${FALLBACK}` : FALLBACK;
  });

export const pointsToPx = (points: number): number => (points * 96) / 72;

/** Of the cell before: most are alike. */
let last = { name: '', b: false, i: false, px: 0, css: '' };
/** Such as `bold 14.67px "Arial",…`. */
export function cssFont({ name, b, i }: Pick<CellStyle['font'], 'name' | 'b' | 'i'>, px: number): string {
  if (name !== last.name || b !== last.b || i !== last.i || px !== last.px)
    last = {
      name,
      b,
      i,
      px,
      css: `${i ? 'italic ' : ''}${b ? 'bold ' : ''}${px.toFixed(2)}px ${family(name)}`,
    };
  return last.css;
}

const MOST_KEPT = 60_000;
/** By font, then by text. */
const widths = new Map<string, Map<string, number>>();
let kept = 0;
let context: CanvasRenderingContext2D | undefined;

/** Letters of numbers stand side by side, whichever they are. */
const NUMBER = /^[\d.,:%/ -]{2,}$/;

/** The width of a text in pixels. */
export function measure(font: string, text: string): number {
  if (!text) return 0;
  const known = widths.get(font) ?? new Map<string, number>();
  widths.set(font, known);
  if (!NUMBER.test(text)) return widthOf(known, font, text);
  let sum = 0;
  for (let i = 0; i < text.length; i++) sum += widthOf(known, font, text[i]!);
  return sum;
}

function widthOf(known: Map<string, number>, font: string, text: string): number {
  let width = known.get(text);
  if (width === undefined) {
    context ??= document.createElement('canvas').getContext('2d')!;
    context.font = font;
    width = context.measureText(text).width;
    if (++kept > MOST_KEPT) {
      for (const others of widths.values()) others.clear();
      kept = 0;
    }
    known.set(text, width);
  }
  return width;
}
