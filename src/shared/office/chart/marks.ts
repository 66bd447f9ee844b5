type Anchor = 'start' | 'middle' | 'end';

/** What a chart is drawn with. The order is that of drawing. */
export type Mark =
  | { kind: 'text'; text: string; x: number; y: number; size: number; anchor: Anchor }
  | {
      kind: 'path';
      /** As SVG writes it. */
      d: string;
      fill?: string;
      stroke?: string;
      width?: number;
      opacity?: number;
    };

/** Texts in letters of one size. */
export const lettersOf =
  (size: number) =>
  (text: string, x: number, y: number, anchor: Anchor): Mark => ({ kind: 'text', text, x, y, size, anchor });

const round = (value: number) => Math.round(value * 10) / 10;

export const line = (x1: number, y1: number, x2: number, y2: number): string =>
  `M${round(x1)} ${round(y1)}L${round(x2)} ${round(y2)}`;
export const rectangle = (x: number, y: number, width: number, height: number): string =>
  `M${round(x)} ${round(y)}h${round(width)}v${round(height)}h${-round(width)}z`;
export const disc = (x: number, y: number, radius: number): string =>
  `M${round(x - radius)} ${round(y)}a${radius} ${radius} 0 1 0 ${2 * radius} 0a${radius} ${radius} 0 1 0 ${-2 * radius} 0z`;
export const polyline = (points: [x: number, y: number][]): string =>
  points.map(([x, y], i) => `${i ? 'L' : 'M'}${round(x)} ${round(y)}`).join('');

/** From one share of the circle to another, clockwise from the top. */
export function wedge(x: number, y: number, radius: number, from: number, to: number): string {
  if (to - from >= 1) return disc(x, y, radius);
  const [start, end] = [from, to].map(share => {
    const angle = (share - 0.25) * 2 * Math.PI;
    return `${round(x + radius * Math.cos(angle))} ${round(y + radius * Math.sin(angle))}`;
  });
  return `M${round(x)} ${round(y)}L${start}A${radius} ${radius} 0 ${to - from > 0.5 ? 1 : 0} 1 ${end}z`;
}
