/** Colours as the formats of Office write them: six digits, here without "#". */

/** Six digits of a text that may begin with "#" or with two digits of opacity. */
export function rgbHex(text: string | undefined): string | null {
  const digits = /^#?(?:[\da-f]{2})?([\da-f]{6})$/i.exec(text ?? '')?.[1];
  return digits ? digits.toUpperCase() : null;
}

export type Rgb = [red: number, green: number, blue: number];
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
