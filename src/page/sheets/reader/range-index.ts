import { keptAt } from '../../../shared/maps.ts';
import type { Range, RangeIndex } from '../types.ts';
import { COLS, inRange, touches } from './references.ts';

/** Ranges that don't overlap have far fewer neighbours; only a hostile file stacks them. */
const MOST_IN_BLOCK = 64;
const sizeOf = (length: number) => 32 - Math.clz32(length - 1);

/** Maps are several times faster with small numbers. The few blocks that then share one are no harm. */
const blockKey = (number: number) => number & 0x3fffffff;

/** The sheet in blocks of one size, 2 ** rows high and 2 ** cols wide. */
interface Level {
  rows: number;
  cols: number;
  /** Of each block its last entry. */
  blocks: Map<number, number>;
}

/**
 * Finds the merged cells or the array formula that a cell belongs to. Each range stands in the few blocks that it
 * touches, of a size like its own, so that neither the number of ranges nor their height matters.
 */
export class DisjointRanges<R extends Range> implements RangeIndex<R> {
  readonly all: R[] = [];
  private readonly levels = new Map<number, Level>();
  /** An entry is a range in a block, and the entry before it in the same block. */
  private readonly ranges: R[] = [];
  private readonly before: number[] = [];

  add(range: R) {
    this.all.push(range);
    const rows = sizeOf(range.r1 - range.r0 + 1);
    const cols = sizeOf(range.c1 - range.c0 + 1);
    const level = keptAt(this.levels, rows * 32 + cols, () => ({ rows, cols, blocks: new Map() }));
    for (let r = range.r0 >> rows; r <= range.r1 >> rows; r++)
      for (let c = range.c0 >> cols; c <= range.c1 >> cols; c++) {
        const block = blockKey(r * (COLS >> cols) + c);
        this.before.push(level.blocks.get(block) ?? -1);
        level.blocks.set(block, this.ranges.push(range) - 1);
      }
  }

  at(r: number, c: number): R | undefined {
    for (const { rows, cols, blocks } of this.levels.values()) {
      let entry = blocks.get(blockKey((r >> rows) * (COLS >> cols) + (c >> cols))) ?? -1;
      for (let steps = MOST_IN_BLOCK; entry >= 0 && steps > 0; steps--, entry = this.before[entry]!)
        if (inRange(this.ranges[entry]!, r, c)) return this.ranges[entry];
    }
    return undefined;
  }

  touching(area: Range): R[] {
    return this.all.filter(range => touches(range, area));
  }
}
