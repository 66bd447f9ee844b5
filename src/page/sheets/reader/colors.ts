/** Every colour of a workbook becomes "#" and six digits here, once. */
import { applyTint, hex2rgb, type Rgb, rgb2hex, rgbHex } from '../../../shared/office/colors.ts';
import { int, num, type XmlElement } from '../../../shared/office/xml-tree.ts';
import type { BookEnv } from '../types.ts';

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

/** Between two colours with "#"; `share` is that of the first. */
export function mix(first: string, second: string, share: number): string {
  const other = hex2rgb(second.slice(1));
  return `#${rgb2hex(...(hex2rgb(first.slice(1)).map((part, i) => part * share + other[i]! * (1 - share)) as Rgb))}`;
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
