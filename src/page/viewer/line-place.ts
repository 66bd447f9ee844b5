/** Which line or paragraph of a text somebody is in, told by its words and by those around it. */
export interface LinePlace {
  at: number;
  /** It stands in the middle; beyond the ends of the text there is nothing. */
  near: readonly (string | undefined)[];
}

/** So many on each side tell equal ones apart. */
const NEAR = 10;

export const placeOfLine = (lines: readonly string[], at: number): LinePlace => ({
  at,
  near: Array.from({ length: 2 * NEAR + 1 }, (_, i) => lines[at - NEAR + i]),
});

/**
 * The same line after others have changed the text, or -1. Of several equal ones it's that with the same lines around it,
 * then the nearest. An empty one has nothing but these.
 */
export function findLine(lines: readonly string[], { at, near }: LinePlace): number {
  const line = near[NEAR];
  let [found, most] = [-1, line ? 0 : 1];
  for (let i = lines.indexOf(line!); i >= 0; i = lines.indexOf(line!, i + 1)) {
    let alike = 0;
    for (const step of [-1, 1])
      for (let away = step; Math.abs(away) <= NEAR && lines[i + away] === near[NEAR + away]; away += step)
        alike++;
    if (alike < most || (alike === most && found >= 0 && Math.abs(i - at) >= Math.abs(found - at))) continue;
    [found, most] = [i, alike];
  }
  return found;
}
