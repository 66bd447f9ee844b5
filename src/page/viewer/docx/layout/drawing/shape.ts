/** A drawing as both of Word's formats for them are read: measures are pixels, colours are CSS. */

export interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface Shape extends Box {
  /** Degrees clockwise. */
  rotate?: number;
  flipX?: boolean;
  flipY?: boolean;
  /** The outline in a field of the shape's size. */
  path?: string;
  fill?: string;
  line?: { color: string; width: number; dashed?: boolean };
  picture?: Picture;
  text?: TextBox;
}
/** What lies in a part of its own: a picture or a chart. */
export interface Picture {
  /** The relationship that leads to it. */
  id: string;
  alt?: string;
  /** Shares of the picture that are cut off. */
  crop?: [left: number, top: number, right: number, bottom: number];
}
export interface TextBox {
  /** The paragraphs in Word's own form, and the number under which the library has drawn them. */
  content?: string;
  number?: number;
  /** Decorative letters that fill the shape. */
  letters?: { text: string; color: string };
  /** Where the letters have none of their own. */
  color?: string;
  insets: [left: number, top: number, right: number, bottom: number];
  align: 'top' | 'middle' | 'bottom';
  /** The shape is as high as its text. */
  grows?: boolean;
}

export interface Position {
  /** What the distance or the side is meant of: "page", "margin", "column", "paragraph" … */
  from: string;
  offset?: number;
  /** "left", "center", "right", "top", "bottom" … */
  align?: string;
}
export interface Placement {
  x: Position;
  y: Position;
  /** How the text goes around it. */
  wrap: 'none' | 'square' | 'topAndBottom';
  /** What is higher covers what is lower, and the text covers what is below 0. */
  layer: number;
}
export interface Drawing {
  width: number;
  height: number;
  shapes: Shape[];
  /** Absent for one that stands in the line like a letter. */
  placement?: Placement;
}

export const rectangle = (width: number, height: number) => `M0 0H${width}V${height}H0Z`;
export const ellipse = (width: number, height: number) =>
  `M0 ${height / 2}a${width / 2} ${height / 2} 0 1 1 ${width} 0a${width / 2} ${height / 2} 0 1 1 ${-width} 0Z`;
export function rounded(width: number, height: number, share = 1 / 6) {
  const r = Math.min(width, height) * Math.min(0.5, share);
  return `M${r} 0H${width - r}a${r} ${r} 0 0 1 ${r} ${r}V${height - r}a${r} ${r} 0 0 1 ${-r} ${r}H${r}a${r} ${r} 0 0 1 ${-r} ${-r}V${r}a${r} ${r} 0 0 1 ${r} ${-r}Z`;
}
/** Corners as in "50 0, 100 100, 0 100": each across and down, in hundredths. */
export function polygon(width: number, height: number, corners: string): string {
  const places = corners.split(', ').map(corner => corner.split(' ').map(share => Number(share) / 100));
  return `M${places.map(([x, y]) => `${x! * width} ${y! * height}`).join('L')}Z`;
}
