import { firstWhere } from '../../../shared/sorted.ts';

/** Where the rows, or the columns, of a grid begin: in pixels from the first one. */
export interface Axis {
  count: number;
  total: number;
  start(index: number): number;
  size(index: number): number;
  /** The last one that begins at or before this place. */
  at(pixel: number): number;
}

/** Sizes that aren't given, or make no sense, are the usual one; 0 hides. */
export function createAxis(
  count: number,
  usual: number,
  sizeOf?: (index: number) => number | undefined,
): Axis {
  const starts = new Float64Array(count + 1);
  for (let i = 0; i < count; i++) {
    const size = sizeOf?.(i);
    starts[i + 1] = starts[i]! + (typeof size === 'number' && size >= 0 ? size : usual);
  }
  const start = (index: number) => starts[Math.min(index, count)]!;
  return {
    count,
    total: starts[count]!,
    start,
    size: index => start(index + 1) - start(index),
    at: pixel => firstWhere(count - 1, index => starts[index + 1]! > pixel),
  };
}
