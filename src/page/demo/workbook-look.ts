/** The styles of the demo's workbook, whose cells name them by number, and its picture. */
import { XML } from '../../shared/office/package-parts.ts';

const THIN = ['left', 'right', 'top', 'bottom']
  .map(side => `<${side} style="thin"><color auto="1"/></${side}>`)
  .join('');
const SOLID = (color: string) =>
  `<fill><patternFill patternType="solid"><fgColor ${color}/><bgColor indexed="64"/></patternFill></fill>`;
const font = (look: string, size = 11, name = 'Calibri') =>
  `<font>${look.replace('|', `<sz val="${size}"/>`)}<name val="${name}"/></font>`;
const FONTS = [
  '<font><sz val="11"/><color theme="1"/><name val="Calibri"/><family val="2"/><scheme val="minor"/></font>',
  font('<b/>|<color theme="4" tint="-0.249977111117893"/>', 16),
  font('<b/>|<color rgb="FFFFFFFF"/>'),
  font('<u/>|<color theme="10"/>'),
  font('<i/>|<color rgb="FF7F7F7F"/>', 10),
  font('<b/>|<color theme="1"/>'),
  font('<strike/>|<color rgb="FFC00000"/>', 11, 'Arial'),
];
const FILLS = [
  '<fill><patternFill patternType="none"/></fill>',
  '<fill><patternFill patternType="gray125"/></fill>',
  SOLID('theme="4"'),
  SOLID('rgb="FFFFFF00"'),
  SOLID('theme="9" tint="0.7999816888943144"'),
  '<fill><gradientFill degree="90"><stop position="0"><color theme="0"/></stop><stop position="1"><color theme="4"/></stop></gradientFill></fill>',
];
const BORDERS = [
  '<border><left/><right/><top/><bottom/><diagonal/></border>',
  `<border>${THIN}<diagonal/></border>`,
  '<border><left/><right/><top style="thin"><color theme="4"/></top><bottom style="double"><color theme="4"/></bottom><diagonal/></border>',
];

const xf = (numFmt: number, fontId: number, fill: number, border: number, flags = '', alignment = '') => {
  const applied = flags.split(' ').filter(Boolean);
  return `<xf numFmtId="${numFmt}" fontId="${fontId}" fillId="${fill}" borderId="${border}" xfId="0"${applied.map(flag => ` apply${flag}="1"`).join('')}${alignment ? `><alignment ${alignment}/></xf>` : '/>'}`;
};
const FORMATS = [
  xf(0, 0, 0, 0),
  xf(0, 1, 0, 0, 'Font'),
  xf(0, 2, 2, 1, 'Font Fill Border Alignment', 'horizontal="center" vertical="center"'),
  xf(164, 0, 0, 1, 'NumberFormat Border'),
  xf(165, 0, 0, 1, 'NumberFormat Border'),
  xf(10, 0, 0, 1, 'NumberFormat Border'),
  xf(0, 0, 0, 1, 'Border'),
  xf(0, 0, 4, 1, 'Fill Border Alignment', 'vertical="top" wrapText="1"'),
  xf(0, 4, 0, 0, 'Alignment', 'horizontal="center" textRotation="45"'),
  xf(166, 0, 0, 1, 'NumberFormat Border'),
  xf(0, 3, 0, 0, 'Font'),
  xf(0, 5, 3, 1, 'Font Fill Alignment', 'horizontal="center"'),
  xf(164, 5, 5, 2, 'NumberFormat Font Fill Border'),
];

const list = (name: string, items: string[]) =>
  `<${name} count="${items.length}">${items.join('')}</${name}>`;
const marked = (look: string, text: string, fill: string) =>
  `<dxf><font>${look}<color rgb="${text}"/></font><fill><patternFill><bgColor rgb="${fill}"/></patternFill></fill></dxf>`;
export const STYLES = [
  XML,
  '<styleSheet xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main">',
  list('numFmts', [
    '<numFmt numFmtId="164" formatCode="#,##0 &quot;₫&quot;"/>',
    '<numFmt numFmtId="165" formatCode="dd/mm/yyyy"/>',
    '<numFmt numFmtId="166" formatCode="#,##0.00;[Red]-#,##0.00"/>',
  ]),
  list('fonts', FONTS),
  list('fills', FILLS),
  list('borders', BORDERS),
  list('cellStyleXfs', ['<xf numFmtId="0" fontId="0" fillId="0" borderId="0"/>']),
  list('cellXfs', FORMATS),
  list('cellStyles', ['<cellStyle name="Normal" xfId="0" builtinId="0"/>']),
  list('dxfs', [marked('<b/>', 'FF9C0006', 'FFFFC7CE'), marked('', 'FF006100', 'FFC6EFCE')]),
  '</styleSheet>',
].join('');

/** A PNG of 48 × 48 pixels. */
export const LOGO =
  'iVBORw0KGgoAAAANSUhEUgAAADAAAAAwCAYAAABXAvmHAAAAeUlEQVR42u3asQ2AMAwEwAzHRMzIXtDRIASKgozje8n9X2u7tYcs67ZHTutJdOluzF+Lv4JkKX+LSA3IVv6CAIgEZC1/IgAAAgBfBQAAAGDMjCwIAAAAAAAAAAAAAAAAUApgtVgK4EIDUPRSOd+hO/2rwRTPHhnfbQ7rLNKx0PlUZwAAAABJRU5ErkJggg==';
