/** The nearest zoom there is, in percent: whole tens between the smallest and the largest. */
export const nearestZoom = (percent: number): number =>
  Math.min(Math.max(Math.round(percent / 10) * 10, 80), 150);
