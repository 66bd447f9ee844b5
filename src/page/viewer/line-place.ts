/** Which line or paragraph of a text somebody is in. */
export interface LinePlace {
  at: number;
  lines: readonly string[];
}

/**
 * The same line after others have changed the text, or -1. Of equal ones, such as the empty cells of a table, it's that as
 * far as before from the next line above or below that stands only once.
 */
export function findLine(lines: readonly string[], { at, lines: old }: LinePlace): number {
  const [before, now] = [singles(old), singles(lines)];
  const isKept = (line: string) => before.get(line)! >= 0 && now.get(line)! >= 0;
  let [above, below] = [at, at];
  while (above >= 0 && !isKept(old[above]!)) above--;
  while (below < old.length && !isKept(old[below]!)) below++;
  const first = above < 0 ? above : now.get(old[above]!)!;
  const last = below === old.length ? lines.length : now.get(old[below]!)!;
  const found = [first + at - above, last + at - below];
  if (below - at < at - above) found.reverse();
  return found.find(i => first <= i && i <= last && lines[i] === old[at]) ?? -1;
}

/** Where each line stands; -1 for one that stands there several times. */
function singles(lines: readonly string[]) {
  const found = new Map<string, number>();
  for (const [i, line] of lines.entries()) found.set(line, found.has(line) ? -1 : i);
  return found;
}
