/** What has changed from one text to another, line by line. */

/** "+" stands only in the newer text, "-" only in the older one, " " in both. */
export type DiffOp = [sign: '+' | '-' | ' ', line: string];

/** Longer changes are shown as one block after the other; comparing them line by line would take too long. */
const MOST_CELLS = 4_000_000;

export function diffOps(before: readonly string[], now: readonly string[]): DiffOp[] {
  let start = 0;
  while (start < before.length && start < now.length && before[start] === now[start]) start++;
  let [beforeEnd, nowEnd] = [before.length, now.length];
  while (beforeEnd > start && nowEnd > start && before[beforeEnd - 1] === now[nowEnd - 1]) {
    beforeEnd--;
    nowEnd--;
  }
  const same = (line: string): DiffOp => [' ', line];
  return [
    ...before.slice(0, start).map(same),
    ...changes(before.slice(start, beforeEnd), now.slice(start, nowEnd)),
    ...before.slice(beforeEnd).map(same),
  ];
}

function changes(before: readonly string[], now: readonly string[]): DiffOp[] {
  const ops: DiffOp[] = [];
  let [i, k] = [0, 0];
  if (before.length * now.length <= MOST_CELLS) {
    // How many lines the rests of both texts have in common, from each pair of lines on.
    const width = now.length + 1;
    const common = new Uint32Array((before.length + 1) * width);
    for (let row = before.length - 1; row >= 0; row--)
      for (let column = now.length - 1; column >= 0; column--) {
        const at = row * width + column;
        common[at] =
          before[row] === now[column]
            ? common[at + width + 1]! + 1
            : Math.max(common[at + width]!, common[at + 1]!);
      }
    while (i < before.length && k < now.length) {
      const at = i * width + k;
      if (before[i] === now[k]) {
        ops.push([' ', before[i++]!]);
        k++;
      } else if (common[at + width]! >= common[at + 1]!) ops.push(['-', before[i++]!]);
      else ops.push(['+', now[k++]!]);
    }
  }
  for (; i < before.length; i++) ops.push(['-', before[i]!]);
  for (; k < now.length; k++) ops.push(['+', now[k]!]);
  return ops;
}

/** Lines around a change that are shown with it. */
const CONTEXT = 3;
const MOST_LINES = 4000;

/** The lines that matter, and between them how many don't. */
export function linesToShow(ops: readonly DiffOp[]): { lines: (DiffOp | number)[]; isCut: boolean } {
  const near = new Uint8Array(ops.length);
  for (const [at, [sign]] of ops.entries())
    if (sign !== ' ') near.fill(1, Math.max(0, at - CONTEXT), at + CONTEXT + 1);
  const lines: (DiffOp | number)[] = [];
  let shown = 0;
  let hidden = 0;
  for (const [at, op] of ops.entries()) {
    if (!near[at]) {
      hidden++;
      continue;
    }
    if (hidden) lines.push(hidden);
    hidden = 0;
    if (++shown > MOST_LINES) return { lines, isCut: true };
    lines.push(op);
  }
  if (hidden) lines.push(hidden);
  return { lines, isCut: false };
}
