/** Lengths as files and styles write them. */

const UNITS: Record<string, number> = {
  pt: 4 / 3,
  in: 96,
  cm: 96 / 2.54,
  mm: 96 / 25.4,
  pc: 16,
};

/** In pixels, as bare numbers are; another one where there is none, or it depends on others. */
export function toPx(length: string | undefined, usual = 0): number {
  const [, number, unit = ''] = /^\s*(-?[\d.]+)\s*(\w*)\s*$/.exec(length ?? '') ?? [];
  return number === undefined ? usual : Number(number) * (UNITS[unit] ?? 1);
}

/** In points; 0 for a length that depends on others. */
export const points = (length: string | undefined) => Number(/^(-?[\d.]+)pt$/.exec(length ?? '')?.[1] ?? 0);
