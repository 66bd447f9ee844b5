/*
 * Checks how colours, themes and cell formats are read, from single colour elements up to whole
 * workbooks. The first tests call the colour and theme functions directly. The later ones pack
 * style XML into a workbook, open it and compare the records that `book.xf` returns, along with
 * the differential formats and table styles kept on the book.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { workbook } from '../../../../test/kit/workbook.ts';
import { applyTint, rgbHex } from '../../../shared/office/colors.ts';
import { parseTheme, THEME_DEFAULT } from '../../../shared/office/theme.ts';
import { kid, parseTree } from '../../../shared/office/xml-tree.ts';
import { openBook } from './book.ts';
import { INDEXED, resolveColor } from './colors.ts';

test('colours are literal, of the theme or of the palette, and tinted as in other programs', () => {
  // The colours below hold on the default theme and palette. An `rgb` that can't be read gives
  // null even when a theme colour stands beside it, and so do numbers beyond the theme or the
  // palette.
  const env = { theme: THEME_DEFAULT, indexed: INDEXED };
  for (const [attributes, color] of [
    ['theme="0"', '#FFFFFF'],
    ['theme="1"', '#000000'],
    ['theme="4" tint="0.3999755851924192"', '#8EA9DB'],
    ['theme="4" tint="0.5999938962981048"', '#B4C6E7'],
    ['theme="4" tint="-0.249977111117893"', '#305496'],
    ['rgb="FF00B050"', '#00B050'],
    ['rgb="12345" theme="4"', null],
    ['indexed="64"', '#000000'],
    ['indexed="65"', '#FFFFFF'],
    ['indexed="66"', null],
    ['indexed="17"', '#008000'],
    ['theme="99"', null],
    ['auto="1"', null],
  ] as const)
    assert.equal(resolveColor(kid(parseTree(`<color ${attributes}/>`), 'color'), env), color, attributes);
  // Fractions are dropped, not rounded: 255 × 0.5 = 127.5 gives 7F, and 255 × 0.85 = 216.75 gives
  // D8, where rounding would give D9.
  assert.deepEqual(
    [applyTint('FFFFFF', -0.5), applyTint('000000', 0.5), applyTint('FFFFFF', -0.1499984740745262)],
    ['7F7F7F', '7F7F7F', 'D8D8D8'],
  );
  assert.equal(rgbHex('#abcdef'), 'ABCDEF');
});

test('a theme fills only the slots that it names', () => {
  const theme = parseTheme(
    parseTree(
      '<a:theme xmlns:a="a"><a:clrScheme><a:dk1><a:sysClr val="windowText" lastClr="010203"/></a:dk1><a:lt1><a:sysClr val="window"/></a:lt1><a:accent1><a:srgbClr val="123456"/></a:accent1></a:clrScheme><a:fontScheme><a:minorFont><a:latin typeface="Aptos"/></a:minorFont></a:fontScheme></a:theme>',
    ),
  );
  // Light comes before dark in this list, though the XML names `dk1` first. `lt1` has no `lastClr`
  // and is white because its value is `window`; the third and fourth slots aren't named and keep
  // their defaults.
  assert.deepEqual(theme.colors.slice(0, 5), ['FFFFFF', '010203', 'E7E6E6', '44546A', '123456']);
  assert.equal(theme.font, 'Aptos');
});

/**
 * Each entry is here for an edge case: a format code of 300 characters, a palette with one empty
 * colour, a side called `start` instead of `left`, a diagonal without a direction, and a table
 * style named like a property that every plain object inherits.
 */
const STYLES = `
<numFmts><numFmt numFmtId="170" formatCode="0.0%"/><numFmt numFmtId="171" formatCode="${'0'.repeat(300)}"/></numFmts>
<fonts><font><sz val="10"/><name val="Arial"/></font><font><b/><i val="0"/><u/><color indexed="3"/></font></fonts>
<fills>
  <fill><patternFill patternType="none"/></fill>
  <fill><patternFill patternType="gray125"/></fill>
  <fill><patternFill patternType="solid"><fgColor theme="5"/><bgColor indexed="64"/></patternFill></fill>
  <fill><gradientFill degree="90"><stop position="0"><color theme="0"/></stop><stop position="1"><color theme="4"/></stop></gradientFill></fill>
</fills>
<borders>
  <border/>
  <border diagonalUp="1"><start style="slantDashDot"/><right style="none"/><top style="double"><color rgb="FF0000FF"/></top><diagonal style="thin"/></border>
  <border><diagonal style="thin"/></border>
</borders>
<cellXfs>
  <xf/>
  <xf numFmtId="170" fontId="1" fillId="2" borderId="1" quotePrefix="1"><alignment horizontal="center" wrapText="1" indent="2" textRotation="45"/><protection locked="0" hidden="1"/></xf>
  <xf numFmtId="14" fillId="1" borderId="2"/>
  <xf fillId="3" numFmtId="171"/>
</cellXfs>
<dxfs><dxf><fill><patternFill><bgColor rgb="FFFFC7CE"/></patternFill></fill></dxf><dxf><fill><patternFill patternType="solid"><fgColor theme="5"/><bgColor indexed="64"/></patternFill></fill></dxf></dxfs>
<tableStyles><tableStyle name="constructor"><tableStyleElement type="headerRow" dxfId="0"/><tableStyleElement type="totalRow"/></tableStyle></tableStyles>
<colors><indexedColors><rgbColor rgb="00000000"/><rgbColor/><rgbColor rgb="00111111"/><rgbColor rgb="00ABCDEF"/></indexedColors></colors>`;

test('a cell format says all about the look of its cells', async () => {
  const book = await openBook(await workbook({ styles: STYLES }), { locale: 'vi' });
  const { font, border, fill, ...rest } = book.xf(1);
  assert.deepEqual(font, {
    name: 'Arial',
    sz: 10,
    b: true,
    i: false,
    u: 'single',
    strike: false,
    color: '#ABCDEF',
    vertAlign: '',
  });
  assert.deepEqual(fill, { bg: '#ED7D31' });
  // `slantDashDot` becomes a dashed line of width 2, black because it names no colour. The right
  // side has the style `none` and so doesn't appear at all.
  assert.deepEqual(border, {
    l: { w: 2, css: 'dashed', color: '#000000' },
    t: { w: 3, css: 'double', color: '#0000FF' },
    d: { w: 1, css: 'solid', color: '#000000' },
    du: true,
    dd: false,
  });
  assert.deepEqual(rest, {
    h: 'center',
    v: 'bottom',
    wrap: true,
    shrink: false,
    indent: 2,
    rot: 45,
    fmt: '0.0%',
    numFmtId: 170,
    isDate: false,
    quotePrefix: true,
    locked: false,
    hiddenF: true,
    hasBox: true,
  });
  const date = book.xf(2);
  // Format 14 isn't in the workbook's own list, so its code follows the locale given to
  // `openBook`. The border is null because its diagonal names no direction.
  assert.deepEqual([date.fmt, date.isDate, date.border], ['dd/mm/yyyy', true, null]);
  // An eighth of black over white: 255 × 0.875 ≈ 223, which is DF.
  assert.deepEqual(date.fill, { bg: '#DFDFDF' });
  // The file's 90 degrees become 180 in CSS, which counts from another direction.
  assert.equal(book.xf(3).fill?.css, 'linear-gradient(180deg, #FFFFFF 0%, #4472C4 100%)');
  // The code of 300 characters is over the limit of 255, so the format falls back to `General`.
  assert.equal(book.xf(3).fmt, 'General');
  // A cell may point to a format that doesn't exist; it then looks like the first one.
  assert.deepEqual(book.xf(999), book.xf(0));
  // The second format shows its background, index 64, and not the theme colour in its foreground.
  // In the cell fill with the same XML it's the other way round.
  assert.deepEqual(
    book.styles.dxfs.map(dxf => dxf.fill?.bg),
    ['#FFC7CE', '#000000'],
  );
  // The element for the total row names no differential format, so it's left out.
  assert.deepEqual([...book.env.tableStyles.get('constructor')!.keys()], ['headerRow']);
});

test('a look that is written twice counts once', async () => {
  const font = (name: string) => `<font><name val="${name}"/></font>`;
  const twice = `<mc:AlternateContent><mc:Choice Requires="hs">${font('Mới')}</mc:Choice><mc:Fallback>${font('Cũ')}</mc:Fallback></mc:AlternateContent>`;
  const styles = `<fonts>${font('Một')}${twice}${font('Hai')}</fonts><cellXfs><xf fontId="1"/><xf fontId="2"/></cellXfs>`;
  // Font 1 must be the fallback and font 2 the one after it. If both branches counted, every later
  // font would move by one and `Hai` would be number 3.
  const book = await openBook(await workbook({ styles }));
  assert.deepEqual([book.xf(0).font.name, book.xf(1).font.name], ['Cũ', 'Hai']);
});

test('without styles, cells look as in an empty workbook', async () => {
  const { font, fmt, h, v, hasBox } = (await openBook(await workbook())).xf(0);
  assert.deepEqual(
    [font.name, font.sz, fmt, h, v, hasBox],
    ['Calibri', 11, 'General', 'general', 'bottom', false],
  );
});
