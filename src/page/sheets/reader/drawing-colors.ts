import type { BookEnv } from '../types.ts';
import { applyTint, hex2rgb, rgb2hex, rgbHex } from './colors.ts';
import { kid, num, type XmlElement } from './xml.ts';

/** The names that drawings have for a theme's colours, by their place in the theme. */
const SCHEME = new Map([
  ...[
    ['lt1', 'dk1', 'lt2', 'dk2'],
    ['bg1', 'tx1', 'bg2', 'tx2'],
  ].flatMap(names => names.map((name, index) => [name, index] as const)),
  ...[1, 2, 3, 4, 5, 6].map(accent => [`accent${accent}`, accent + 3] as const),
  ['hlink', 10],
  ['folHlink', 11],
]);

/** The colour in a fill or a style reference; null for kinds that aren't known. */
export function schemeOrRgb(element: XmlElement | undefined, env: BookEnv): string | null {
  const rgb = kid(element, 'srgbClr');
  const scheme = kid(element, 'schemeClr');
  const base = rgb ? rgbHex(rgb.a.get('val')) : env.theme[SCHEME.get(scheme?.a.get('val') ?? '') ?? -1];
  if (!base) return null;
  if (rgb) return `#${base}`;
  const share = (name: string, usual: number) =>
    num(kid(scheme, name)?.a.get('val'), usual * 100_000) / 100_000;
  const [factor, offset] = [share('lumMod', 1), share('lumOff', 0)];
  return `#${factor === 1 && offset === 0 ? base : applyLum(base, factor, offset)}`;
}

/** With its lightness multiplied and moved. */
function applyLum(hex: string, factor: number, offset: number): string {
  const rgb = hex2rgb(hex).map(part => part / 255);
  const old = (Math.max(...rgb) + Math.min(...rgb)) / 2;
  const wanted = Math.min(1, Math.max(0, old * factor + offset));
  if (old === 0 || old === 1) return rgb2hex(wanted * 255, wanted * 255, wanted * 255);
  return applyTint(hex, wanted > old ? (wanted - old) / (1 - old) : (wanted - old) / old);
}
