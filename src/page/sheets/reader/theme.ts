/*
 * Reads a theme's colours and its two Latin fonts, always giving one colour for each entry of
 * `THEME_SLOTS`.
 */
import { rgbHex, THEME_DEFAULT, THEME_SLOTS } from './colors.ts';
import { find, kid, type XmlElement } from './xml.ts';

export interface Theme {
  colors: string[];
  /** Fonts of headings and of the text. */
  major: string;
  minor: string;
}

export function parseTheme(root: XmlElement | undefined): Theme {
  const scheme = find(root, 'clrScheme');
  const fonts = find(root, 'fontScheme');
  const typeface = (name: string) => kid(kid(fonts, name), 'latin')?.a.get('typeface') ?? '';
  return {
    colors: THEME_SLOTS.map((name, index) => {
      const slot = kid(scheme, name);
      const system = kid(slot, 'sysClr')?.a;
      const ofSystem =
        system && (rgbHex(system.get('lastClr')) ?? (system.get('val') === 'window' ? 'FFFFFF' : '000000'));
      // A literal colour goes before a system one, and a slot with neither takes the default at
      // the same place. Fonts that are missing become empty strings.
      return rgbHex(kid(slot, 'srgbClr')?.a.get('val')) ?? ofSystem ?? THEME_DEFAULT[index]!;
    }),
    major: typeface('majorFont'),
    minor: typeface('minorFont'),
  };
}
