/** The small signs that conditional formats put beside values. */
const BY_COUNT: Record<number, string[]> = {
  3: ['#F8696B', '#FFEB84', '#63BE7B'],
  4: ['#F8696B', '#FFB628', '#FFEB84', '#63BE7B'],
  5: ['#F8696B', '#FFB628', '#FFEB84', '#A9D27F', '#63BE7B'],
};
const GRAY = ['#808080', '#A6A6A6', '#BFBFBF', '#A6A6A6', '#808080'];
const RED_TO_BLACK = ['#000000', '#7F7F7F', '#C0504D', '#FF0000'];
const SIGNS = new Map([
  ['3Signs', ['◆', '▲', '●']],
  ['3Symbols', ['✖', '❗\ufe0e', '✔']], // the mark behind it keeps it from being a coloured picture
]);
const TURNS: Record<number, number[]> = {
  3: [180, 90, 0],
  4: [180, 135, 45, 0],
  5: [180, 135, 90, 45, 0],
};

interface Glyph {
  sign: string;
  color: string;
  /** In degrees, clockwise. */
  turn?: number;
  opacity?: number;
}

/** `index` 0 is the lowest of `count` signs. */
export function iconGlyph(set: string, index: number, count: number): Glyph {
  const colors = set.includes('Gray')
    ? GRAY
    : set.includes('RedToBlack')
      ? RED_TO_BLACK
      : (BY_COUNT[count] ?? BY_COUNT[3]!);
  const color = colors[index] ?? colors[0]!;
  if (set.includes('Arrows')) return { sign: '▲', color, turn: TURNS[count]?.[index] ?? 0 };
  if (/Rating|Quarters/.test(set))
    return { sign: '●', color: '#4472C4', opacity: 0.25 + (0.75 * index) / Math.max(1, count - 1) };
  const signs = SIGNS.get(set.replace(/2$/, ''));
  return { sign: signs?.[index] ?? (set.includes('Flags') ? '■' : '●'), color };
}
