/** Charts whose points lie at two numbers each: dots, lines between them, and bubbles. */
import type { ChartData, ChartSeries, Ends } from './data.ts';
import type { ChartLook } from './look.ts';
import { disc, lettersOf, line, type Mark, polyline } from './marks.ts';
import { type Area, BASE, type ColorOf, GRID, LETTER } from './plot.ts';
import { niceTicks } from './ticks.ts';

export const isXy = (series: readonly ChartSeries[]): boolean =>
  series.every(({ type }) => type === 'scatter' || type === 'bubble');

/** The largest bubble, as a share of the smaller side. */
const LARGEST = 0.25;

interface Scale {
  ticks: number[];
  low: number;
  high: number;
}

/** An axis begins with 0 unless its values lie close together, far from there. Bubbles reach beyond theirs. */
function scaleOf(values: number[], ends: Ends | undefined, room: number): Scale {
  const [first, last] = ends ?? [null, null];
  const least = values.reduce((a, b) => Math.min(a, b));
  const most = values.reduce((a, b) => Math.max(a, b));
  // Bubbles widen the range at both ends: with a room of 0.125, 2 to 10 becomes 1 to 11. A single
  // value has no spread, so its own size is taken, or 1 if it is 0.
  const beyond = room * (most - least || Math.abs(most) || 1);
  const [min, max] = [least - beyond, most + beyond];
  // From 100 to 110 the spread times 6 is 60, less than 110, so the axis need not begin with 0;
  // from 50 to 110 it is 360, so it does.
  const isFar = (max - min) * 6 < Math.max(Math.abs(min), Math.abs(max)) && most > least;
  const from = first ?? (isFar ? min : Math.min(0, min));
  const to = last ?? (isFar ? max : Math.max(0, max));
  // An end that is set may lie beyond the other; the range then shrinks to one number, which
  // niceTicks widens by 1.
  const ticks = niceTicks(from, Math.max(from, to));
  const [low, high] = [first ?? ticks[0]!, last ?? ticks.at(-1)!];
  // Ends that are set hold exactly, and ticks beyond them go: 0 to 47 keeps the ticks 0 to 40 in
  // tens, while the scale still ends at 47.
  return { ticks: ticks.filter(tick => tick >= low && tick <= high), low, high };
}

export function xyMarks(
  { ends, xText }: ChartData,
  series: ChartSeries[],
  area: Area,
  colorOf: ColorOf,
  look?: ChartLook,
): Mark[] {
  const { fs, z } = area;
  // Without numbers of their own, points are counted.
  const points = series.map(({ val, x, sizes }) =>
    val.flatMap((y, k) => {
      const at = x?.length ? x[k] : k + 1;
      // A point that lacks either number is left out. The others keep their k, since colours go by
      // the place in the series.
      return y === null || at === null || at === undefined ? [] : { x: at, y, size: sizes?.[k] ?? 1, k };
    }),
  );
  const all = points.flat();
  // scaleOf reduces without a first value, which throws for an empty list.
  if (!all.length) return [];
  const room = series.some(({ type }) => type === 'bubble') ? LARGEST / 2 : 0;
  const across = scaleOf(
    all.map(({ x }) => x),
    ends?.x,
    room,
  );
  const upright = scaleOf(
    all.map(({ y }) => y),
    ends?.y,
    room,
  );
  const texts = upright.ticks.map(tick => look?.tickText(tick, false) ?? area.plain(tick));
  const longest = Math.max(...texts.map(({ length }) => length));
  const { values = '', categories = '' } = look?.titles ?? {};
  const left = area.left + 16 * z + longest * LETTER * fs;
  const right = area.right - 12 * z;
  const top = area.top + 4 * z + (values ? 1.8 * fs : 0);
  const bottom = area.bottom - 1.8 * fs - (categories ? 1.6 * fs : 0);
  if (right - left < 10 || bottom - top < 10) return [];
  // Values beyond the ends are held at the edge. Two equal ends would divide by 0, hence the 1.
  const share = (value: number, { low, high }: Scale) =>
    (Math.min(high, Math.max(low, value)) - low) / (high - low || 1);
  const atX = (value: number) => left + share(value, across) * (right - left);
  const atY = (value: number) => bottom - share(value, upright) * (bottom - top);
  const text = lettersOf(fs);

  const grid = [
    ...upright.ticks.map(tick => line(left, atY(tick), right, atY(tick))),
    ...across.ticks.map(tick => line(atX(tick), top, atX(tick), bottom)),
  ];
  const marks: Mark[] = [{ kind: 'path', d: grid.join(''), stroke: GRID, width: 1 }];
  if (values) marks.push(text(values, area.left + 8 * z, area.top + fs, 'start'));
  if (categories) marks.push(text(categories, (left + right) / 2, area.bottom - 0.3 * fs, 'middle'));
  for (const [i, tick] of upright.ticks.entries())
    marks.push(text(texts[i]!, left - 4 * z, atY(tick) + 0.35 * fs, 'end'));
  const labels = across.ticks.map(tick => xText?.(tick) ?? area.plain(tick));
  const labelRoom = (Math.max(...labels.map(({ length }) => length)) * LETTER + 1) * fs;
  // 11 labels that need 40 each take 440; in a width of 200 every third one is written.
  const step = Math.max(1, Math.ceil((labels.length * labelRoom) / (right - left)));
  for (let i = 0; i < labels.length; i += step)
    marks.push(text(labels[i]!, atX(across.ticks[i]!), bottom + 1.3 * fs, 'middle'));
  // Where an axis does not reach 0, share holds this line at the nearer edge.
  const base = line(left, atY(0), right, atY(0)) + line(atX(0), top, atX(0), bottom);
  marks.push({ kind: 'path', d: base, stroke: BASE, width: 1 });

  // Sizes are compared across all series, so that bubbles of one size look the same in each.
  const largest = Math.max(...all.map(({ size }) => Math.abs(size))) || 1;
  const radius = (LARGEST * Math.min(right - left, bottom - top)) / 2;
  for (const [i, { type, isJoined, hasDots = true }] of series.entries()) {
    const own = points[i]!;
    // Points are joined in the order of the series, not sorted by x.
    if (isJoined && own.length > 1)
      marks.push({
        kind: 'path',
        d: polyline(own.map(({ x, y }) => [atX(x), atY(y)])),
        stroke: colorOf(i),
        width: Math.max(1.5, 2.25 * z),
      });
    const isBubble = type === 'bubble';
    const paths = new Map<string, string>();
    for (const { x, y, size, k } of isBubble || hasDots ? own : []) {
      // The area, not the radius, follows the size: 25 beside a largest of 100 gets half the
      // radius. The sign makes no difference.
      const r = isBubble ? radius * Math.sqrt(Math.abs(size) / largest) : 3 * z;
      const color = colorOf(i, k);
      // disc writes the radius as it is given, so it is rounded here. A bubble of size 0 is not
      // drawn.
      if (r > 0) paths.set(color, (paths.get(color) ?? '') + disc(atX(x), atY(y), Math.round(r * 10) / 10));
    }
    for (const [fill, d] of paths) marks.push({ kind: 'path', d, fill, ...(isBubble && { opacity: 0.75 }) });
  }
  return marks;
}
