/**
 * Every colour of a workbook becomes "#" and six digits here, once. Within this file, in themes and in palettes it's
 * the six digits alone.
 */
import type { BookEnv } from '../types.ts';
import { int, num, type XmlElement } from './xml.ts';

/** Light 1 and dark 1 stand the other way round than in the theme's own list, and so do light 2 and dark 2. */
export const THEME_SLOTS = [
  ...['lt1', 'dk1', 'lt2', 'dk2', 'accent1', 'accent2', 'accent3', 'accent4', 'accent5', 'accent6'],
  ...['hlink', 'folHlink'],
];
export const THEME_DEFAULT = [
  ...['FFFFFF', '000000', 'E7E6E6', '44546A', '4472C4', 'ED7D31', 'A5A5A5', 'FFC000', '5B9BD5', '70AD47'],
  ...['0563C1', '954F72'],
];

const BASIC = ['000000', 'FFFFFF', 'FF0000', '00FF00', '0000FF', 'FFFF00', 'FF00FF', '00FFFF'];
/** The palette of the file format, which a workbook may replace. */
export const INDEXED = [
  ...BASIC,
  ...BASIC,
  ...['800000', '008000', '000080', '808000', '800080', '008080', 'C0C0C0', '808080'],
  ...['9999FF', '993366', 'FFFFCC', 'CCFFFF', '660066', 'FF8080', '0066CC', 'CCCCFF'],
  ...['000080', 'FF00FF', 'FFFF00', '00FFFF', '800080', '800000', '008080', '0000FF'],
  ...['00CCFF', 'CCFFFF', 'CCFFCC', 'FFFF99', '99CCFF', 'FF99CC', 'CC99FF', 'FFCC99'],
  ...['3366FF', '33CCCC', '99CC00', 'FFCC00', 'FF9900', 'FF6600', '666699', '969696'],
  ...['003366', '339966', '003300', '333300', '993300', '993366', '333399', '333333'],
];

/** Six digits of a text that may begin with "#" or with two digits of opacity. */
export function rgbHex(text: string | undefined): string | null {
  const digits = /^#?(?:[\da-f]{2})?([\da-f]{6})$/i.exec(text ?? '')?.[1];
  return digits ? digits.toUpperCase() : null;
}

type Rgb = [red: number, green: number, blue: number];
export const hex2rgb = (hex: string): Rgb =>
  [0, 2, 4].map(at => Number.parseInt(hex.slice(at, at + 2), 16)) as Rgb;
export const rgb2hex = (...rgb: Rgb): string =>
  rgb
    .map(part =>
      Math.min(255, Math.max(0, Math.round(part)))
        .toString(16)
        .padStart(2, '0'),
    )
    .join('')
    .toUpperCase();

/** Between two colours with "#"; `share` is that of the first. */
export function mix(first: string, second: string, share: number): string {
  const other = hex2rgb(second.slice(1));
  return `#${rgb2hex(...(hex2rgb(first.slice(1)).map((part, i) => part * share + other[i]! * (1 - share)) as Rgb))}`;
}

// Hue, lightness and saturation from 0 to 240, in whole numbers as Windows counts them: so tints look as elsewhere.
const part = (value: number, by: number) => Math.trunc(value / by);

function rgbToHls(red: number, green: number, blue: number): [number, number, number] {
  const most = Math.max(red, green, blue);
  const least = Math.min(red, green, blue);
  const [sum, spread] = [most + least, most - least];
  const lightness = part(sum * 240 + 255, 510);
  if (!spread) return [160, lightness, 0];
  const room = lightness <= 120 ? sum : 510 - sum;
  const saturation = part(spread * 240 + part(room, 2), room);
  const [dRed, dGreen, dBlue] = [red, green, blue].map(value =>
    part((most - value) * 40 + part(spread, 2), spread),
  ) as Rgb;
  const hue = red === most ? dBlue - dGreen : green === most ? 80 + dRed - dBlue : 160 + dGreen - dRed;
  return [hue < 0 ? hue + 240 : hue > 240 ? hue - 240 : hue, lightness, saturation];
}

function hlsToRgb(hue: number, lightness: number, saturation: number): Rgb {
  if (!saturation) {
    const grey = part(lightness * 255, 240);
    return [grey, grey, grey];
  }
  const high =
    lightness <= 120
      ? part(lightness * (240 + saturation) + 120, 240)
      : lightness + saturation - part(lightness * saturation + 120, 240);
  const low = 2 * lightness - high;
  const at = (angle: number) => {
    const h = angle < 0 ? angle + 240 : angle > 240 ? angle - 240 : angle;
    if (h < 40) return low + part((high - low) * h + 20, 40);
    if (h < 120) return high;
    return h < 160 ? low + part((high - low) * (160 - h) + 20, 40) : low;
  };
  return [hue + 80, hue, hue - 80].map(angle => part(at(angle) * 255 + 120, 240)) as Rgb;
}

/** Lighter for tints up to 1, darker down to −1. */
export function applyTint(hex: string, tint: number): string {
  if (!tint) return hex;
  const [hue, lightness, saturation] = rgbToHls(...hex2rgb(hex));
  const tinted = tint < 0 ? lightness * (1 + tint) : lightness * (1 - tint) + 240 * tint;
  return rgb2hex(...hlsToRgb(hue, Math.min(240, Math.max(0, Math.trunc(tinted))), saturation));
}

type Palette = Pick<BookEnv, 'theme' | 'indexed'>;

/** The colour that an element such as `<color theme="4" tint="0.4"/>` names; null when it's automatic. */
export function resolveColor(element: XmlElement | undefined, env: Palette): string | null {
  const hex = element && baseColor(element.a, env);
  return hex ? `#${applyTint(hex, num(element.a.get('tint'), 0))}` : null;
}

function baseColor(a: ReadonlyMap<string, string>, { theme, indexed }: Palette): string | null | undefined {
  if (a.has('rgb')) return rgbHex(a.get('rgb'));
  if (a.has('theme')) return theme[int(a.get('theme'), -1)];
  const index = int(a.get('indexed'), -1);
  return index === 64 ? '000000' : index === 65 ? 'FFFFFF' : indexed[index];
}
