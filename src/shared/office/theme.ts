import { applyTint, hex2rgb, rgb2hex, rgbHex } from './colors.ts';
import { find, kid, num, type XmlElement } from './xml-tree.ts';

/** Light 1 and dark 1 stand the other way round than in the theme's own list, and so do light 2 and dark 2. */
const THEME_SLOTS = [
  ...['lt1', 'dk1', 'lt2', 'dk2', 'accent1', 'accent2', 'accent3', 'accent4', 'accent5', 'accent6'],
  ...['hlink', 'folHlink'],
];
export const THEME_DEFAULT = [
  ...['FFFFFF', '000000', 'E7E6E6', '44546A', '4472C4', 'ED7D31', 'A5A5A5', 'FFC000', '5B9BD5', '70AD47'],
  ...['0563C1', '954F72'],
];

interface Theme {
  colors: string[];
  /** Of the text; empty where it names none. */
  font: string;
}

export function parseTheme(root: XmlElement | undefined): Theme {
  const scheme = find(root, 'clrScheme');
  return {
    colors: THEME_SLOTS.map((name, index) => {
      const slot = kid(scheme, name);
      const system = kid(slot, 'sysClr')?.a;
      const ofSystem =
        system && (rgbHex(system.get('lastClr')) ?? (system.get('val') === 'window' ? 'FFFFFF' : '000000'));
      return rgbHex(kid(slot, 'srgbClr')?.a.get('val')) ?? ofSystem ?? THEME_DEFAULT[index]!;
    }),
    font: kid(find(root, 'minorFont'), 'latin')?.a.get('typeface') ?? '',
  };
}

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
export function schemeOrRgb(element: XmlElement | undefined, theme: readonly string[]): string | null {
  const rgb = kid(element, 'srgbClr');
  const scheme = kid(element, 'schemeClr');
  const base = rgb ? rgbHex(rgb.a.get('val')) : theme[SCHEME.get(scheme?.a.get('val') ?? '') ?? -1];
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
